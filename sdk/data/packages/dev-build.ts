// A store has one dev version of a package, and in a group any Writer may replace it. A device runs that version without
// being asked each time, so it remembers which build is its own, or whose builds its user has chosen to run.
import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature } from '../../crypto/signatures';
import { followerOf } from '../authority/followers';
import { groupSigner } from '../authority/queries';
import { groupDeviceVar } from '../settings/persistent-var';
import { updateVariable } from '../settings/update-variable';
import { computePackageVersionHash } from './version-rules';
import type { PackageVersion } from './versions';

export type DevBuild = Pick<
  PackageVersion,
  'packageId' | 'packageBundleFileHash' | 'routesBundleFileHash' | 'uiBundleFileHash'
>;

/** A dev version that the user has activated on this device. */
interface ActivatedDraft {
  readonly hash: string;
  /** Who has built it. This device also runs what they build next. Unknown if another member has signed it for them. */
  readonly authorId?: string;
}

/** Notes a build as this device's own. Call it before that is stored, when the window looks at the row. */
export async function rememberDevBuild(build: DevBuild, dataContext: DataContext): Promise<void> {
  if (!dataContext.groupId) return;
  await updateVariable(devBuildVar(build, dataContext), () => hashOf(build));
}

/** Lets this device run the draft and what its author builds next, but nobody else's build in its place. */
export async function followDevBuildsOf(
  draft: PackageVersion,
  dataContext: DataContext,
): Promise<void> {
  if (!dataContext.groupId || draft.versionTag !== 'dev') return;
  if (await isKnownDevBuild(draft, dataContext)) return;
  const activated = { hash: hashOf(draft), authorId: await authorOf(draft, dataContext) };
  await updateVariable(devBuildVar(draft, dataContext), () => activated);
}

/** Whether the user has last activated another member's draft here, and stored no build of their own since. */
export async function followsAnotherAuthor(
  build: Pick<DevBuild, 'packageId'>,
  dataContext: DataContext,
): Promise<boolean> {
  const known = await readKnownBuild(build, dataContext);
  return typeof known === 'object' && known.authorId !== dataContext.userContext.userId;
}

/** Whether this is the build that this device has last stored, or its user activated. */
export async function isKnownDevBuild(build: DevBuild, dataContext: DataContext): Promise<boolean> {
  const known = await readKnownBuild(build, dataContext);
  return (typeof known === 'object' ? known.hash : known) === hashOf(build);
}

/** Whether this is a dev version that somebody has put in the place of the one that this device runs. */
export async function isReplacedDevBuild(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  if (version.versionTag !== 'dev') return false;
  const known = await readKnownBuild(version, dataContext);
  if (!known || (await isKnownDevBuild(version, dataContext))) return false;
  const authorId = typeof known === 'object' ? known.authorId : undefined;
  return !authorId || (await authorOf(version, dataContext, authorId)) !== authorId;
}

/** The member who has built the draft. Their key may change, and then they sign it anew. */
async function authorOf(
  draft: PackageVersion,
  group: DataContext,
  likelyId?: string,
): Promise<string | undefined> {
  if (wasSignedForAuthor(draft)) return undefined;
  return groupSigner(await followerOf(group).current(), draft, likelyId)?.signer;
}

/** The hash of this device's own build, or the draft that was activated since. */
async function readKnownBuild(
  build: Pick<DevBuild, 'packageId'>,
  dataContext: DataContext,
): Promise<string | ActivatedDraft | undefined> {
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

function devBuildVar({ packageId }: Pick<DevBuild, 'packageId'>, dataContext: DataContext) {
  return groupDeviceVar<string | ActivatedDraft>(`packageDevBuild_${packageId}`, {
    defaultValue: '',
    dataContext,
  });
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
