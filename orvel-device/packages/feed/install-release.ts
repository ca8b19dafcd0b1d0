import type { DataContext } from '../../../sdk/context/data-context';
import { repinOrvelCoreIfRevoked } from '../../../sdk/data/packages/core-repin';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../../sdk/data/packages/versions';
import { UNASKED } from '../../../sdk/orm/unasked';
import { isSelectionApproved } from '../../../sdk/package-loading/runnable';
import { resolveDevicePackageVersion } from '../../../sdk/package-loading/version-resolver';
import { parseIsolatedPackageArtifact } from '../../../sdk/package-runtime/artifact/text';
import { saveBundles } from '../bundle-files';
import { inPackageTurn, releaseSaveOptions, requirePackage } from '../contexts';
import { activateBestEligibleVersion, readApprovedPackage } from '../follow-rules';
import {
  checkPackageRemoteForNewVersion,
  type Pointer,
  type RemoteCheckResult,
} from './check-feed';
import type { PackageHttpClient } from './http-client';

export interface InstalledRelease {
  /** The store's or this device's selection has moved. */
  activated: boolean;
  packageVersion: PackageVersion;
}

/** Installs what the package's feed has under this tag, if the store lacks it. */
export async function checkAndInstallPackageRemoteVersion(
  dataContext: DataContext,
  { packageId }: Pick<Package, 'packageId'>,
  tag: string,
  http: PackageHttpClient,
): Promise<InstalledRelease | undefined> {
  const approved = await readApprovedPackage(dataContext, packageId);
  if (!approved) return undefined;
  const { updateUrl } = await repinOrvelCoreIfRevoked(dataContext, approved);
  if (!updateUrl) return undefined;
  const needsNoInstall = async ({ packageVersionId = '', publishedAt }: Pointer) => {
    const stored = await PackageVersions(dataContext).get(packageVersionId);
    // A dev version under a release's id is there to keep that release out, and is replaced.
    if (stored && stored.versionTag !== 'dev') return true;
    const releasedAt = timeOf(publishedAt);
    return !(await releaseSaveOptions(dataContext, approved, packageVersionId, releasedAt));
  };
  const release = await checkPackageRemoteForNewVersion(
    packageId,
    updateUrl,
    tag,
    http,
    needsNoInstall,
  );
  return release && installRemotePackageVersion(dataContext, release);
}

export function installRemotePackageVersion(
  dataContext: DataContext,
  { packageId, unpacked }: RemoteCheckResult,
): Promise<InstalledRelease> {
  const { packageVersionId, version, versionTag, appNavs, publicKey, ...payload } =
    unpacked.payload;
  return inPackageTurn(dataContext, packageId, async () => {
    const row = await readRowTrusting(dataContext, packageId, publicKey);
    const releasedAt = timeOf(payload.createdAt);
    const options = await releaseSaveOptions(dataContext, row, packageVersionId, releasedAt);
    if (!options) throw new Error(`v${version} was deleted here after its release`);
    // The feed's author chooses the id, and could take that of the selected version to get its privileges.
    const isChosen = !dataContext.groupId && row.activePackageVersionId === packageVersionId;
    const { manifest } = parseIsolatedPackageArtifact(unpacked.packageBundle);
    if (isChosen && manifest.executionMode === 'privileged')
      throw new Error(`v${version} could do more than the version whose place it would take`);
    const packageVersion = await PackageVersions(dataContext).signAndSave(
      {
        ...(await saveBundles(dataContext, { packageId, version }, unpacked)),
        packageVersionId,
        versionTag,
        appNavs,
        packageAuthorSignature: payload.packageAuthorSignature,
        createdBy: payload.createdBy || packageId,
        createdAt: payload.createdAt || new Date().toISOString(),
      },
      { ...options, restoreIfDeleted: true },
    );
    // Trust on first use: from now on, only this key's releases are taken.
    if (!row.publishPublicKey) {
      await Packages(dataContext).signAndSave({ ...row, publishPublicKey: publicKey }, UNASKED);
    }
    const { activated } = await activateBestEligibleVersion(dataContext, row);
    const current = await requirePackage(dataContext, packageId);
    const { upgraded } = await resolveDevicePackageVersion(current, dataContext, {
      force: true,
      onlyIfChanged: true,
    });
    return { activated: activated || upgraded, packageVersion };
  });
}

/** A date as a number, never ahead of now: the author's clock may be wrong. Now, if there is none. */
function timeOf(date = ''): number {
  const now = Date.now();
  return Math.min(Date.parse(date) || now, now);
}

/** The package's row, if a release under this key may be stored for it. */
async function readRowTrusting(
  dataContext: DataContext,
  packageId: string,
  publicKey: string,
): Promise<Package> {
  const refusal = (reason: string) => new Error(`Cannot install remote package version: ${reason}`);
  const row = await Packages(dataContext).get(packageId);
  if (!row) throw refusal(`package ${packageId} is not installed`);
  if (!(await isSelectionApproved(row, dataContext)))
    throw refusal('package settings need an Admin signature');
  if (!publicKey) throw refusal('payload publicKey is missing');
  if (row.publishPublicKey && row.publishPublicKey !== publicKey) {
    throw new Error(
      `Package publisher key mismatch for ${packageId}: expected ${row.publishPublicKey}, got ${publicKey}`,
    );
  }
  return row;
}
