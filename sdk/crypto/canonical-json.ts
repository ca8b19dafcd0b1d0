import { isPlainObject } from '../util/plain-object';
import { assertLittleRepetition } from '../util/repetition-check';
import { toJSONKeepingTexts, toJSONString } from '../util/serial-json';
import { stableStringify } from '../util/stable-stringify';

/** The text that signatures cover, sorted and without empty members: a store may change both. */
export function canonicalJSONString(value: unknown): string {
  assertLittleRepetition(value); // anybody can have us write it, by asking us to check a signature
  return writeOrdinary(value) ?? stableStringify(toJSONKeepingTexts(normalize(value)));
}

/** One pass for what rows are made of. Answers nothing when the value needs the long way. */
function writeOrdinary(value: unknown): string | undefined {
  if (typeof value === 'string' || typeof value === 'boolean') return JSON.stringify(value);
  if (value === null || Number.isFinite(value)) return String(value);
  if (isPlainObject(value)) return writeOrdinaryMembers(value);
  if (Array.isArray(value)) {
    const texts = Array.from(value, writeOrdinary);
    return texts.includes(undefined) ? undefined : `[${texts.join(',')}]`;
  }
  return value instanceof Date || value instanceof Uint8Array ? toJSONString(value) : undefined;
}

function writeOrdinaryMembers(members: Record<string, unknown>): string | undefined {
  let text = '';
  for (const key of keysWithValue(members)) {
    // A key that begins with "$" is renamed, and then sorts to another place.
    if (key.startsWith('$')) return undefined;
    const member = writeOrdinary(members[key]);
    if (member === undefined) return undefined;
    text += `${text && ','}${JSON.stringify(key)}:${member}`;
  }
  return `{${text}}`;
}

function normalize(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(normalize);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(keysWithValue(value).map((key) => [key, normalize(value[key])]));
}

/** The members that count. Serial JSON drops "__proto__" on the way to whoever checks the signature. */
function keysWithValue(members: Record<string, unknown>): string[] {
  return Object.keys(members)
    .filter((key) => members[key] !== null && members[key] !== undefined && key !== '__proto__')
    .sort();
}
