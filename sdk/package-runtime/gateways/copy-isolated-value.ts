import { isPlainObject } from '../../util/plain-object';

/** The deepest nesting of lists and records. Each level takes room on the stack of both host and worker. */
export const MAX_ISOLATED_DEPTH = 240;

/** A row of so many characters still fits into one message, also with the marks that its texts need there. */
const MAX_ISOLATED_CHARS = 15 * 1024 * 1024;

/** How many characters are left for values that travel together. */
export class IsolatedRoom {
  chars = MAX_ISOLATED_CHARS;
}

/** A deep copy that shares no memory with the original. Fails on anything but plain data. */
export function copyIsolatedValue<Value>(value: Value, room?: IsolatedRoom): Value;
export function copyIsolatedValue(value: unknown, room = new IsolatedRoom()): unknown {
  return copy(value, new Set(), room);
}

function copy(value: unknown, ancestors: Set<object>, room: IsolatedRoom): unknown {
  if (value === undefined || value === null) return value;
  if (typeof value === 'string') return taking(value.length, room, value);
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') {
    if (Number.isFinite(value)) return value;
    throw new Error('Isolated value numbers must be finite');
  }
  if (typeof value !== 'object') throw new Error('Isolated value contains an unsupported value');
  if (value instanceof Date) {
    if (Number.isFinite(value.getTime())) return new Date(value.getTime());
    throw new Error('Isolated value contains an invalid Date');
  }
  // Byte arrays travel as base64, which is a third longer.
  if (value instanceof Uint8Array)
    return new Uint8Array(taking((value.length * 4) / 3, room, value));

  if (ancestors.has(value)) throw new Error('Isolated value must not contain cycles');
  if (ancestors.size === MAX_ISOLATED_DEPTH) {
    throw new Error(`Isolated value is nested more than ${MAX_ISOLATED_DEPTH} levels deep`);
  }
  ancestors.add(value);
  const container = Array.isArray(value)
    ? Array.from(value, (member) => copy(member, ancestors, room))
    : copyRecord(value, ancestors, room);
  ancestors.delete(value);
  return container;
}

function copyRecord(record: object, ancestors: Set<object>, room: IsolatedRoom): object {
  if (!isPlainObject(record)) throw new Error('Isolated value contains an unsupported object');
  // `fromEntries` defines each member, so "__proto__" stays an ordinary key.
  return Object.fromEntries(
    Object.keys(record).map((key) => [key, copy(record[key], ancestors, room)]),
  );
}

function taking<Value>(chars: number, room: IsolatedRoom, value: Value): Value {
  room.chars -= chars;
  if (room.chars >= 0) return value;
  throw new Error(`Isolated value has more than ${MAX_ISOLATED_CHARS} characters`);
}
