import { authorityOf } from '../../../sdk/data/authority/authority';
import { countDevicesOf, MAX_DEVICES_OF_A_USER } from '../../../sdk/data/devices/devices';
import { findGrantedKey } from '../../../sdk/data/users/on-record';
import { valueToText } from '../../../sdk/orm/sql/values';
import type { Row } from '../../../sdk/orm/types';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { idTime } from '../../../sdk/util/ids';
import { PeerDeviceConsts } from '../../../sdk/util/peer-device-consts';
import { isPlainObject } from '../../../sdk/util/plain-object';
import { activeOf, foldIfPossible } from '../../store/active-set';
import { type Change, fieldToPath, isWholeRow, pathToField, peekValue } from '../../store/change';
import { hasFarChanges } from '../../store/far-changes';
import {
  DEFINITIONS_TABLE,
  DEVICES_TABLE,
  isSignedRow,
  isWrittenWhole,
  staysOnDevice,
  USERS_TABLE,
} from '../../store/table-kinds';
import type { TrackedRows } from '../../store/tracked-rows';
import type { TrackedStore } from '../../store/tracked-store';
import { type SyncContext, writeCheckOf } from '../context';

const { CHANGE_TIMESTAMP_TOLERANCE_MS } = PeerDeviceConsts;

/** Any letter can also be spelled by its number. */
const MAY_HOLD_DATE = /__DATE|\\u00/;

/**
 * Whether a change is dated too far ahead to be taken now. In a store that has such changes already, none is: all its
 * devices go on from that date, or they would take nothing from each other until it comes.
 */
export function isEarly(
  { changeId, tableName, createdAt }: Pick<Change, 'changeId' | 'tableName' | 'createdAt'>,
  store: TrackedStore,
): boolean {
  // A definition's time is its version number, not a time.
  const datedAt = tableName === DEFINITIONS_TABLE ? 0 : createdAt;
  // Twice the difference that a link allows: another device may have connected us to a clock beyond its own.
  const isAhead = Math.max(idTime(changeId), datedAt) > store.now() + CHANGE_TIMESTAMP_TOLERANCE_MS;
  return isAhead && !hasFarChanges(store);
}

/** Whether an honest device could have sent it for this table. What does not fit is never stored. */
export function fitsTable(rows: TrackedRows, change: Change): boolean {
  const { op, path, recordId } = change;
  if (op === 'delete') return isWholeRow(change) && change.value === null;
  let value: unknown;
  try {
    value = peekValue(change);
    // A date without a time can be read and never stored: its row would take no later change either.
    if (change.value && MAY_HOLD_DATE.test(change.value)) valueToText(value);
  } catch {
    return false;
  }
  if (isWholeRow(change)) {
    if (op !== 'set' || !isPlainObject(value)) return false;
    const key = value[rows.primaryKeyName];
    const hasOwnKey = typeof key === 'number' ? String(key) === recordId : key === recordId;
    return hasOwnKey && !staysOnDevice(rows.tableName, value);
  }
  const field = pathToField(path);
  return (
    op === 'set' &&
    !isWrittenWhole(rows) &&
    fieldToPath(field) === path &&
    field !== rows.primaryKeyName &&
    field !== '__proto__' &&
    !staysOnDevice(rows.tableName, { [field]: value })
  );
}

/** Of a record's changes from a Reader's device, those that count all the same: signed, for the check to test. */
export async function selfVouching(
  context: SyncContext,
  rows: TrackedRows,
  recordId: string,
  changes: Change[],
): Promise<Change[]> {
  const check = writeCheckOf(context, rows);
  if (!check) return [];
  const sets = changes.filter(({ op }) => op === 'set');
  if (rows.tableName === USERS_TABLE && !(await mayHaveProfile(context, recordId))) return [];
  if (rows.tableName !== DEVICES_TABLE) {
    return sets.filter((change) => isSignedRow(rows, rowOf([change])));
  }
  // The owner's signature is one field among others: together they must make a row that passes.
  const { active, stored } = rows.readRecord(recordId);
  const row = rowOf(activeOf([...active, ...sets]));
  if (!row.ownerSignature) return [];
  return check(stored, row, { dataContext: context.dataContext, recordId }).then(
    () => sets,
    () => [],
  );
}

/** Drops a member's new devices beyond the limit: they can sign for any number, and all others would dial each. */
export async function dropExcessDevices(
  { dataContext }: SyncContext,
  rows: TrackedRows,
  records: Map<string, Change[]>,
): Promise<void> {
  const countsByUserId = new Map<string, number>();
  for (const [recordId, changes] of records) {
    const { active, stored } = rows.readRecord(recordId);
    if (stored) continue;
    const row = rowOf(activeOf([...active, ...changes]));
    const { ownerSignature, userId } = row;
    if (!ownerSignature || typeof userId !== 'string') continue; // the table's check refuses the latter
    const count = countsByUserId.get(userId) ?? (await countDevicesOf(dataContext, userId));
    countsByUserId.set(userId, count + 1);
    if (count >= MAX_DEVICES_OF_A_USER) records.delete(recordId);
  }
}

/** Whether the group has let in this user, or is open to all. Anybody can sign a profile for a made-up person. */
async function mayHaveProfile({ dataContext }: SyncContext, userId: string): Promise<boolean> {
  const { publicRole } = await authorityOf(dataContext);
  return (
    publicRole > GroupMemberRole.None || (await findGrantedKey(dataContext, userId)) !== undefined
  );
}

function rowOf(active: readonly Change[]): Row {
  return foldIfPossible(active) ?? {};
}
