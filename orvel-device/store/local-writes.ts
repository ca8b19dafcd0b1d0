import { WHOLE_ROW_PATH } from '../../sdk/data/changes/change-record';
import { retainDeviceReachability } from '../../sdk/data/devices/devices';
import { fieldValue } from '../../sdk/orm/field-value';
import { hasOtherVersions } from '../../sdk/orm/sql/statements';
import { valueToText } from '../../sdk/orm/sql/values';
import type { DeleteOptions, Row, SaveOptions } from '../../sdk/orm/types';
import { isAsked } from '../../sdk/orm/unasked';
import { idTime } from '../../sdk/util/ids';
import { isPlainObject } from '../../sdk/util/plain-object';
import { foldIfPossible, isDominated, wholeRowOf } from './active-set';
import { type Change, type ChangeContent, fieldToPath, makeChange } from './change';
import { isWithinLimits } from './change-limits';
import type { Commit } from './commit';
import { tryRowWrite } from './row-failure';
import {
  authorTimeFromRow,
  DEFINITIONS_TABLE,
  DEVICES_TABLE,
  isSignedRow,
  isWrittenWhole,
  staysOnDevice,
  VARIABLES_TABLE,
} from './table-kinds';
import type { RecordState } from './tracked-rows';

/** What a device's owner says of it. A first sighting by somebody else must not take these away. */
const DEVICE_STATEMENTS = ['ownerSignature', 'reachability'];

/**
 * How long the settings made on a new device yield to those of the user's other devices, which may still be on their
 * way. Later on, an old device that turns up again must not undo years of settings.
 */
const SETTINGS_STAY_WEAK_MS = 7 * 24 * 60 * 60 * 1000;

const EARLIEST_DATE = new Date('0000-01-01T00:00:00.000Z');
const LATEST_DATE = new Date('9999-12-31T23:59:59.999Z');

/** Writes a row of this device's own making with its change records. Answers the row that stands. */
export function saveRecord(
  commit: Commit,
  record: RecordState,
  given: Row,
  options: SaveOptions = {},
): Row {
  const { rows, tableName, stored } = record;
  // A signed row is recorded as it was given, also with fields that only other releases have.
  const mayHaveOtherFields = isSignedRow(rows, given) && hasOtherVersions(rows.metaData);
  const row = mayHaveOtherFields
    ? rows.declaredPartOf(given)
    : withUneditedFields(record, given, options);
  if (stored && options.insertOnly) return stored;
  if (staysOnDevice(tableName, row)) return commit.writeRow(record, row);

  const latest = wholeRowOf(record.active);
  if (!stored && latest?.op === 'delete' && !options.restoreIfDeleted) {
    throw new Error(
      `${nameOf(record)} was deleted; save it with restoreIfDeleted to bring it back`,
    );
  }
  const timeFromRow = authorTimeFromRow(rows, row, rows.store.groupId !== undefined);
  // Where roles decide which version stands, a later one that has left no row may count for nothing.
  const isInVain = rows.isRanked && !stored && latest?.op === 'set';
  if (timeFromRow !== undefined && latest && timeFromRow < latest.createdAt && !isInVain) {
    // The later version stays here too, as on every other device.
    if (stored) return stored;
    throw new Error(`${nameOf(record)} has a later version than the one being saved`);
  }

  assertKeepsItsValues(record, row);
  const isDevice = tableName === DEVICES_TABLE;
  const written = commit.writeRow(record, isDevice ? retainDeviceReachability(stored, row) : row);
  const asStored = storedFormOf(record, written);
  if (!stored || !isRecordedByField(record, options)) {
    const weakInsert = options.weakInsert && !isDecision(record, options);
    const whole = mayHaveOtherFields ? given : withUnshownValues(record, asStored);
    recordWholeRow(commit, record, whole, timeFromRow, { ...options, weakInsert });
    return written;
  }
  // Edited fields are recorded also where they change nothing here: on another device they may.
  const edited = rows.columns.filter(({ name }) => options.editedFields?.includes(name));
  const fields = new Set([...rows.differingFields(stored, asStored), ...edited]);
  const names = Array.from(fields, ({ name }) => name);
  recordFields(commit, record, asStored, names, options.writtenAt);
  return written;
}

/** The stored row with the edited fields changed: others may have edited further ones since it was read. */
function withUneditedFields(
  { rows, tableName, stored }: RecordState,
  given: Row,
  options: SaveOptions,
) {
  const { editedFields, saveAsSnapshot } = options;
  const isWhole = saveAsSnapshot || isWrittenWhole(rows) || tableName === DEVICES_TABLE;
  if (!stored || !editedFields || isWhole) return given;
  const row = { ...stored };
  for (const { name } of rows.metaData.fields) {
    if (editedFields.includes(name)) row[name] = fieldValue(given, name);
  }
  return row;
}

/** Writes the delete whether or not this device has the row. */
export function deleteRecord(
  commit: Commit,
  record: RecordState,
  { writtenAt }: DeleteOptions = {},
): void {
  commit.deleteRow(record);
  if (staysOnDevice(record.tableName, record.stored)) {
    showShared(commit, record);
    return;
  }
  // Dated like its version, or no definition could ever follow it.
  const version = record.tableName === DEFINITIONS_TABLE ? wholeRowOf(record.active) : undefined;
  const createdAt = version?.createdAt ?? nextWriteTime(record, writtenAt ?? commit.writeTime);
  const content = { op: 'delete', path: WHOLE_ROW_PATH, value: null, createdAt } as const;
  commit.activate(record, [localChange(commit, record, content)]);
}

/** Brings back the value that the user's devices share, once that of this device, which hid it, is deleted. */
function showShared(commit: Commit, record: RecordState): void {
  const shared = foldIfPossible(record.active);
  // Another row may have taken its name meanwhile, and must not keep this one from being deleted.
  if (shared) tryRowWrite(() => commit.writeFoldedRow({ ...record, stored: undefined }, shared));
}

/**
 * Adds to a row what another version of the package, or of Orvel, has written and this one cannot show. Left out, it
 * would be gone on the devices where people see it.
 */
export function withUnshownValues({ rows, stored, active }: RecordState, row: Row): Row {
  const folded = stored && !isWrittenWhole(rows) ? foldIfPossible(active) : undefined;
  if (!folded) return row;
  const changed = rows.differingFields(row, rows.adaptedRow(folded)).map(({ name }) => name);
  const others = Object.entries(folded).filter(([name]) => !changed.includes(name));
  return { ...row, ...Object.fromEntries(others) };
}

export function recordFields(
  commit: Commit,
  record: RecordState,
  row: Row,
  names: readonly string[],
  writtenAt?: number,
): void {
  const changes = names.map((name) => fieldChange(commit, record, row, name, writtenAt));
  commit.activate(record, changes);
}

export function recordWholeRow(
  commit: Commit,
  record: RecordState,
  row: Row,
  timeFromRow: number | undefined,
  { weakInsert, writtenAt }: SaveOptions,
): void {
  const isWeak = weakInsert && timeFromRow === undefined && !hasHistory(record);
  const weakTime = isWeak ? weakWriteTime(record, row) : undefined;
  const createdAt = timeFromRow ?? weakTime ?? nextWriteTime(record, writtenAt ?? commit.writeTime);
  const value = valueToText(row);
  const whole = wholeRowOf(record.active);
  if (whole?.createdAt === createdAt && whole.value === value) return;

  const statements = isWeak && record.tableName === DEVICES_TABLE ? DEVICE_STATEMENTS : [];
  commit.activate(record, [
    localChange(commit, record, { op: 'set', path: WHOLE_ROW_PATH, value, createdAt }),
    ...statements
      .filter((name) => row[name] !== undefined)
      .map((name) => fieldChange(commit, record, row, name)),
  ]);
}

/**
 * The author time for a new change: above every one that could overrule it, or a write would vanish under one from a
 * clock ahead of ours. For a field these are the whole rows and the field's own changes.
 */
export function nextWriteTime(record: RecordState, wanted: number, path = WHOLE_ROW_PATH): number {
  let time = wanted;
  for (const { createdAt, path: other } of [...record.active, ...record.held]) {
    const isRival = path === WHOLE_ROW_PATH || other === WHOLE_ROW_PATH || other === path;
    if (isRival && createdAt >= time)
      time = isWeakTime(createdAt) ? justAbove(createdAt) : createdAt + 1;
  }
  return time;
}

/**
 * The author time of a row that yields to any other: below every real time, and of two such rows the older has the
 * larger one. A signed row ranks above an unsigned one, which anybody who connects can cause.
 */
function weakWriteTime({ rows, active }: RecordState, row: Row): number {
  const time = (isSignedRow(rows, row) ? 2 : 1) / rows.store.now();
  return Math.max(time, ...active.map(({ createdAt }) => justAbove(createdAt)));
}

function isWeakTime(time: number): boolean {
  return time < 1;
}

/** The next number. A row that is a millisecond older stands above the next two thousand. */
function justAbove(weakTime: number): number {
  return weakTime * (1 + Number.EPSILON);
}

/**
 * Whether a setting's first value counts as somebody's choice, as any later one does. Only a device that has not read
 * from another yet may just lack the value that was chosen before.
 */
function isDecision({ rows, tableName }: RecordState, options: SaveOptions): boolean {
  return isAsked(options) && tableName === VARIABLES_TABLE && !rows.store.checkpoints.isEmpty();
}

function isRecordedByField(record: RecordState, { saveAsSnapshot }: SaveOptions): boolean {
  const { rows, tableName, stored, active } = record;
  if (wholeRowOf(active)?.op !== 'set' || staysOnDevice(tableName, stored)) return false;
  // A device's fields are recorded one by one: a whole row by a writer without its newest reachability would clear
  // that.
  return tableName === DEVICES_TABLE || !(saveAsSnapshot || isWrittenWhole(rows));
}

/**
 * Throws at a value that other devices would read as another: -Infinity, and dates whose year has more than four
 * digits. One that is stored already must not keep the rest of its row from being edited.
 */
function assertKeepsItsValues({ rows, stored }: RecordState, row: Row): void {
  for (const { name } of rows.metaData.fields) {
    const value = row[name];
    if (value === -Infinity && stored?.[name] !== value) {
      throw new Error(`${name} of ${rows.tableName} can't be -Infinity`);
    }
    if (!(value instanceof Date) || Number(stored?.[name]) === Number(value)) continue;
    if (value < EARLIEST_DATE || value > LATEST_DATE) {
      throw new Error(`${name} of ${rows.tableName} must be a date in the years 0 to 9999`);
    }
  }
}

/** An update leaves the required columns that it does not name as they are. */
function storedFormOf({ rows, stored }: RecordState, written: Row): Row {
  const row: Row = {};
  for (const { name, optional } of rows.metaData.fields) {
    const given = fieldValue(written, name);
    const value = given === undefined && !optional ? stored?.[name] : given;
    if (value !== undefined) row[name] = value;
  }
  return row;
}

/**
 * Whether the record's changes forbid a weak row. A held delete does. The weak value of a setting does not at first,
 * or the second choice on a new device would replace what was chosen on the others before.
 */
function hasHistory({ rows, tableName, active, held }: RecordState): boolean {
  const isNew = ({ createdAt }: Change) =>
    tableName === VARIABLES_TABLE &&
    isWeakTime(createdAt) &&
    rows.store.now() - 1 / createdAt < SETTINGS_STAY_WEAK_MS;
  return !active.every(isNew) || held.some(({ op }) => op === 'delete');
}

function fieldChange(
  commit: Commit,
  record: RecordState,
  row: Row,
  name: string,
  writtenAt?: number,
): Change {
  const value = fieldValue(row, name);
  const content = { op: 'set', path: fieldToPath(name), value: valueToText(value) } as const;
  const observedAt = record.tableName === DEVICES_TABLE ? observationTime(name, value) : undefined;
  if (observedAt !== undefined) {
    // Of a device's observations the newest wins, whoever passes it on and when.
    const change = localChange(commit, record, { ...content, createdAt: observedAt });
    if (!isDominated(change, record.active)) return change;
  }
  const createdAt = nextWriteTime(record, writtenAt ?? commit.writeTime, content.path);
  return localChange(commit, record, { ...content, createdAt });
}

/** The time that a device's `lastSeen` or `reachability` bears itself. */
function observationTime(name: string, value: unknown): number | undefined {
  if (name === 'lastSeen' && value instanceof Date) return value.getTime();
  const updatedAt = name === 'reachability' && isPlainObject(value) ? value.updatedAt : undefined;
  return typeof updatedAt === 'number' ? updatedAt : undefined;
}

function localChange(
  commit: Commit,
  { rows, tableName, recordId, active }: RecordState,
  content: Omit<ChangeContent, 'tableName' | 'recordId'>,
): Change {
  const isShared = rows.store.groupId !== undefined;
  if (!isWithinLimits({ tableName, recordId, ...content }, { isShared })) {
    throw new Error(`A record of ${tableName} is too large to reach other devices`);
  }
  // Between equal author times the later id wins, and that must be ours.
  const tie = active.find(({ createdAt }) => createdAt === content.createdAt);
  const madeAt = Math.max(rows.store.now(), tie ? idTime(tie.changeId) + 1 : 0);
  return makeChange({ tableName, recordId, ...content }, madeAt, commit.transactionId);
}

function nameOf({ tableName, recordId }: RecordState): string {
  return `Record ${recordId} of ${tableName}`;
}
