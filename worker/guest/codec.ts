/*
 * Makes the codec that values pass through inside the compartment. It binds the shared writer and
 * reader to limits fixed at creation and to a dialect that throws TypeError, so that the guest
 * reads and writes the worker's format. Byte arrays go through in both directions without a copy.
 */
import { type CodecDialect, DEFAULT_CODEC_LIMITS, type WirePayload } from '../codec/format';
import { reviveParsed } from '../codec/read';
import { writePayload } from '../codec/write';

export interface GuestCodec {
  encode(value: unknown): WirePayload;
  decode(json: unknown, bytes: unknown): unknown;
}

const LARGEST_MAX_CHARS = 64 * 1024 * 1024;

const tagOf = (value: object) => Object.prototype.toString.call(value);

/** Reads values by their type tags, and copies no bytes: the bridge checks and copies whatever leaves. */
const GUEST_DIALECT: CodecDialect = {
  Failure: TypeError,
  nonFiniteMessage: 'Value contains non-finite number',
  refusedTypePrefix: 'Value contains non-JSON type: ',
  isDate: (value): value is Date => tagOf(value) === '[object Date]',
  isBytes: (value): value is Uint8Array => tagOf(value) === '[object Uint8Array]',
  isRecord: (value): value is Record<string, unknown> => tagOf(value) === '[object Object]',
  takeBytes: (bytes) => bytes,
};

export function createGuestCodec(
  endowedMaxChars: unknown,
  maxDepth = DEFAULT_CODEC_LIMITS.maxDepth,
): GuestCodec {
  // NaN, 0 and anything above 67,108,864 fail these comparisons, and the default of 65,536
  // characters then applies.
  const isUsable =
    typeof endowedMaxChars === 'number' &&
    endowedMaxChars > 0 &&
    endowedMaxChars <= LARGEST_MAX_CHARS;
  const maxChars = isUsable ? endowedMaxChars : DEFAULT_CODEC_LIMITS.maxChars;
  const limits = { maxChars, maxDepth };
  return {
    // A handler that returns nothing sends null. Only the outermost value is treated so: undefined
    // inside a list or record is refused.
    encode: (value) => writePayload(value ?? null, limits, GUEST_DIALECT),
    decode(json, bytes) {
      if (typeof json !== 'string') throw new TypeError('wire JSON must be a string');
      if (!Array.isArray(bytes)) throw new TypeError('Wire binary data must be an array');
      if (json.length > limits.maxChars) {
        throw new TypeError(`Wire JSON exceeds max chars of ${limits.maxChars}`);
      }
      return reviveParsed(JSON.parse(json), bytes, limits, GUEST_DIALECT);
    },
  };
}
