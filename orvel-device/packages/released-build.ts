/*
 * Compares a build with the stored versions, by bundle hashes together with number, or by number
 * alone.
 */
import { releasedVersionWithNumber } from '../../sdk/data/packages/version-rules';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { type BundleHashes, hasSameBundles } from './bundle-files';

type Build = Pick<PackageVersion, 'packageId' | 'packageVersionId' | 'version'> & BundleHashes;

/** The release that this very build has become. */
export function findReleaseOf(
  versions: readonly PackageVersion[],
  build: Build,
): PackageVersion | undefined {
  const sameBuilds = versions.filter((version) => hasSameBundles(version, build));
  return releasedVersionWithNumber(sameBuilds, build);
}

/**
 * Bundles are not compared here, so even the released build itself makes this throw. A caller that
 * accepts that build must ask findReleaseOf first.
 */
export function assertNumberIsFree(versions: readonly PackageVersion[], build: Build): void {
  const release = releasedVersionWithNumber(versions, build);
  if (!release) return;
  throw new Error(
    `v${release.version} is already released as ${release.versionTag}; bump the version in package.json, rebuild, and reload`,
  );
}
