import { computePackageVersionHash } from '../data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../data/packages/versions';
import { UNASKED } from '../orm/unasked';
import { errorMessage } from '../util/errors';
import type { PackageBuild } from './bundles';

/**
 * Holds the manifest against the rows, and answers the version row that the build runs as. A dev
 * version takes the number that its author has since given it in the source folder.
 */
export async function matchBuildToRows(build: PackageBuild): Promise<PackageVersion> {
  const { row, version, isFromFolder } = build;
  const { packageId, version: number } = build.artifact.manifest;
  if (packageId !== row.packageId) {
    throw new Error(
      `Isolated packageId mismatch: artifact has "${packageId}" but DB record has "${row.packageId}"`,
    );
  }
  if (number === version.version) return version;
  if (!isFromFolder) {
    throw new Error(
      `Isolated package version mismatch: artifact has "${number}" but selected PackageVersion has "${version.version}"`,
    );
  }
  try {
    return await renumber(build, number);
  } catch (error) {
    console.warn(`[PackageLoader] Failed to correct version for ${row.name}:`, errorMessage(error));
    throw new Error(
      `Could not correct selected dev PackageVersion to isolated artifact version "${number}"`,
    );
  }
}

function renumber({ dataContext, version }: PackageBuild, number: string): Promise<PackageVersion> {
  const { packageAuthorSignature: _overTheOldNumber, ...unsigned } = version;
  const packageVersionHash = computePackageVersionHash(
    number,
    version.versionTag,
    version.packageBundleFileHash,
    version.routesBundleFileHash,
    version.uiBundleFileHash,
  );
  return PackageVersions(dataContext).signAndSave(
    {
      ...unsigned,
      version: number,
      packageVersionHash,
    },
    UNASKED,
  );
}
