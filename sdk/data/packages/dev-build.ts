// A store has one dev version of a package, and in a group any Writer may replace it. An author's
// device runs that version without being asked each time, so it remembers which build is its own.
import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature } from '../../crypto/signatures';
import { groupDeviceVar } from '../settings/persistent-var';
import { updateVariable } from '../settings/update-variable';
import { computePackageVersionHash } from './version-rules';
import type { PackageVersion } from './versions';

type Build = Pick<
  PackageVersion,
  'packageId' | 'packageBundleFileHash' | 'routesBundleFileHash' | 'uiBundleFileHash'
>;

/** Notes a build as known to this device. Call it before that is stored, when the window looks at the row. */
export async function rememberDevBuild(build: Build, dataContext: DataContext): Promise<void> {
  if (!dataContext.groupId) return;
  await updateVariable(devBuildVar(build, dataContext), () => hashOf(build));
}

/** Whether this is a dev version that has taken the place of the build that this device knows. */
export async function isReplacedDevBuild(
  version: PackageVersion,
  dataContext: DataContext,
): Promise<boolean> {
  if (!dataContext.groupId || version.versionTag !== 'dev') return false;
  const variable = devBuildVar(version, dataContext);
  await variable.ensureLoaded();
  const remembered = variable();
  return !!remembered && remembered !== hashOf(version);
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

function devBuildVar({ packageId }: Build, dataContext: DataContext) {
  return groupDeviceVar(`packageDevBuild_${packageId}`, { defaultValue: '', dataContext });
}

/** Hashes the build's files anew: the row's own hash is whatever its writer says. */
function hashOf({ packageBundleFileHash, routesBundleFileHash, uiBundleFileHash }: Build): string {
  const hashes = [packageBundleFileHash, routesBundleFileHash, uiBundleFileHash] as const;
  return computePackageVersionHash('', undefined, ...hashes);
}
