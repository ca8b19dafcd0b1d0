/*
 * Turns values into checked copies or payloads, and payloads back into values, for the worker.
 * Both directions go through the shared writer and reader, which are given the worker's dialect:
 * its error class, its wording and its own tests for dates, byte arrays and records. Decoding
 * measures and copies the byte arrays before it parses the JSON, and the reader then works on
 * those copies alone.
 */
import { errorMessage } from '../../sdk/util/errors';
import { isPlainObject } from '../../sdk/util/plain-object';
import {
  base64Length,
  type CodecDialect,
  DEFAULT_CODEC_LIMITS,
  type WirePayload,
  type WireValue,
} from './format';
import { INVALID_BINARY_DATA, reviveParsed } from './read';
import { writeCopy, writePayload } from './write';

/** Asks the engine what kind of typed array a value is, which no object can pretend. */
const typedArrayKindOf = Object.getOwnPropertyDescriptor(
  Object.getPrototypeOf(Uint8Array.prototype),
  Symbol.toStringTag,
)!.get!;

/**
 * A value can choose its own tag through this symbol, so one that has it, even by inheritance,
 * does not match. That keeps out a Map, while an instance of an ordinary class still passes as a
 * record.
 */
const hasTag = (value: object, tag: string) =>
  !(Symbol.toStringTag in value) && Object.prototype.toString.call(value) === tag;

export const WIRE_DIALECT: CodecDialect = {
  Failure: Error,
  nonFiniteMessage: 'Wire value rejects non-finite numbers',
  refusedTypePrefix: 'Wire value rejects type: ',
  isDate: (value): value is Date => hasTag(value, '[object Date]'),
  isBytes: (value): value is Uint8Array => typedArrayKindOf.call(value) === 'Uint8Array',
  isRecord: (value): value is Record<string, unknown> =>
    isPlainObject(value) || hasTag(value, '[object Object]'),
  takeBytes: (bytes) => new Uint8Array(bytes),
};

/** A checked copy that shares nothing with the value. */
export function encodeWireValue(value: unknown, limits = DEFAULT_CODEC_LIMITS): WireValue {
  return writeCopy(value, limits, WIRE_DIALECT);
}

export function encodeWirePayload(value: unknown, limits = DEFAULT_CODEC_LIMITS): WirePayload {
  return writePayload(value, limits, WIRE_DIALECT);
}

export function decodeWirePayload(
  json: unknown,
  bytes: unknown,
  limits = DEFAULT_CODEC_LIMITS,
): WireValue {
  const { maxChars } = limits;
  if (typeof json !== 'string') throw new Error('Wire JSON must be a string');
  let size = 0;
  // Throws at the first entry that goes over the limit, so no later entry is copied.
  const count = (chars: number) => {
    size += chars;
    if (size > maxChars) throw new Error(`Wire JSON exceeds max chars of ${maxChars}`);
  };
  count(json.length);
  if (!Array.isArray(bytes)) throw new Error('Wire binary data must be an array');
  // An empty array adds nothing to the size, so the size alone would not bound their number. Each
  // one needs at least a character of JSON to refer to it.
  if (bytes.length > json.length) throw new Error(INVALID_BINARY_DATA);
  const copies: Uint8Array[] = [];
  for (const entry of bytes) {
    if (!WIRE_DIALECT.isBytes(entry)) throw new Error(INVALID_BINARY_DATA);
    const copy = new Uint8Array(entry); // measured afterwards: a derived kind can lie about its length
    count(base64Length(copy.length));
    copies.push(copy);
  }
  return reviveParsed(parseJson(json), copies, limits, WIRE_DIALECT);
}

function parseJson(json: string): WireValue {
  try {
    return JSON.parse(json);
  } catch (error) {
    throw new Error(`Wire JSON parse failed: ${errorMessage(error)}`);
  }
}
