import type { DataContext } from '../../../sdk/context/data-context';
import { signedByKey } from '../../../sdk/crypto/signatures';
import type { Roles } from '../../../sdk/data/authority/counted-memberships';
import { Groups } from '../../../sdk/data/groups/groups';
import { membershipOf } from '../../../sdk/data/groups/members';
import { hasLeft } from '../../../sdk/data/groups/membership';
import { opened } from '../../../sdk/data/groups/public-role';
import { pastVersionsOf } from '../../../sdk/data/groups/versions-source';
import { keepLimitsBy } from '../../../sdk/data/packages/kept-limits';
import { timeOfTakingBack } from '../../../sdk/data/signing/signed-after';
import type { SignedRow } from '../../../sdk/data/signing/signed-save';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';
import { Memberships } from './memberships';

/** Under whom each store was looked through last: the same for as long as no row is written that has a say in it. */
const latestLeaders = new WeakMap<TrackedStore, Roles>();

/**
 * What an Admin has signed for the group and its apps falls once they leave, and what it had replaced stands again: the
 * name from before, that the group is open to strangers, or that an app runs. Nobody has decided that, so the other Admins'
 * devices sign for what was there. They open the group to nobody, and let no app do more, as that rests on the word of
 * whoever has a say.
 */
export async function keepRowsOfLeavers(context: SyncContext): Promise<void> {
  const { dataContext, store } = context;
  const { leaders } = await Memberships.of(context, []);
  if (latestLeaders.get(store) === leaders) return;
  await keepGroupRow(dataContext, store);
  await keepLimitsBy(dataContext, (version) => isOfLeaver(version, dataContext, store));
  latestLeaders.set(store, leaders);
}

async function keepGroupRow(dataContext: DataContext, store: TrackedStore): Promise<void> {
  const groupId = dataContext.dataContextId;
  const groups = Groups(dataContext);
  const stored = await groups.get(groupId);
  if (!stored) return;
  const versions = await pastVersionsOf(groups, groupId);
  const fallen = versions
    .filter((version) => timeOf(version) > timeOf(stored))
    .sort((a, b) => timeOf(b) - timeOf(a));
  for (const version of fallen) {
    const isOfFounder = version.founderUserId !== stored.founderUserId; // only they can name another
    if (isOfFounder || !(await isOfLeaver(version, dataContext, store))) continue;
    const isOpener = (version.publicRole ?? 0) > (stored.publicRole ?? 0);
    const kept = isOpener ? opened(version, stored) : version;
    await groups.signAndSave(kept, { writtenAt: timeOfTakingBack(version) });
    return;
  }
}

/** Whether whoever signed it has left since by their own word. */
async function isOfLeaver(
  version: SignedRow,
  group: DataContext,
  store: TrackedStore,
): Promise<boolean> {
  const { userIdsByKey } = await MembershipVersions.of(store);
  for (const userId of userIdsByKey.get(signedByKey(version) ?? '') ?? []) {
    const member = await membershipOf(group, userId);
    if (member && hasLeft(member) && timeOf(version) <= timeOf(member)) return true;
  }
  return false;
}

function timeOf({ signedAt = 0 }: Pick<SignedRow, 'signedAt'>): number {
  return signedAt;
}
