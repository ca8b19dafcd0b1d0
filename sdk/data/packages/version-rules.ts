import { hashValue } from '../../crypto/hashes';
import { derivedRowId } from '../derived-row-id';
import type { Package } from './packages';
import type { EffectivePackagePrefs } from './preferences';
import type { PackageVersion } from './versions';

type TaggedVersion = Pick<PackageVersion, 'version' | 'versionTag'>;
export type VersionFollowRange = NonNullable<Package['versionFollowRange']>;

/** Compares major, minor and patch. A part that is no number, such as "0-beta", has no order. */
export function isNewerVersion(current: string, candidate: string): boolean {
  const [currentParts, candidateParts] = [versionToParts(current), versionToParts(candidate)];
  for (const position of [0, 1, 2]) {
    const [from, to] = [currentParts[position] ?? 0, candidateParts[position] ?? 0];
    if (from !== to) return to > from;
  }
  return false;
}

export function byNewestFirst(
  first: Pick<PackageVersion, 'version'>,
  second: Pick<PackageVersion, 'version'>,
): number {
  if (isNewerVersion(first.version, second.version)) return 1;
  return isNewerVersion(second.version, first.version) ? -1 : 0;
}

/** Says nothing about which of the two is newer. */
export function isVersionInRange(
  base: string,
  candidate: string,
  range: VersionFollowRange,
): boolean {
  if (range === 'latest') return true;
  const [baseMajor, baseMinor] = versionToParts(base);
  const [major, minor] = versionToParts(candidate);
  if (range === 'minor') return major === baseMajor;
  return range === 'patch' && major === baseMajor && minor === baseMinor;
}

/**
 * Whether a version with the candidate's tag may follow the current one. `followTags` is "*" or a
 * list such as "stable,beta"; without it the current tag is followed. Only `exactTag` matches "dev".
 */
export function doesTagMatch(
  currentTag?: string,
  candidateTag?: string,
  followTags?: string,
  exactTag?: string,
): boolean {
  const tag = candidateTag || 'stable';
  if (exactTag) return tag === exactTag;
  if (tag === 'dev') return false;
  if (!followTags) return tag === (currentTag || 'stable');
  return followTags === '*' || followTags.split(',').some((followed) => followed.trim() === tag);
}

/** Whether a package under these rules updates from the current version to the candidate. */
export function isFollowedBy(
  current: TaggedVersion,
  candidate: TaggedVersion,
  { isPinned, followRange, followTags }: EffectivePackagePrefs,
): boolean {
  return (
    !isPinned &&
    isNewerVersion(current.version, candidate.version) &&
    isVersionInRange(current.version, candidate.version, followRange) &&
    doesTagMatch(current.versionTag, candidate.versionTag, followTags)
  );
}

type NumberedVersion = Pick<
  PackageVersion,
  'packageId' | 'packageVersionId' | 'version' | 'versionTag'
>;

/** The release that has taken this version's number already. */
export function releasedVersionWithNumber<Version extends NumberedVersion>(
  versions: readonly Version[],
  { packageId, packageVersionId, version }: NumberedVersion,
): Version | undefined {
  return versions.find(
    (other) =>
      other.packageId === packageId &&
      other.packageVersionId !== packageVersionId &&
      other.version === version &&
      (other.versionTag === 'beta' || other.versionTag === 'stable'),
  );
}

/** The tag is left out, so that a promoted version keeps its hash. */
export function computePackageVersionHash(
  version: string,
  _versionTag: string | undefined,
  packageBundleHash: string,
  routesBundleHash?: string,
  uiBundleHash?: string,
): string {
  return hashValue([version, packageBundleHash, routesBundleHash, uiBundleHash].join(':'));
}

/** The id under which a build is released: the same everywhere, and never that of its dev version. */
export function releaseIdOf(
  build: Pick<
    PackageVersion,
    'packageId' | 'version' | 'packageBundleFileHash' | 'routesBundleFileHash' | 'uiBundleFileHash'
  >,
): string {
  const { packageId, version } = build;
  const hash = computePackageVersionHash(
    version,
    undefined,
    build.packageBundleFileHash,
    build.routesBundleFileHash,
    build.uiBundleFileHash,
  );
  return derivedRowId('PackageVersions', [packageId, hash]);
}

function versionToParts(version: string): number[] {
  return version.split('.').map(Number);
}
