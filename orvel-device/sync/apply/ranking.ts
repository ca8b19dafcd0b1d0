import { signedByKey } from '../../../sdk/crypto/signatures';
import { groupsTableName } from '../../../sdk/data/authority/tables';
import { groupMembersTableName, membershipOf } from '../../../sdk/data/groups/members';
import { writeNotAuthorized } from '../../../sdk/data/write-check';
import { quoteIdentifier } from '../../../sdk/orm/sql/quoting';
import type { Row, TableWriteCheck, TableWriteCheckOptions } from '../../../sdk/orm/types';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { checkGroupMember } from '../../../sdk/write-checks/group-members';
import { activeOf, compareVersions, fold, foldIfPossible } from '../../store/active-set';
import type { Change } from '../../store/change';
import { authorTimeFromRow, DEFINITIONS_TABLE } from '../../store/table-kinds';
import type { RecordState, TrackedRows } from '../../store/tracked-rows';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';
import { MembershipVersions } from './membership-versions';
import type { GroupLeader, Memberships } from './memberships';

/**
 * How many refused versions of one record are held, in case their signers come to count. Anybody who may write can make
 * up thousands of signers, and what is held is judged again with every role.
 */
const MAX_HELD_VERSIONS = 20;

export interface RankingOptions {
  readonly memberships: Memberships;
  readonly options: Omit<TableWriteCheckOptions, 'dataContext' | 'recordId'>;
  pause(): unknown;
}

/**
 * Judges a record of a ranked table: puts all its versions before the check, each on top of what was
 * signed earlier and passed. To compare an arrival with the row on record would leave it to the order
 * of arrival which of them stands, and devices would disagree.
 */
export async function rankVersions(
  context: SyncContext,
  check: TableWriteCheck,
  verdict: Verdict,
  { memberships, options, pause }: RankingOptions,
): Promise<void> {
  const { arrivals, record } = verdict;
  const waiting = new Set(verdict.waiting);
  const isVouchedFor = (change: Change) => options.isVouchedFor || !arrivals.includes(change);

  // The members' table is told by its check, since the random histories give that table rules of their own.
  const isOfMembers = (check as unknown) === checkGroupMember;
  const isElsewhere = (row?: Row) => isOfMembers && !!row && memberships.isElsewhere(row);

  async function assertCounts(change: Change, row?: Row, before?: Row): Promise<void> {
    const isMembership = row && isOfMembers;
    if (row) assertDatedRightly(record, change, row);
    if (isMembership && memberships.placeOf(change) !== undefined) return;
    // A delete that was accepted stays, though the check would no longer find what it went by.
    if (waiting.has(change) || (row && !isMembership)) {
      await check(before, row, {
        ...options,
        dataContext: context.dataContext,
        recordId: record.recordId,
        isVouchedFor: isVouchedFor(change),
        isInOrder: !isMembership,
      });
    }
    if (isMembership) throw writeNotAuthorized(change.tableName, 'its signer has no say');
  }

  verdict.hasValid = false;
  const ofFormerAdmins: Change[] = [];
  const versions = [...record.active, ...waiting];
  const valid = versions.filter((change) => memberships.placeOf(change) !== undefined);
  const validAt = Math.max(...valid.map(({ createdAt }) => createdAt));
  // What is not valid comes by its date, so that the user hears of it unless it was replaced since.
  const placeOf = (change: Change) =>
    memberships.placeOf(change) ?? (change.createdAt > validAt ? Number.MAX_VALUE : 0);
  const compare = (a: Change, b: Change) => placeOf(a) - placeOf(b) || compareVersions(a, b);
  for (const change of versions.sort(compare)) {
    await pause();
    const row = fold([change]);
    // A version that was accepted can be deleted also once its signer has lost the role for it. Without any to judge
    // it by, a forged delete could forestall a real one.
    const before = verdict.checkedRow ?? (row ? undefined : foldIfPossible(record.active));
    if (!row && waiting.has(change) && !before) continue;
    try {
      await assertCounts(change, row, before);
      verdict.refusal = undefined; // nobody need look at what has been replaced since
      // The delete of a member's second row, which here follows from what was signed, decides nothing about them.
      if (row || !isOfMembers) {
        verdict.hasValid = true;
        if (!isElsewhere(row)) verdict.checkedRow = row;
      }
    } catch (error) {
      if (!waiting.has(change)) continue;
      const isByMember = row && memberships.isByMember(change, row);
      if (isByMember && memberships.isByFormerAdmin(row)) ofFormerAdmins.push(change);
      if (!isByMember || !verdict.hasValid) verdict.refusal = error;
      if (!row || !isVouchedFor(change) || !memberships.mayComeToCount(change, row)) continue;
    }
    if (waiting.delete(change)) verdict.accepted.push(change);
  }
  verdict.heldFromAnybody = activeOf(ofFormerAdmins, true);
  for (const change of ofFormerAdmins) {
    if (!verdict.heldFromAnybody.includes(change)) waiting.delete(change);
  }
  verdict.waiting = withoutExcess([...waiting], verdict);
  verdict.hasValid ||= isElsewhere(record.stored) || (await hasLostItsSigner(context, record));
}

/** Drops refused arrivals beyond the limit. What is held already stays: once given up, it is never fetched again. */
export function withoutExcess(waiting: readonly Change[], { arrivals, record }: Verdict): Change[] {
  const room = Math.max(0, MAX_HELD_VERSIONS - record.held.length);
  const refused = waiting.filter((change) => arrivals.includes(change));
  const excess = new Set(refused.slice(0, Math.max(0, refused.length - room)));
  return waiting.filter((change) => !excess.has(change));
}

/**
 * Whether the row on record was signed by somebody who has since lost the role for it. Other
 * devices do not take it any more. A key that was only replaced still keeps its rows.
 */
async function hasLostItsSigner(
  { dataContext, store }: SyncContext,
  { active, stored, tableName }: RecordState,
): Promise<boolean> {
  const publicKey = stored && active.length > 0 ? signedByKey(stored) : undefined;
  if (!publicKey || tableName === groupsTableName) return false;
  const userIds = (await MembershipVersions.of(store)).userIdsByKey.get(publicKey);
  if (!userIds) return false;
  const granted = tableName === groupMembersTableName ? Number(stored?.role) : 0;
  for (const userId of userIds) {
    const signer = await membershipOf(dataContext, userId);
    if (mayGrant(signer?.role ?? 0, granted)) return false;
  }
  return true;
}

/**
 * The records that a change of leaders can alter: those with several versions, and those whose row is
 * not certain to stand, as it would if its signer is still an Admin.
 */
export function recordsToRank(
  { primaryKeyName, store, tableName }: TrackedRows,
  leaders: readonly GroupLeader[],
): string[] {
  const { Admin } = GroupMemberRole;
  const adminKeys = leaders
    .filter(({ role, roleInForce }) => Math.min(role, roleInForce) >= Admin)
    .map(({ key }) => key);
  // An Admin who was an Owner may have made others one.
  const isWithinAdmin = tableName === groupMembersTableName ? `role <= ${Admin}` : 'TRUE';
  const found = store.db.allSync<{ recordId: string }>(
    `SELECT recordId FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt IS NULL
    GROUP BY recordId HAVING count(*) > 1 OR recordId NOT IN
      (SELECT ${quoteIdentifier(primaryKeyName)} FROM ${quoteIdentifier(tableName)}
      WHERE ${isWithinAdmin}
        AND substr(signature, 1, instr(signature, ':') - 1) IN (SELECT value FROM json_each(?)))`,
    [tableName, JSON.stringify(adminKeys)],
  );
  return found.map(({ recordId }) => recordId);
}

export function assertDatedRightly(
  { rows }: RecordState,
  { createdAt, tableName }: Change,
  row: Row,
): void {
  const timeFromRow = authorTimeFromRow(rows, row, rows.store.groupId !== undefined) ?? createdAt;
  if (timeFromRow === createdAt) return;
  const source = tableName === DEFINITIONS_TABLE ? 'version' : 'signature';
  throw writeNotAuthorized(tableName, `the change isn't dated like the row's ${source}`);
}
