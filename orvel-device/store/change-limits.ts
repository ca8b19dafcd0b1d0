import { type ChangeContent, textToValue } from './change';
import { isReadAtStart } from './table-kinds';

// No device writes a change beyond these, so none needs to take one. Without them a few kilobytes
// from a member could unpack to more than a host's memory.
export const MAX_VALUE_BYTES = 128 * 1024 * 1024;
const MAX_VALUE_PARTS = 4_000_000;
/** The parts of a value in a group: some 0.3 s of work at worst. A table in a row may have 200,000 cells. */
const MAX_SHARED_VALUE_PARTS = 500_000;
/** Twice as deep a row could be read, and then no list with it be written for the window. */
const MAX_SHARED_VALUE_DEPTH = 1200;
const MAX_SIGNED_VALUE_BYTES = 8 * 1024 * 1024;
/** The largest that people make have a page or two of description, or a table of a few hundred columns. */
const MAX_START_VALUE_BYTES = 1024 * 1024;
const MAX_SIGNED_VALUE_PARTS = 131_072;
const MAX_KEY_LENGTH = 65_536;
const SHARED_PART = '"__duplicate_ref_';

const [QUOTE, BACKSLASH, COMMA, COLON, LIST, RECORD, LIST_END, RECORD_END] =
  Buffer.from('"\\,:[{]}');

export interface LimitOptions {
  /** Whether the store is a group's, where one member's value would hold up the hosts of all others for seconds. */
  isShared?: boolean;
  /** A row that counts by its signature, which a Reader may send too. */
  isSigned?: boolean;
}

export function maxValueBytes(tableName: string, { isSigned }: LimitOptions = {}): number {
  if (isReadAtStart(tableName)) return MAX_START_VALUE_BYTES;
  return isSigned ? MAX_SIGNED_VALUE_BYTES : MAX_VALUE_BYTES;
}

export function isWithinLimits(
  {
    tableName,
    recordId,
    path,
    value,
  }: Pick<ChangeContent, 'tableName' | 'recordId' | 'path' | 'value'>,
  { isShared, isSigned }: LimitOptions = {},
): boolean {
  if (recordId.length + path.length > MAX_KEY_LENGTH) return false;
  if (value === null) return true;
  const maxBytes = maxValueBytes(tableName, { isSigned });
  // No character takes more than three bytes.
  if (value.length * 3 > maxBytes && Buffer.byteLength(value) > maxBytes) return false;
  const isSmall = isSigned || isReadAtStart(tableName);
  const maxUnsignedParts = isShared ? MAX_SHARED_VALUE_PARTS : MAX_VALUE_PARTS;
  const maxParts = isSmall ? MAX_SIGNED_VALUE_PARTS : maxUnsignedParts;
  if (hasMoreParts(value, maxParts)) return false;
  if (isShared && isDeeper(value, MAX_SHARED_VALUE_DEPTH)) return false;
  return !value.includes(SHARED_PART) || isReadable(value);
}

/** Whether a value with shared parts reads back. One that shares them too often would come back as mere text. */
function isReadable(json: string): boolean {
  try {
    textToValue(json);
    return true;
  } catch {
    return false;
  }
}

export function hasMoreParts(json: string, maxParts: number): boolean {
  // Short texts need no count, as each part takes a character at least.
  return json.length > maxParts && countParts(json, maxParts) > maxParts;
}

/** Counts the lists, records, members and names of a JSON text without building them, and little beyond `maxParts`. */
export function countParts(json: string, maxParts: number): number {
  let count = 0;
  let isInText = false;
  for (let at = 0; at < json.length && count <= maxParts; at++) {
    const code = json.charCodeAt(at);
    if (code === BACKSLASH) at++;
    else if (code === QUOTE) isInText = !isInText;
    else if (isInText) continue;
    else if (code === COMMA || code === COLON || code === LIST || code === RECORD) count++;
  }
  return count;
}

function isDeeper(json: string, maxDepth: number): boolean {
  if (json.length <= 2 * maxDepth) return false;
  let depth = 0;
  let isInText = false;
  for (let at = 0; at < json.length && depth <= maxDepth; at++) {
    const code = json.charCodeAt(at);
    if (code === BACKSLASH) at++;
    else if (code === QUOTE) isInText = !isInText;
    else if (isInText) continue;
    else if (code === LIST || code === RECORD) depth++;
    else if (code === LIST_END || code === RECORD_END) depth--;
  }
  return depth > maxDepth;
}
