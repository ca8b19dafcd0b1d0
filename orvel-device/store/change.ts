import { hash } from 'node:crypto';
import { type ChangeRecord, WHOLE_ROW_PATH } from '../../sdk/data/changes/change-record';
import { DIGITS, ID_LENGTH, UNBIASED_BYTE_LIMIT } from '../../sdk/util/id-digits';
import { fromJSONString } from '../../sdk/util/serial-json';

/** What a change says. Its value stays in its stored text: that is what travels and is hashed. */
export interface ChangeContent {
  readonly tableName: string;
  readonly recordId: string;
  readonly op: ChangeRecord['op'];
  readonly path: string;
  /** Null for a delete, and for a field that is cleared. */
  readonly value: string | null;
  readonly createdAt: number;
}

export interface Change extends ChangeContent {
  readonly changeId: string;
  /** The transaction in which this device made the change, or null for a change from another device. */
  readonly transactionId: string | null;
}

const ID_TIME_LENGTH = 10;
const idBytes = Buffer.alloc(ID_LENGTH);
let timeInIdBytes = -1;

/** The id follows from the content, so nobody can use up the id of a change to keep it from others. */
export function makeChange(
  { tableName, recordId, op, path, value, createdAt }: ChangeContent,
  madeAt: number,
  transactionId: string | null,
): Change {
  const key = JSON.stringify([tableName, recordId, op, path, createdAt]) + (value ?? '');
  const changeId = changeIdOf(madeAt, key);
  return { changeId, transactionId, tableName, recordId, op, path, value, createdAt };
}

/** `deterministicPeerId` with the time as prefix, and without a buffer: made for every change of a catch-up. */
function changeIdOf(madeAt: number, key: string): string {
  const time = Math.floor(madeAt);
  if (time !== timeInIdBytes) idBytes.write(timeToIdPrefix(time), 'latin1');
  timeInIdBytes = time;
  const digest = hash('sha512', key, 'binary');
  let length = ID_TIME_LENGTH;
  for (let at = 0; at < digest.length && length < ID_LENGTH; at++) {
    const byte = digest.charCodeAt(at);
    if (byte < UNBIASED_BYTE_LIMIT) idBytes[length++] = DIGITS.charCodeAt(byte % DIGITS.length);
  }
  return idBytes.toString('latin1', 0, length);
}

/** Every id made before `time` sorts below it. */
export function timeToIdPrefix(time: number): string {
  return Math.floor(time).toString(36).padStart(ID_TIME_LENGTH, '0');
}

export type ChangePlace = Pick<Change, 'createdAt' | 'changeId'>;

/** The one order of a record's changes on every device. */
export function compareChanges(a: ChangePlace, b: ChangePlace): number {
  if (a.createdAt !== b.createdAt) return a.createdAt - b.createdAt;
  if (a.changeId === b.changeId) return 0;
  return a.changeId < b.changeId ? -1 : 1;
}

export function isWholeRow({ path }: Pick<ChangeContent, 'path'>): boolean {
  return path === WHOLE_ROW_PATH;
}

export function fieldToPath(name: string): string {
  return `/${name.replaceAll('~', '~0').replaceAll('/', '~1')}`;
}

export function pathToField(path: string): string {
  return path.slice(1).replaceAll('~1', '/').replaceAll('~0', '~');
}

const valuesAhead = new WeakMap<ChangeContent, unknown>();

/** The change's value, to look at. It is kept for `takeValue`: a long one takes a while to read. */
export function peekValue(change: ChangeContent): unknown {
  if (!valuesAhead.has(change)) valuesAhead.set(change, textToValue(change.value));
  return valuesAhead.get(change);
}

/** The change's value, for the caller to keep and alter. */
export function takeValue(change: ChangeContent): unknown {
  const value = peekValue(change);
  valuesAhead.delete(change);
  return value;
}

export function textToValue(text: string | null): unknown {
  return text === null ? undefined : fromJSONString(text);
}
