import type { DataContext } from '../../../sdk/context/data-context';
import { findGrantedKey } from '../../../sdk/data/users/on-record';
import {
  isProfileOf,
  isSelfSignedUser,
  replacesKeyOf,
  sameUserIdentity,
} from '../../../sdk/data/users/signing';
import { type User, Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { pausingEvery } from '../../../sdk/util/timers';
import { checkUser } from '../../../sdk/write-checks/users';
import { foldIfPossible } from '../../store/active-set';
import type { Change } from '../../store/change';
import { USERS_TABLE } from '../../store/table-kinds';
import type { TrackedRows } from '../../store/tracked-rows';
import type { TrackedStore } from '../../store/tracked-store';
import { openIfBuildable } from '../../store/tracked-tables';
import type { SyncContext } from '../context';
import { CHECKS_IN_A_TURN } from './check-changes';

/**
 * A profile bears no date of its own. Whoever passes on an old one under a later date, makes one up, or
 * adds the person once more by name, would keep out the true one. So that is written again.
 */
export async function restoreOverruledProfiles(
  { dataContext, store }: SyncContext,
  rows: TrackedRows,
  offered: readonly Change[],
): Promise<void> {
  const storedById = rows.getAllSync(offered.map(({ recordId }) => recordId));
  const pause = pausingEvery(CHECKS_IN_A_TURN);
  for (const change of offered) {
    const profile = foldIfPossible([change]) as User | undefined;
    if (!profile || storedById.get(change.recordId)?.signature === profile.signature) continue;
    await pause();
    const stored = await Users(dataContext).get(change.recordId);
    if (!stored || !isSelfSignedUser(profile)) continue;
    const grantedKey = await findGrantedKey(dataContext, change.recordId);
    if (shouldStand(profile, stored, grantedKey)) {
      await writeAgain(dataContext, profile, stored);
    } else if (!grantedKey) {
      await keepInHistory(store, change);
    }
  }
}

/** Once a user has been let in, a profile that others had put in under their id makes way. */
export async function restoreProfilesOfMembers(
  context: SyncContext,
  groupMemberIds: readonly string[],
): Promise<void> {
  const tracked = await openIfBuildable(context.dataContext, USERS_TABLE);
  if (!tracked) return;
  const { db, log } = context.store;
  const misfits = db.allSync<{ userId: string }>(
    `SELECT Users.userId FROM GroupMembers JOIN Users USING (userId)
    WHERE GroupMembers.publicKey <> Users.publicKey
      AND groupMemberId IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(groupMemberIds)],
  );
  for (const { userId } of misfits) {
    const history = log.historyOf(USERS_TABLE, userId);
    await restoreOverruledProfiles(context, tracked.source.rows, history);
  }
}

async function writeAgain(group: DataContext, profile: User, stored: User): Promise<void> {
  try {
    await checkUser(stored, profile, { dataContext: group, recordId: profile.userId });
  } catch {
    return; // the anchors have not confirmed it
  }
  await writeResolvedUserKey(group, profile);
}

/** Which of the two profiles is the true one will show when somebody lets the user in. */
async function keepInHistory(store: TrackedStore, change: Change): Promise<void> {
  const missing = await store.log.table.filterToMissingChangeIds([change.changeId]);
  if (missing.length === 0) return;
  store.commit((commit) => {
    commit.hold(change);
    commit.discard(change);
  });
}

function shouldStand(profile: User, stored: User, grantedKey: string | undefined): boolean {
  if (grantedKey && !isProfileOf(grantedKey, profile)) return false;
  if (grantedKey && !isProfileOf(grantedKey, stored)) return true;
  return sameUserIdentity(profile, stored)
    ? !stored.signature
    : replacesKeyOf(profile, stored) && !replacesKeyOf(stored, profile);
}
