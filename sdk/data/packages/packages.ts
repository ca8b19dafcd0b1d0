import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { Table } from '../../orm/table/table';
import type { SaveOptions } from '../../orm/types';
import { deepEqual } from '../../util/deep-equal';
import { rowSignerSlot } from '../signing/row-signer-slot';
import {
  checkOwnSave,
  type RowSigner,
  stampSignAndSave,
  type Unsigned,
} from '../signing/signed-save';
import { defineSystemTable } from '../system-table';
import { keepApprovedUpdates } from './approval';

export const packageSchema = z.object({
  packageId: zodPeerId,
  name: z.string(),
  description: z.string(),
  createdBy: zodPeerId.describe('The user who created the package'),
  disabled: z
    .boolean()
    .optional()
    .describe("Whether the package's components should be loaded and included in the app runtime"),
  remoteRepo: z.string().optional().describe('The remote repository where the package is stored'),
  activePackageVersionId: zodPeerId
    .optional()
    .describe('FK to PackageVersions — the currently active version'),
  versionFollowRange: z
    .enum(['pinned', 'patch', 'minor', 'latest'])
    .optional()
    .describe(
      'Auto-update range: pinned=never, patch=same major.minor, minor=same major, latest=always',
    ),
  followVersionTags: z
    .string()
    .optional()
    .describe(
      'Tag policy: undefined="current" (follow active tag), "*"=any tag, or CSV like "stable,prod"',
    ),
  updateUrl: z
    .string()
    .optional()
    .describe(
      'Base URL for remote package seeding. Admin devices check <updateUrl>/latest-<tag>.json on startup.',
    ),
  publishPublicKey: z
    .string()
    .describe(
      'Ed25519 public key (base64url) of the package publisher. Set at package creation; used as TOFU anchor for verifying packageAuthorSignature on versions.',
    ),
  signature: z.string().describe('The signed hash of this data excluding the signature itself'),
  signedContextId: zodPeerId
    .optional()
    .describe('The context this package approval was signed for'),
  signedAt: z
    .number()
    .optional()
    .describe(
      "When the signer signed this row (ms since epoch), under the signature: a copy of an earlier row can't replace a later one",
    ),
});
export type Package = z.infer<typeof packageSchema>;

const signerSlot = rowSignerSlot<RowSigner<Package>>(
  '@orvel-app/orvel-sdk/package-signing',
  'Package signing is not enabled. Call PackagesTable.enablePackageSigning(fn) to enable it.',
);

/** Later than what the program signs by itself, which must not undo what a person has written. */
const DETAILS_AFTER_MS = 1000;
const DETAILS = [
  'name',
  'description',
  'remoteRepo',
  'updateUrl',
  'publishPublicKey',
  'versionFollowRange',
  'followVersionTags',
] as const;

export interface PackageSaveOptions extends SaveOptions {
  /** Approves the updates too of an app that is new to the group's Admins. */
  isInstall?: boolean;
}

/** The packages that a store knows, and the version of each that it has selected. */
export class PackagesTable extends Table<Package> {
  /** Skips the local write check. */
  static isPassthrough = false;

  override async save(row: Package, options?: SaveOptions): Promise<Package> {
    if (!PackagesTable.isPassthrough) await checkOwnSave(this, row);
    return super.save(row, options);
  }

  @ProxyClientTableMethodCalls()
  async signAndSave(
    given: Unsigned<Package>,
    { isInstall, ...options }: PackageSaveOptions = {},
  ): Promise<Package> {
    const stored = await this.get(given.packageId);
    const row = this.groupId ? await keepApprovedUpdates(this, given, stored, isInstall) : given;
    const writtenAt = options.writtenAt ?? (stored && timeOfDetails(stored, row));
    const unsigned = { signature: '', ...row };
    const saveOptions = { ...options, writtenAt };
    return stampSignAndSave(this, signerSlot.get(), unsigned, saveOptions, stored);
  }

  static enablePackageSigning(signer: RowSigner<Package>): void {
    signerSlot.set(signer);
  }

  override insert(row: Package, options?: SaveOptions): Promise<Package> {
    return this.save(row, options);
  }

  override update(row: Package, options?: SaveOptions): Promise<Package> {
    return this.save(row, options);
  }
}

/**
 * A row is signed whole, with whatever its signer saw selected. So a change of details counts only as long as
 * nobody has decided anew what runs: selected another version, pinned one, or removed the package.
 */
function timeOfDetails(stored: Package, row: Unsigned<Package>): number | undefined {
  const choices = [stored, row].map(({ activePackageVersionId, versionFollowRange, disabled }) => {
    return [activePackageVersionId, versionFollowRange === 'pinned', disabled ?? false];
  });
  const isChangeOfDetails =
    deepEqual(choices[0], choices[1]) &&
    DETAILS.some((name) => (stored[name] || '') !== (row[name] || ''));
  if (!isChangeOfDetails) return undefined;
  const { signedAt = 0 } = stored;
  // The row may have been signed by a clock that is ahead of this one.
  const now = Date.now();
  return now > signedAt ? Math.min(signedAt + DETAILS_AFTER_MS, now) : signedAt + DETAILS_AFTER_MS;
}

export const Packages = defineSystemTable({
  name: 'Packages',
  description: 'The Orvel packages that this computer is aware of (some may be disabled)',
  schema: packageSchema,
  primaryKeyName: 'packageId',
  iconClassName: 'bi bi-box-fill',
  tableClass: PackagesTable,
});
