import type { DataContext } from '../../../sdk/context/data-context';
import { groupMembersTableName } from '../../../sdk/data/authority/tables';
import { findGrantedKey } from '../../../sdk/data/users/on-record';
import {
  isProfileOf,
  isSelfSignedUser,
  replacesKeyOf,
  sameUserIdentity,
} from '../../../sdk/data/users/signing';
import { type User, Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { WRITE_NOT_AUTHORIZED } from '../../../sdk/data/write-check';
import { errorMessage } from '../../../sdk/util/errors';
import { pausingEvery } from '../../../sdk/util/timers';
import { checkUser } from '../../../sdk/write-checks/users';
import { foldIfPossible, isDominated } from '../../store/active-set';
import type { Change } from '../../store/change';
import { USERS_TABLE } from '../../store/table-kinds';
import type { TrackedRows } from '../../store/tracked-rows';
import type { SyncContext } from '../context';
import { CHECKS_IN_A_TURN } from './check-changes';

/**
 * A profile bears no date of its own. Whoever passes on an old one under a later date, makes one up, or
 * adds the person once more by name, would keep out the true one. So that is written again, whether it
 * came before the others, after them, or before the grant that tells which of them is true.
 */
export async function restoreOverruledProfiles(
  context: SyncContext,
  rows: TrackedRows,
  records: ReadonlyMap<string, readonly Change[]>,
): Promise<void> {
  if (rows.tableName === USERS_TABLE) {
    await keepOverruled(context, records);
    await restoreProfilesOf(context, [...records.keys()]);
  } else if (rows.tableName === groupMembersTableName) {
    const members = [...rows.getAllSync([...records.keys()]).values()];
    await restoreProfilesOf(
      context,
      members.map(({ userId }) => String(userId)),
    );
  }
}

/** Another device offers one profile of each user. Of more, somebody may have made up thousands. */
async function keepOverruled(
  { dataContext, store }: SyncContext,
  records: ReadonlyMap<string, readonly Change[]>,
): Promise<void> {
  const offered = [...records.values()].flatMap((changes) => changes.at(-1) ?? []);
  const ids = offered.map(({ changeId }) => changeId);
  const missingIds = new Set(await store.log.table.filterToMissingChangeIds(ids));
  const pause = pausingEvery(CHECKS_IN_A_TURN);
  const kept: Change[] = [];
  for (const change of offered) {
    await pause();
    if (!missingIds.has(change.changeId)) continue;
    // What was refused is held already, or will be offered again.
    const { active } = store.log.liveChangesOf(USERS_TABLE, change.recordId);
    if (!isDominated(change, active)) continue;
    const grantedKey = await findGrantedKey(dataContext, change.recordId);
    if (!grantedKey || (await shouldStand(dataContext, change, grantedKey))) kept.push(change);
  }
  if (kept.length === 0) return;
  store.commit((commit) => {
    for (const change of kept) commit.hold(change);
  });
}

async function restoreProfilesOf(context: SyncContext, userIds: readonly string[]): Promise<void> {
  const { dataContext, store } = context;
  const pause = pausingEvery(CHECKS_IN_A_TURN);
  for (const userId of userIds) {
    await pause();
    const grantedKey = await findGrantedKey(dataContext, userId);
    if (!grantedKey) continue; // until then, nobody can tell which is true
    for (const change of store.log.overruledOf(USERS_TABLE, userId, grantedKey)) {
      await pause();
      if (await shouldStand(dataContext, change, grantedKey)) await writeAgain(context, change);
    }
  }
}

async function shouldStand(
  group: DataContext,
  change: Change,
  grantedKey: string,
): Promise<boolean> {
  const profile = profileIn(change);
  const stored = await Users(group).get(change.recordId);
  if (!profile || !stored || profile.signature === stored.signature) return false;
  if (!isProfileOf(grantedKey, profile) || !isSelfSignedUser(profile)) return false;
  if (!isProfileOf(grantedKey, stored)) return true;
  return sameUserIdentity(profile, stored)
    ? !stored.signature
    : replacesKeyOf(profile, stored) && !replacesKeyOf(stored, profile);
}

async function writeAgain({ dataContext, store }: SyncContext, change: Change): Promise<void> {
  const profile = profileIn(change)!;
  const stored = await Users(dataContext).get(profile.userId);
  try {
    await checkUser(stored, profile, { dataContext, recordId: profile.userId });
  } catch (error) {
    if (errorMessage(error).startsWith(WRITE_NOT_AUTHORIZED)) return;
    // Once the anchors have answered, what is held is looked at again.
    store.commit((commit) => commit.holdAgain(change));
    return;
  }
  await writeResolvedUserKey(dataContext, profile);
}

function profileIn(change: Change): User | undefined {
  return foldIfPossible([change]) as User | undefined;
}
