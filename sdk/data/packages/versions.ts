/*
 * Keeps the built versions of packages as rows of a system table, each tied to a package and
 * carrying the ids and hashes of its bundle files. Unless passthrough is on, a save first checks
 * that the row's id is not held by another package's release, then runs the shared check for own
 * saves. Insert and update both lead to save, so they meet the same checks. Signing goes through a
 * signer held in a module-wide slot, which must be filled before the first row is signed.
 */
import { z } from 'zod';
import { zodFileId, zodPeerId } from '../../orm/schema/field-schemas';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { Table } from '../../orm/table/table';
import type { SaveOptions } from '../../orm/types';
import { appNavSchema } from '../../system/app-nav';
import { rowSignerSlot } from '../signing/row-signer-slot';
import {
  checkOwnSave,
  type RowSigner,
  stampSignAndSave,
  type Unsigned,
} from '../signing/signed-save';
import { defineSystemTable } from '../system-table';
import { packageSchema } from './packages';

/**
 * Action and time are plain strings here: the schema checks their type, and whoever adds an entry
 * keeps to the forms that the descriptions give.
 */
const historyEntrySchema = z.object({
  action: z.string().describe('created | promoted:beta | promoted:stable | activated'),
  by: z.string().describe('Peer ID of the actor'),
  at: z.string().describe('ISO 8601 timestamp'),
  signature: z.string().describe("Actor's signature over the action"),
});

/**
 * Only the package bundle is required. The routes and UI bundles are each an optional id with an
 * optional hash, and the schema does not tie the two together. The signature and its time reuse
 * the field schemas of packages, so a change there applies here too.
 */
export const packageVersionSchema = z.object({
  packageVersionId: zodPeerId,
  packageId: zodPeerId.describe('The package this version belongs to'),
  version: z.string().describe('Semantic version string (e.g., "1.0.0")'),
  versionTag: z.string().optional().describe('Version tag (e.g., "stable", "beta")'),
  packageVersionHash: z.string().describe('Hash of the combined bundle file hashes'),
  packageBundleFileId: zodFileId.describe('File ID of the package bundle'),
  packageBundleFileHash: z.string().describe('Hash of the package bundle file'),
  routesBundleFileId: zodFileId.optional().describe('File ID of the routes bundle'),
  routesBundleFileHash: z.string().optional().describe('Hash of the routes bundle'),
  uiBundleFileId: zodFileId.optional().describe('File ID of the UI bundle'),
  uiBundleFileHash: z.string().optional().describe('Hash of the UI bundle'),
  appNavs: z
    .array(appNavSchema)
    .optional()
    .describe('The app navigation items that this version provides'),
  packageAuthorSignature: z
    .string()
    .optional()
    .describe(
      "Publisher's Ed25519 detached signature over the author-signed payload. Enables cross-group trust verification without needing the original source.",
    ),
  history: z
    .array(historyEntrySchema)
    .optional()
    .describe('Audit trail of lifecycle events for this version'),
  signature: packageSchema.shape.signature,
  signedContextId: zodPeerId
    .optional()
    .describe('The context this version approval was signed for'),
  signedAt: packageSchema.shape.signedAt,
  createdBy: zodPeerId.describe('The user who created this version'),
  createdAt: z.string().describe('ISO timestamp of when this version was created'),
});
export type PackageVersion = z.infer<typeof packageVersionSchema>;

/**
 * One slot serves the whole module, whatever table instance signs. The second argument is the
 * message for a call that comes before a signer is set.
 */
const signerSlot = rowSignerSlot<RowSigner<PackageVersion>>(
  '@orvel-app/orvel-sdk/package-version-signing',
  'Package version signing is not enabled. Call PackageVersionsTable.enablePackageVersionSigning(fn) to enable it.',
);

/** One row for each built version of a package: its number, its tag and its bundles. */
export class PackageVersionsTable extends Table<PackageVersion> {
  /** Skips the local write check. */
  static isPassthrough = false;

  override async save(row: PackageVersion, options?: SaveOptions): Promise<PackageVersion> {
    if (!PackageVersionsTable.isPassthrough) {
      // Both checks are awaited before the row is stored, so a rejection from either leaves the
      // table as it was.
      await this.#assertIdIsFree(row);
      await checkOwnSave(this, row);
    }
    return super.save(row, options);
  }

  /**
   * Throws when the version's id belongs to another package. The author of a release chooses its id, and could take
   * another's place. A dev version does not count: any Writer can put one in a release's way.
   */
  async #assertIdIsFree({ packageVersionId, packageId }: PackageVersion): Promise<void> {
    const stored = await this.get(packageVersionId);
    // The tag that counts is the stored row's, not the new one's. If package A holds the id with
    // the tag "stable", a row of package B throws; if A's row is tagged "dev", B's passes. Saving
    // a package's own version again passes as well.
    if (!stored || stored.packageId === packageId || stored.versionTag === 'dev') return;
    throw new Error(`The package version ${packageVersionId} belongs to another package`);
  }

  @ProxyClientTableMethodCalls()
  async signAndSave(row: Unsigned<PackageVersion>, options?: SaveOptions): Promise<PackageVersion> {
    // The signer is looked up at each call, so one that is set later still serves tables that
    // already exist. The row is spread last, so its own fields win over the initial signature.
    return stampSignAndSave(this, signerSlot.get(), { signature: '', ...row }, options);
  }

  static enablePackageVersionSigning(signer: RowSigner<PackageVersion>): void {
    signerSlot.set(signer);
  }

  /**
   * Insert and update are the same operation here; calling this.save rather than the parent's
   * method keeps the checks in the path.
   */
  override insert(row: PackageVersion, options?: SaveOptions): Promise<PackageVersion> {
    return this.save(row, options);
  }

  override update(row: PackageVersion, options?: SaveOptions): Promise<PackageVersion> {
    return this.save(row, options);
  }
}

/**
 * Many versions share one packageId, so its index is not unique.
 */
export const PackageVersions = defineSystemTable({
  name: 'PackageVersions',
  description: 'Versioned builds of packages',
  schema: packageVersionSchema,
  primaryKeyName: 'packageVersionId',
  iconClassName: 'bi bi-tag-fill',
  indexes: [{ fields: ['packageId'] }],
  tableClass: PackageVersionsTable,
});
