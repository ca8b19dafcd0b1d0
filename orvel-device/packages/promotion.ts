import type { DataContext } from '../../sdk/context/data-context';
import { packageVersionPromotionTargets } from '../../sdk/contracts/system/package-rules';
import { signObjectWithSecretKey } from '../../sdk/crypto/signatures';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { signPackageAuthorVersionOnHost } from '../../sdk/data/packages/author-signing';
import { isReplacedDevBuild } from '../../sdk/data/packages/dev-build';
import type { Package } from '../../sdk/data/packages/packages';
import { getEffectivePackagePrefs } from '../../sdk/data/packages/preferences';
import { isFollowedBy, releaseIdOf } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { ASKED } from '../../sdk/orm/unasked';
import { readManifest } from '../../sdk/package-loading/bundles';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { errorMessage } from '../../sdk/util/errors';
import { hasStoredBundles } from './bundle-files';
import { requirePackage } from './contexts';
import { readRequestedVersion } from './descriptions';
import { groupsLeftBehindWarning } from './groups-left-behind';
import { getPackagesHost } from './host';
import { onceLoaded } from './once-loaded';
import { assertNumberIsFree, findReleaseOf } from './released-build';
import { assertFitsTables, selectForDevice, selectForGroup } from './selection';

export interface Promotion {
  promoted: PackageVersion;
  activated: boolean;
  warnings: (string | undefined)[];
}

const UNSIGNED_WARNING =
  "This device does not hold the package's signing key, so the release is unsigned and will not spread to other groups by itself.";

/** Releases a dev version, or gives a release a higher tag. Call it inside `inPackageTurn()`. */
export async function promoteVersion(
  dataContext: DataContext,
  version: PackageVersion,
  versionTag: string,
  activateForGroup = false,
): Promise<Promotion> {
  const { packageId, packageVersionId } = version;
  const row = await requirePackage(dataContext, packageId);
  const release = await toRelease(dataContext, row, version);
  const isDraft = version.versionTag === 'dev';
  // True after a promotion that was cut short between storing the release and selecting it.
  const isReleased = isDraft && release.versionTag === versionTag;
  if (!isReleased) assertPromotable(release, versionTag);
  await assertFitsTables(dataContext, row, version, { isDraft });
  const requested = await readRequestedVersion(dataContext, row);
  const isDevicesChoice = [version, release].some(
    (each) => each.packageVersionId === requested?.packageVersionId,
  );
  const save = async () =>
    isReleased ? release : saveWithTag(dataContext, row, release, versionTag);
  const saveOnceStarted = () => assertStarts(dataContext, version).then(save);
  // A dev version is released only once its stored build has loaded here. The folder may have a newer one.
  const promoted = isDraft
    ? await onceLoaded(dataContext, row, version, saveOnceStarted, { mayTakeFolder: false })
    : await save();

  const before = await readPackageVersion(dataContext, row.activePackageVersionId);
  // A dev version's release has a new id, to be selected in its place. A beta made stable keeps its id and selection.
  const replacesGroupsChoice = release !== version && before?.packageVersionId === packageVersionId;
  const isForGroup =
    activateForGroup ||
    replacesGroupsChoice ||
    (isDevicesChoice && wouldGroupFollow(row, before, promoted));
  const warnings = [
    promoted.packageAuthorSignature ? undefined : UNSIGNED_WARNING,
    // The release stands, so a damaged store of another group must not keep it from being selected.
    await groupsLeftBehindWarning(dataContext, promoted).catch(() => undefined),
  ];
  const select = isForGroup ? selectForGroup : isDevicesChoice ? selectForDevice : undefined;
  let activated = isForGroup;
  try {
    warnings.push(await select?.(dataContext, row, promoted));
  } catch (error) {
    activated = false;
    warnings.push(errorMessage(error)); // the release stands, and can be selected later
  }

  return { promoted, activated, warnings };
}

/** The row that a promotion writes: the version's own, unless that is a dev version. */
async function toRelease(
  dataContext: DataContext,
  row: Package,
  version: PackageVersion,
): Promise<PackageVersion> {
  if (await isReplacedDevBuild(version, dataContext)) {
    throw new Error(
      'Another member has stored this dev version in place of your build. Reload the package to release yours, or activate this one first to release theirs.',
    );
  }
  const { packageId } = version;
  const versions = await PackageVersions(dataContext).list({ packageId });
  const isDev = version.versionTag === 'dev';
  const release = isDev && findReleaseOf(versions, version);
  if (release) return release;
  assertNumberIsFree(versions, version);
  if (!isDev) return version;
  if (!(await hasStoredBundles(dataContext, version))) {
    throw new Error(
      'The files of this dev version are missing or are not its own. Reload the package to store them anew.',
    );
  }
  // The apps are taken from the build: the row has whatever its last writer says.
  const { appNavs } = (await readManifest({ dataContext, row, version })) ?? version;
  return { ...version, packageVersionId: releaseIdOf(version), appNavs, history: undefined };
}

function assertPromotable({ versionTag: current }: PackageVersion, versionTag: string): void {
  const targets: string[] = packageVersionPromotionTargets(current);
  if (targets.includes(versionTag)) return;
  const hint = targets.length > 0 ? `only to ${targets.join(' or ')}` : 'nor to anything else';
  throw new Error(`Cannot promote a ${current || 'dev'} version to "${versionTag}", ${hint}`);
}

/** Fails if the version's start hooks fail. They have not begun in a version that waits for a contract. */
async function assertStarts(
  { packageLoader: loader }: DataContext,
  { packageId, packageVersionId }: PackageVersion,
): Promise<void> {
  const { running } = loader?.getPackageRuntimeState(packageId) ?? {};
  if (running?.packageVersionId !== packageVersionId) return;
  await loader?.isolatedRuntime?.whenStarted?.(packageId);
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
  return PackageVersions(dataContext).signAndSave(tagged, { ...ASKED, restoreIfDeleted: true });
}

function wouldGroupFollow(
  row: Package,
  selected: PackageVersion | undefined,
  promoted: PackageVersion,
) {
  if (!selected) return !row.activePackageVersionId;
  // A selected dev version always gives way: no other device runs it.
  if (selected.packageVersionId === promoted.packageVersionId || selected.versionTag === 'dev')
    return true;
  return isFollowedBy(selected, promoted, getEffectivePackagePrefs(row));
}

/** Tells what the store runs after a promotion, and how to select the promoted version if it runs another. */
export function activationNoteOn(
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
