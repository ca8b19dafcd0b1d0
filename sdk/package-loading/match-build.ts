import type { PackageVersion } from '../data/packages/versions';
import type { PackageBuild } from './bundles';

/**
 * Holds the manifest against the rows, and answers the version that the build runs as. A build from the source folder
 * may have another number than the stored one. The row keeps its own: under another, the stored build could not run.
 */
export function matchBuildToRows({
  row,
  version,
  artifact,
  isFromFolder,
}: PackageBuild): PackageVersion {
  const { packageId, version: number } = artifact.manifest;
  if (packageId !== row.packageId) {
    throw new Error(
      `Isolated packageId mismatch: artifact has "${packageId}" but DB record has "${row.packageId}"`,
    );
  }
  if (number !== version.version && !isFromFolder) {
    throw new Error(
      `Isolated package version mismatch: artifact has "${number}" but selected PackageVersion has "${version.version}"`,
    );
  }
  return { ...version, version: number };
}
