import { signedByKey } from '../../../sdk/crypto/signatures';
import { getGroupAuthority } from '../../../sdk/data/authority/authority';
import { groupsTableName } from '../../../sdk/data/authority/tables';
import { GroupMembers, membershipFilter } from '../../../sdk/data/groups/members';
import { writeNotAuthorized } from '../../../sdk/data/write-check';
import { quoteIdentifier } from '../../../sdk/orm/sql/quoting';
import type { Row, TableWriteCheck, TableWriteCheckOptions } from '../../../sdk/orm/types';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { fold } from '../../store/active-set';
import { type Change, compareChanges } from '../../store/change';
import { DEFINITIONS_TABLE, dictatedTime } from '../../store/table-kinds';
import type { RecordState, TrackedRows } from '../../store/tracked-rows';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';

/**
 * From this day on, whoever takes an Admin's role away signs for what that Admin had approved. Before,
 * it was left where it had arrived, and stays there.
 */
const TAKEN_OVER_SINCE = Date.UTC(2026, 11, 27);

export interface RankingOptions {
  /** For memberships: the changes that count together. */
  countedIds?: ReadonlySet<string>;
  options: Omit<TableWriteCheckOptions, 'dataContext' | 'recordId'>;
  pause(): unknown;
}

/**
 * Puts all versions of a record that are known before the check, in the order in which they were
 * signed. To compare an arrival with the row on record would leave it to the order of arrival which
 * of them stands, and devices would disagree.
 */
export async function rankVersions(
  context: SyncContext,
  check: TableWriteCheck,
  verdict: Verdict,
  { countedIds, options, pause }: RankingOptions,
): Promise<void> {
  const { arrivals, record } = verdict;
  const { dataContext } = context;
  const { recordId } = record;
  const waiting = new Set(verdict.waiting);
  verdict.hasStanding = false;
  for (const change of [...record.active, ...waiting].sort(compareChanges)) {
    await pause();
    const isVouchedFor = options.isVouchedFor || !arrivals.includes(change);
    try {
      const row = fold([change]);
      if (row) assertDatedRightly(record, change, row);
      else if (waiting.has(change) && !verdict.checkedRow) continue; // see `needsRowToJudgeDelete`
      if (!countedIds?.has(change.changeId) && (row || waiting.has(change))) {
        await check(verdict.checkedRow, row, { ...options, dataContext, recordId, isVouchedFor });
        if (row && countedIds) throw writeNotAuthorized(record.tableName, 'its signer has no say');
      }
      verdict.hasStanding = true;
      verdict.checkedRow = row;
      verdict.refusal = undefined; // nobody need look at what has been replaced since
      if (waiting.delete(change)) verdict.accepted.push(change);
    } catch (error) {
      if (waiting.has(change)) verdict.refusal = error;
    }
  }
  verdict.waiting = [...waiting];
  verdict.hasStanding ||= await hasLostItsWord(context, record);
}

/**
 * Whether the row on record is there only because it came before its signer lost their role. Other
 * devices do not take it any more. A key that has been replaced is no sign of that.
 */
async function hasLostItsWord(
  { dataContext }: SyncContext,
  { active, stored, tableName }: RecordState,
): Promise<boolean> {
  const publicKey = stored && active.length > 0 ? signedByKey(stored) : undefined;
  if (!publicKey || tableName === groupsTableName) return false;
  const { userContext, dataContextId } = dataContext;
  const { founderUserId, groupId, users } = await getGroupAuthority(userContext, dataContextId);
  const signer = [...users.values()].find((user) => user.publicKey === publicKey);
  if (!signer || signer.userId === founderUserId) return false;
  const membership = await GroupMembers(dataContext).findOne(
    membershipFilter({ groupId, userId: signer.userId }),
  );
  if (membership && (membership.signedAt ?? 0) < TAKEN_OVER_SINCE) return false;
  return !membership || membership.role < GroupMemberRole.Admin;
}

/** The records that a change of roles can alter: with several versions, or no row that an Admin signed. */
export async function recordsToRank(
  { dataContext }: SyncContext,
  { primaryKeyName, store, tableName }: TrackedRows,
): Promise<string[]> {
  const { dataContextId, userContext } = dataContext;
  // To ask for its authority would open a group again that the user has just removed.
  if (userContext.groupDataContexts.get(dataContextId) !== dataContext) return [];
  const { keys, roles } = await getGroupAuthority(userContext, dataContextId);
  const admins = [...keys].filter(([userId]) => roles.get(userId)! >= GroupMemberRole.Admin);
  const found = store.db.allSync<{ recordId: string }>(
    `SELECT recordId FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt IS NULL
    GROUP BY recordId HAVING count(*) > 1 OR recordId NOT IN
      (SELECT ${quoteIdentifier(primaryKeyName)} FROM ${quoteIdentifier(tableName)}
      WHERE substr(signature, 1, instr(signature, ':') - 1) IN (SELECT value FROM json_each(?)))`,
    [tableName, JSON.stringify(admins.map(([, key]) => key))],
  );
  return found.map(({ recordId }) => recordId);
}

export function assertDatedRightly(
  { rows }: RecordState,
  { createdAt, tableName }: Change,
  row: Row,
): void {
  const dictated = dictatedTime(rows, row, rows.store.groupId !== undefined) ?? createdAt;
  if (dictated === createdAt) return;
  const source = tableName === DEFINITIONS_TABLE ? 'version' : 'signature';
  throw writeNotAuthorized(tableName, `the change isn't dated like the row's ${source}`);
}
