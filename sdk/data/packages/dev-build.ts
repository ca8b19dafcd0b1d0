// A store has one dev version of a package, and in a group any Writer may replace it. A device runs that version without
// being asked each time, so it remembers which build is its own, or whose builds its user has chosen to run.
import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature, signedByKey } from '../../crypto/signatures';
import { groupDeviceVar } from '../settings/persistent-var';
import { updateVariable } from '../settings/update-variable';
import { computePackageVersionHash } from './version-rules';
import type { PackageVersion } from './versions';

export type DevBuild = Pick<
  PackageVersion,
  'packageId' | 'packageBundleFileHash' | 'routesBundleFileHash' | 'uiBundleFileHash'
>;

/** Notes a build as known to this device. Call it before that is stored, when the window looks at the row. */
export async function rememberDevBuild(build: DevBuild, dataContext: DataContext): Promise<void> {
  if (!dataContext.groupId) return;
  await updateVariable(devBuildVar(build, dataContext), () => hashOf(build));
}

/** Lets this device run the version and what its signer builds next, but nobody else's build in its place. */
export async function followDevBuildsOf(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<void> {
  if (!dataContext.groupId || version.versionTag !== 'dev') return;
  await updateVariable(devBuildVar(version, dataContext), () => signedByKey(version) ?? '');
}

/** Whether the user has chosen on this device to run what the dev version's signer builds. */
export async function followsDevBuildsOf(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  const known = await readKnownBuild(version, dataContext);
  return known !== undefined && known === signedByKey(version);
}

/** Whether this device has stored this very build before any other of the package. */
export async function isKnownDevBuild(build: DevBuild, dataContext: DataContext): Promise<boolean> {
  return (await readKnownBuild(build, dataContext)) === hashOf(build);
}

/** Whether this is a dev version that somebody has put in the place of the one that this device runs. */
export async function isReplacedDevBuild(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  if (version.versionTag !== 'dev') return false;
  const known = await readKnownBuild(version, dataContext);
  return known !== undefined && known !== hashOf(version) && known !== signedByKey(version);
}

/** The hash of the build, or the key of the member whose builds this device runs. */
async function readKnownBuild(
  build: DevBuild,
  dataContext: DataContext,
): Promise<string | undefined> {
  if (!dataContext.groupId) return undefined;
  const variable = devBuildVar(build, dataContext);
  await variable.ensureLoaded();
  return variable() || undefined;
}

const SIGNED_FOR_AUTHOR = 'signed for its author';

/**
 * Devices also sign drafts that others have built: to keep them in a group when their author's role falls, or to copy
 * them. The history then says so, or that signature would pass for the word of whoever has built it.
 */
export function noteAuthor(draft: PackageVersion, by: string, ownKey?: string): PackageVersion {
  const { history = [], signature, versionTag } = draft;
  if (versionTag !== 'dev' || !signature || wasSignedForAuthor(draft)) return draft;
  if (getPublicKeyFromObjectSignature(draft) === ownKey) return draft;
  const note = { action: SIGNED_FOR_AUTHOR, by, at: new Date().toISOString(), signature };
  return { ...draft, history: [...history, note] };
}

export function wasSignedForAuthor({ history = [] }: Pick<PackageVersion, 'history'>): boolean {
  return history.some(({ action }) => action === SIGNED_FOR_AUTHOR);
}

/** The history that a new build takes over, without the note that the earlier one was signed for another author. */
export function historyOfNewBuild(replaced: PackageVersion | undefined): PackageVersion['history'] {
  return replaced?.history?.filter(({ action }) => action !== SIGNED_FOR_AUTHOR);
}

function devBuildVar({ packageId }: DevBuild, dataContext: DataContext) {
  return groupDeviceVar(`packageDevBuild_${packageId}`, { defaultValue: '', dataContext });
}

/** Hashes the build's files anew: the row's own hash is whatever its writer says. */
function hashOf({
  packageBundleFileHash,
  routesBundleFileHash,
  uiBundleFileHash,
}: DevBuild): string {
  const hashes = [packageBundleFileHash, routesBundleFileHash, uiBundleFileHash] as const;
  return computePackageVersionHash('', undefined, ...hashes);
}
