import type { DataContext } from '../../sdk/context/data-context';
import { packageVersionPromotionTargets } from '../../sdk/contracts/system/package-rules';
import { signObjectWithSecretKey } from '../../sdk/crypto/signatures';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { signPackageAuthorVersionOnHost } from '../../sdk/data/packages/author-signing';
import { isReplacedDevBuild } from '../../sdk/data/packages/dev-build';
import type { Package } from '../../sdk/data/packages/packages';
import { getEffectivePackagePrefs } from '../../sdk/data/packages/preferences';
import { releasedVersionWithNumber } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { readPackageVersion } from '../../sdk/packages/package-load';
import { newid } from '../../sdk/util/ids';
import { hasSameBundles } from './bundle-files';
import { otherDataContexts, requirePackage } from './contexts';
import { changedContractsWarning } from './contract-changes';
import { readRequestedVersion } from './descriptions';
import { getPackagesHost } from './host';
import { assertFitsTables, isFollowedBy, selectForDevice, selectForGroup } from './selection';
import { alreadyReleased } from './source/install-bundles';

export interface Promotion {
  promoted: PackageVersion;
  activated: boolean;
  /** What the group selects afterwards. */
  groupVersion?: PackageVersion;
  activationNote: string;
  warnings: (string | undefined)[];
}

const UNSIGNED_WARNING =
  "This device does not hold the package's signing key, so the release is unsigned and will not spread to other groups by itself.";

/** Gives a version a higher tag; it keeps its bundles, and mostly its id. Call it in the package's turn. */
export async function promoteVersion(
  dataContext: DataContext,
  version: PackageVersion,
  versionTag: string,
  activateForGroup = false,
): Promise<Promotion> {
  const { packageId, packageVersionId } = version;
  const row = await requirePackage(dataContext, packageId);
  await assertPromotable(dataContext, version, versionTag);
  await assertFitsTables(dataContext, row, version);
  const requested = await readRequestedVersion(dataContext, row);
  const isDevicesChoice = requested?.packageVersionId === packageVersionId;
  const release = await withFreeId(dataContext, version);
  const promoted = await saveWithTag(dataContext, row, release, versionTag);

  const before = await readPackageVersion(dataContext, row.activePackageVersionId);
  const replacesGroupsChoice = release !== version && before?.packageVersionId === packageVersionId;
  const activated =
    activateForGroup ||
    replacesGroupsChoice ||
    (isDevicesChoice && wouldGroupFollow(row, before, promoted));
  const warnings = [
    promoted.packageAuthorSignature ? undefined : UNSIGNED_WARNING,
    await changedContractsWarning(dataContext, row, promoted),
  ];
  if (activated) warnings.push(await selectForGroup(dataContext, row, promoted));
  // Anew, since a device remembers under which tag it has chosen a version.
  else if (isDevicesChoice) warnings.push(await selectForDevice(dataContext, row, promoted));

  const groupVersion = activated ? promoted : before;
  const activationNote = noteOn(dataContext, promoted, groupVersion);
  return { promoted, activated, groupVersion, activationNote, warnings };
}

async function assertPromotable(
  dataContext: DataContext,
  version: PackageVersion,
  versionTag: string,
): Promise<void> {
  const targets: string[] = packageVersionPromotionTargets(version.versionTag);
  if (!targets.includes(versionTag)) {
    const hint = targets.length > 0 ? `only to ${targets.join(' or ')}` : 'nor to anything else';
    throw new Error(
      `Cannot promote a ${version.versionTag || 'dev'} version to "${versionTag}", ${hint}`,
    );
  }
  if (await isReplacedDevBuild(version, dataContext)) {
    throw new Error(
      'Another member has stored this dev version in place of your build. Reload the package to release yours, or activate this one first to release theirs.',
    );
  }
  const versions = await PackageVersions(dataContext).list({ packageId: version.packageId });
  const release = releasedVersionWithNumber(versions, version);
  if (release) throw alreadyReleased(release);
}

/**
 * A copy of an earlier build of this dev version may be released in another store, which then has
 * that release under this id and would never take the new one.
 */
async function withFreeId(
  dataContext: DataContext,
  version: PackageVersion,
): Promise<PackageVersion> {
  if (version.versionTag !== 'dev') return version;
  for (const store of otherDataContexts(dataContext)) {
    const other = await PackageVersions(store).get(version.packageVersionId);
    if (!other || other.versionTag === 'dev') continue;
    if (other.version === version.version && hasSameBundles(other, version)) continue;
    return { ...version, packageVersionId: newid(), history: undefined };
  }
  return version;
}

async function saveWithTag(
  dataContext: DataContext,
  { publishPublicKey }: Package,
  version: PackageVersion,
  versionTag: string,
): Promise<PackageVersion> {
  const event = {
    action: `promoted:${versionTag}`,
    by: dataContext.userContext.userId,
    at: new Date().toISOString(),
  };
  const { signature } = signObjectWithSecretKey(
    { packageVersionId: version.packageVersionId, ...event },
    await getPackagesHost().getSecretKey(),
  );
  const history = [...(version.history ?? []), { ...event, signature }];
  const tagged = { ...version, versionTag, history };
  tagged.packageAuthorSignature = await signPackageAuthorVersionOnHost(tagged);
  if (!verifyPackageAuthorSignature(tagged, publishPublicKey).valid) {
    tagged.packageAuthorSignature = undefined; // made with another key than the package's
  }
  return PackageVersions(dataContext).signAndSave(tagged);
}

function wouldGroupFollow(
  row: Package,
  selected: PackageVersion | undefined,
  promoted: PackageVersion,
) {
  if (!selected) return !row.activePackageVersionId;
  // A dev version is no choice to keep: no other device runs it.
  if (selected.packageVersionId === promoted.packageVersionId || selected.versionTag === 'dev')
    return true;
  return isFollowedBy(selected, promoted, getEffectivePackagePrefs(row));
}

function noteOn(
  { groupId }: DataContext,
  promoted: PackageVersion,
  selected?: PackageVersion,
): string {
  const who = groupId ? 'The group' : 'Your personal store';
  const label = ({ version, versionTag = 'stable' }: PackageVersion) =>
    `v${version} (${versionTag})`;
  const { packageId, packageVersionId } = promoted;
  if (selected?.packageVersionId === packageVersionId) return `${who} now runs ${label(promoted)}.`;
  const standing = selected ? `still runs ${label(selected)}` : 'has not selected it';
  const command = `orvel packages activate ${packageId} ${packageVersionId} --group${groupId ? ` -c ${groupId}` : ''}`;
  return `${who} ${standing}. To select ${label(promoted)}, run: ${command}`;
}
