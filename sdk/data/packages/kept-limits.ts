import type { DataContext } from '../../context/data-context';
import { orvelCorePackageId } from '../../system/ids';
import { pausingEvery } from '../../util/timers';
import { pastVersionsOf } from '../groups/versions-source';
import { timeOfTakingBack } from '../signing/signed-after';
import { isAdminSigned } from './approval';
import { verifyPackageAuthorSignature } from './author';
import { type Package, Packages } from './packages';
import type { VersionFollowRange } from './version-rules';
import { PackageVersions } from './versions';

/** Any Writer can have added thousands. */
const ROWS_IN_A_TURN = 10;
/** By how many updates an app takes. */
const RANGES: readonly VersionFollowRange[] = ['pinned', 'patch', 'minor', 'latest'];

/**
 * An app that somebody has switched off or pinned stays so when their word counts no more: what others had signed before
 * would let it do more again, and nobody has decided that. The signed-in user says it in their place.
 */
export async function keepLimitsBy(
  group: DataContext,
  isTheirs: (row: Package) => boolean | Promise<boolean>,
): Promise<void> {
  const packages = Packages(group);
  const pause = pausingEvery(ROWS_IN_A_TURN);
  for (const row of await packages.list({ packageId: { $ne: orvelCorePackageId } })) {
    await pause();
    const { packageId, name, description } = row; // any Writer may have changed the last two since
    let [theirs, approved]: (Package | undefined)[] = [];
    for (const version of await pastVersionsOf(packages, packageId)) {
      if (await isTheirs(version)) theirs ??= version;
      else if (await isAdminSigned(version, group)) approved = version;
      if (approved) break;
    }
    const limited = theirs && approved && (await limitedAs(group, approved, theirs));
    if (!theirs || !limited) continue;
    const kept = { ...limited, name, description };
    await packages.signAndSave(kept, { writtenAt: timeOfTakingBack(theirs) });
  }
}

/** What others have approved, as far as the other version lets it. Nothing if that sets no limit. */
async function limitedAs(
  group: DataContext,
  approved: Package,
  theirs: Package,
): Promise<Package | undefined> {
  const isSwitchedOff = !!theirs.disabled && !approved.disabled;
  const takesFewerUpdates = rangeOf(theirs) < rangeOf(approved);
  if (!isSwitchedOff && !takesFewerUpdates) return undefined;
  const selected = await PackageVersions(group).get(theirs.activePackageVersionId ?? '');
  const isOfMaker =
    selected !== undefined &&
    selected.versionTag !== 'dev' &&
    verifyPackageAuthorSignature(selected, approved.publishPublicKey).valid;
  return {
    ...approved,
    disabled: approved.disabled || theirs.disabled,
    versionFollowRange: RANGES[Math.min(rangeOf(theirs), rangeOf(approved))],
    // An app never goes back to an earlier release by itself, nor to one that somebody has turned down.
    ...(isOfMaker && { activePackageVersionId: selected.packageVersionId }),
  };
}

function rangeOf({ versionFollowRange = 'pinned' }: Package): number {
  return RANGES.indexOf(versionFollowRange);
}
