import { changeRecordSchema } from '../../../sdk/data/changes/change-record';
import { isPlainObject } from '../../../sdk/util/plain-object';
import type { ChangeContent } from '../../store/change';
import { MAX_VALUE_BYTES } from '../../store/change-limits';

/** A change as another device offers it. Its id is only that device's word. */
export interface OfferedChange extends Omit<ChangeContent, 'value'> {
  readonly changeId: string;
  readonly transactionId?: string | null;
  readonly value?: string | null;
  /** Set in place of a value that is too long for the answer. */
  readonly valueBytes?: number | null;
}

export const ID_PATTERN = /^[0-9a-z]{25}$/;
const LONE_SURROGATE = /\p{Surrogate}/u;
const OPERATIONS = new Set<unknown>(changeRecordSchema.shape.op.options);
const MAX_TRANSACTION_ID_LENGTH = 64;
const MAX_TABLE_NAME_LENGTH = 256;
/** About what a change takes in an answer besides its value and key. */
const OVERHEAD_BYTES = 200;

/** Checks a change by hand: the schema library leaves 8 KB of garbage for each one that it parses. */
export function isOfferedChange(offered: unknown): offered is OfferedChange {
  if (!isPlainObject(offered)) return false;
  const { changeId, transactionId, tableName, recordId, op, path, createdAt } = offered;
  const { value, valueBytes } = offered;
  return (
    isText(changeId) &&
    ID_PATTERN.test(changeId) &&
    isText(transactionId ?? '', 0, MAX_TRANSACTION_ID_LENGTH) &&
    isText(tableName, 1, MAX_TABLE_NAME_LENGTH) &&
    isText(recordId, 1) &&
    OPERATIONS.has(op) &&
    isText(path) &&
    isText(value ?? '') &&
    isByteCount(valueBytes ?? 1) &&
    isTime(createdAt)
  );
}

export function sizeOf({ recordId, path, value, valueBytes }: OfferedChange): number {
  const keyBytes = recordId.length + path.length;
  return OVERHEAD_BYTES + keyBytes + (valueBytes ?? Buffer.byteLength(value ?? ''));
}

/** Whether it is a text that a store gives back as it was. One with a lone surrogate would get another id. */
function isText(text: unknown, minLength = 0, maxLength = Infinity): text is string {
  if (typeof text !== 'string') return false;
  return text.length >= minLength && text.length <= maxLength && !LONE_SURROGATE.test(text);
}

function isByteCount(count: unknown): boolean {
  return (
    typeof count === 'number' && Number.isInteger(count) && count > 0 && count <= MAX_VALUE_BYTES
  );
}

function isTime(time: unknown): boolean {
  return typeof time === 'number' && Number.isFinite(time) && time >= 0;
}
