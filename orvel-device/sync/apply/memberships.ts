import { signedByKey } from '../../../sdk/crypto/signatures';
import { type GroupAuthority, getGroupAuthority } from '../../../sdk/data/authority/authority';
import {
  countedMemberships,
  type MembershipVersion,
} from '../../../sdk/data/authority/counted-memberships';
import { countedKey } from '../../../sdk/data/authority/verified-rows';
import { type GroupMember, groupMembersTableName } from '../../../sdk/data/groups/members';
import type { TableWriteCheck } from '../../../sdk/orm/types';
import { groupBy } from '../../../sdk/util/group-by';
import { deterministicGroupMemberId } from '../../../sdk/util/ids';
import { pausingEvery } from '../../../sdk/util/timers';
import { checkGroupMember } from '../../../sdk/write-checks/group-members';
import { activeOf, foldIfPossible } from '../../store/active-set';
import { type Change, compareChanges } from '../../store/change';
import { CHANGE_COLUMNS, HELD } from '../../store/change-log';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';

/** A forged signature takes longer to refuse than a known one to recognise. */
const VERSIONS_IN_A_TURN = 50;

const DERIVED_ID_PREFIX = '000gmbr0';

interface KnownVersion extends MembershipVersion {
  readonly change: Change;
  readonly userId: string;
}

/**
 * The ids of the changes to memberships that count. One depends on the others, so those of a group
 * are judged together. Absent for another table.
 */
export async function countedMembershipIds(
  { dataContext, store }: SyncContext,
  check: TableWriteCheck,
  verdicts: readonly Verdict[],
): Promise<ReadonlySet<string> | undefined> {
  if ((check as unknown) !== checkGroupMember) return undefined;
  const authority = await getGroupAuthority(dataContext.userContext, dataContext.dataContextId);
  const stored = store.db.allSync<Change>(
    `SELECT ${CHANGE_COLUMNS}, value FROM ChangeTrackingV2
    WHERE tableName = ? AND (supersededAt IS NULL OR supersededAt = ${HELD})`,
    [groupMembersTableName],
  );
  const versions: KnownVersion[] = [];
  const pause = pausingEvery(VERSIONS_IN_A_TURN);
  for (const change of [...stored, ...verdicts.flatMap(({ arrivals }) => arrivals)]) {
    await pause();
    const version = versionIn(change, authority);
    if (version) versions.push(version);
  }
  versions.sort((a, b) => compareChanges(a.change, b.change));
  // A member has one row at most. It counts under any id, or an old grant could come back past it.
  const members = [...groupBy(versions, ({ userId }) => userId).values()].map((ofMember) => {
    const changes = ofMember.map(({ change }) => change);
    const latest = activeOf(changes, true);
    return ofMember.filter(({ change }) => latest.includes(change));
  });
  const founderKey = authority.keys.get(authority.founderUserId ?? '');
  const counted = countedMemberships(founderKey, members).flat();
  return new Set(counted.map(({ change }) => change.changeId));
}

/** Absent for a change that is no properly signed version of a membership in this group. */
function versionIn(
  change: Change,
  { founderUserId, groupId, keys, users }: GroupAuthority,
): KnownVersion | undefined {
  const { createdAt, recordId } = change;
  const row = foldIfPossible([change]) as GroupMember | undefined;
  if (!row || row.groupId !== groupId || row.groupMemberId !== recordId) return undefined;
  const { publicKey, role, signedAt = createdAt, userId } = row;
  const isDerived = recordId.startsWith(DERIVED_ID_PREFIX);
  if (isDerived && recordId !== deterministicGroupMemberId(groupId, userId)) return undefined;
  const signingKey = signedAt === createdAt ? signedByKey(row) : undefined;
  if (!signingKey || typeof role !== 'number') return undefined;
  if (userId === founderUserId && signingKey !== keys.get(userId)) return undefined;
  const key = countedKey(publicKey, users.get(userId));
  return { change, userId, role, signedAt, signingKey, key };
}
