import { concatBytes } from '@noble/hashes/utils.js';
import { Decompress, gzipSync } from 'fflate';
import { bufferToBytes } from '../util/buffer';
import { isPlainObject } from '../util/plain-object';
import { fromJSON, toJSON, toJSONKeepingBytes } from '../util/serial-json';
import { getNativeCodecs } from './codecs';
import { decodeMessagePack, encodeMessagePack, PayloadTooLargeError } from './message-pack';

export interface TxEncodeOptions {
  /** Byte arrays travel as they are, not as base64 text. */
  binaryBytes?: boolean;
  /** Whether the receiver takes us for a stranger, and would refuse what packs too well. */
  isUncompressed?: boolean;
}

/** Whose device a payload comes from. A "tool" answers our call, and a "guest" waits to be let in. */
export type PayloadSender = 'self' | 'tool' | 'member' | 'guest' | 'stranger';

export interface TxDecodeOptions {
  sender?: PayloadSender;
}

/** What one payload may cost us. Decoding it blocks this process. */
interface PayloadLimits {
  /** The most after unpacking. */
  readonly maxBytes: number;
  /** The most after unpacking, for a payload that grows to more than `MAX_EXPANSION` times its size. */
  readonly maxExpandedBytes: number;
  readonly maxValues: number;
}

const PLAIN_FLAG = 0;
const GZIP_FLAG = 1;
const GZIP_LEVEL = 1;
const MAX_UNCOMPRESSED_BYTES = 8192;
// Large payloads are mostly files that are compressed already: a sample finds that out cheaply.
const MAX_UNSAMPLED_BYTES = 131_072;
const SAMPLE_BYTES = 65_536;
const WORTHWHILE_RATIO = 0.8;

const MIB = 1024 * 1024;
/** Deflate unpacks to a thousand times its size, and true messages to a few times theirs. */
const MAX_EXPANSION = 32;
/** One byte can become an object of a hundred. No message between two people's devices has so many. */
const MAX_VALUES_OF_OTHERS = 65_536;
const LIMITS_BY_SENDER: Readonly<Record<PayloadSender, PayloadLimits>> = {
  // An answer of 50,000 rows stays far below this.
  self: { maxBytes: 256 * MIB, maxExpandedBytes: 256 * MIB, maxValues: 2_000_000 },
  // A package gives up to 16 Mi characters, of three bytes each.
  tool: { maxBytes: 49 * MIB, maxExpandedBytes: 49 * MIB, maxValues: 2_000_000 },
  // A package's tool takes 16 MiB. A page of changes has up to 8, and longer values come in pieces.
  // A text of nothing but spaces packs very well.
  member: { maxBytes: 17 * MIB, maxExpandedBytes: 9 * MIB, maxValues: MAX_VALUES_OF_OTHERS },
  guest: { maxBytes: MIB, maxExpandedBytes: MIB, maxValues: MAX_VALUES_OF_OTHERS },
  stranger: { maxBytes: MIB, maxExpandedBytes: 0, maxValues: MAX_VALUES_OF_OTHERS },
};
const INFLATED_AT_ONCE = 4096;

/** The byte form of boxed values and device-link messages: a flag byte, then MessagePack. */
export function txEncode(value: unknown, options: TxEncodeOptions = {}): Uint8Array<ArrayBuffer> {
  const converted = options.binaryBytes ? toJSONKeepingBytes(value) : toJSON(value);
  const packed = encodeMessagePack(converted);
  const compressed = options.isUncompressed ? undefined : compressIfWorthwhile(packed);
  const body = compressed ?? packed;
  const payload = new Uint8Array(1 + body.length);
  payload[0] = compressed ? GZIP_FLAG : PLAIN_FLAG;
  payload.set(body, 1);
  return payload;
}

/** Byte arrays in the value are views of `payload` where they can be: don't reuse its memory. */
export function txDecode<Value = unknown>(
  payload: Uint8Array,
  { sender = 'self' }: TxDecodeOptions = {},
): Value {
  if (payload.length === 0) throw new Error('Empty payload');
  const flag = payload[0];
  if (flag !== PLAIN_FLAG && flag !== GZIP_FLAG) throw new Error(`Unknown tx flag: ${flag}`);
  const body = payload.subarray(1);
  const limits = LIMITS_BY_SENDER[sender];
  const maxBytes = Math.min(
    limits.maxBytes,
    Math.max(limits.maxExpandedBytes, payload.length * MAX_EXPANSION),
  );
  assertFits(body.length, maxBytes);
  // Views of a `Buffer` are `Buffer`s, and plain byte arrays must arrive as plain ones.
  const packed = bufferToBytes(flag === GZIP_FLAG ? decompress(body, maxBytes) : body);
  const value = fromJSON<Value>(decodeMessagePack(packed, limits.maxValues));
  if (sender !== 'self') assertFewValues(value, limits.maxValues);
  return value;
}

/** Throws at too many values. A shared list counts wherever it stands, since a schema checks it each time. */
function assertFewValues(root: unknown, maxValues: number): void {
  const values = [root];
  for (const value of values) {
    if (!Array.isArray(value) && !isPlainObject(value)) continue;
    const members = Array.isArray(value) ? value : Object.values(value);
    if (values.length + members.length > maxValues) {
      throw new PayloadTooLargeError(`Payload unfolds to more than ${maxValues} values`);
    }
    for (const member of members) values.push(member);
  }
}

function compressIfWorthwhile(bytes: Uint8Array): Uint8Array | undefined {
  if (bytes.length <= MAX_UNCOMPRESSED_BYTES) return undefined;
  if (bytes.length > MAX_UNSAMPLED_BYTES && !shrink(bytes.subarray(0, SAMPLE_BYTES))) {
    return undefined;
  }
  return shrink(bytes);
}

function shrink(bytes: Uint8Array): Uint8Array | undefined {
  const compressed =
    getNativeCodecs()?.gzip(bytes, GZIP_LEVEL) ?? gzipSync(bytes, { level: GZIP_LEVEL, mtime: 0 });
  return compressed.length < bytes.length * WORTHWHILE_RATIO ? compressed : undefined;
}

function decompress(bytes: Uint8Array, maxBytes: number): Uint8Array {
  const native = getNativeCodecs();
  const isGzip = bytes.length > 2 && bytes[0] === 0x1f && bytes[1] === 0x8b;
  if (native && isGzip) return native.gunzip(bytes, maxBytes);

  // The library knows no limit, so it is fed a little at a time.
  const pieces: Uint8Array[] = [];
  let length = 0;
  const stream = new Decompress((piece) => {
    length += piece.length;
    assertFits(length, maxBytes);
    pieces.push(piece);
  });
  for (let start = 0; start < bytes.length; start += INFLATED_AT_ONCE) {
    const end = start + INFLATED_AT_ONCE;
    stream.push(bytes.subarray(start, end), end >= bytes.length);
  }
  return concatBytes(...pieces);
}

function assertFits(length: number, maxBytes: number): void {
  if (length > maxBytes) {
    throw new PayloadTooLargeError(`Payload is larger than ${maxBytes} bytes`);
  }
}
