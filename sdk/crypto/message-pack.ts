import { decode, ExtensionCodec, encode } from '@msgpack/msgpack';
import { bytesToBuffer, isBuffer } from '../util/buffer';
import { isPlainObject } from '../util/plain-object';
import { bytesToText } from './utf8';

// The sizes of the values from 0xca on whose size is fixed: floats, integers, short extensions.
const FIXED_SIZES = [4, 8, 1, 2, 4, 8, 1, 2, 4, 8, 2, 3, 5, 9, 17];

/** Thrown when a payload holds more than its sender may send us. From another person, that is an attack. */
export class PayloadTooLargeError extends Error {}

const extensionCodec = new ExtensionCodec();
extensionCodec.register({
  type: 1,
  encode: (value) => (isBuffer(value) ? value : null),
  decode: bytesToBuffer,
});

export function encodeMessagePack(converted: unknown): Uint8Array {
  // The encoder's own depth limit guards against cycles, which serial JSON has cut already.
  return encode(converted, { extensionCodec, maxDepth: Infinity });
}

export function decodeMessagePack(bytes: Uint8Array, maxValues = Infinity): unknown {
  const { hasByteOrderMark } = survey(bytes, maxValues);
  const value = decode(bytes, { extensionCodec });
  if (!hasByteOrderMark) return value;
  // The library drops the mark from a long text, which would alter a file or break a signature.
  return withExactTexts(value, decode(bytes, { extensionCodec, rawStrings: true }));
}

/** Fails unless all announced values are there: the decoder reserves room for a list by its length alone. */
function survey(bytes: Uint8Array, maxValues: number): { hasByteOrderMark: boolean } {
  let at = 0;
  let hasByteOrderMark = false;
  const readLength = (size: number) => {
    let length = 0;
    for (const end = at + size; at < end; at++) length = length * 256 + (bytes[at] ?? 0);
    return length;
  };
  const skip = (count: number) => {
    at += count;
  };
  const skipText = (length: number) => {
    hasByteOrderMark ||= bytes[at] === 0xef && bytes[at + 1] === 0xbb && bytes[at + 2] === 0xbf;
    skip(length);
  };

  for (let owed = 1, count = 1; owed > 0; owed--, count++) {
    if (count > maxValues) {
      throw new PayloadTooLargeError(`Payload has more than ${maxValues} values`);
    }
    const type = bytes[at++];
    if (type === undefined) throw new Error('Payload ends before all its values');
    if (type < 0x80 || type >= 0xe0) continue; // a small number
    if (type < 0x90)
      owed += 2 * (type & 0x0f); // a short record
    else if (type < 0xa0)
      owed += type & 0x0f; // a short list
    else if (type < 0xc0)
      skip(type & 0x1f); // a short text
    else if (type < 0xc4)
      continue; // null or a boolean
    else if (type < 0xc7)
      skip(readLength(1 << (type - 0xc4))); // bytes
    else if (type < 0xca)
      skip(1 + readLength(1 << (type - 0xc7))); // an extension
    else if (type < 0xd9) skip(FIXED_SIZES[type - 0xca]!);
    else if (type < 0xdc) skipText(readLength(1 << (type - 0xd9)));
    else if (type < 0xde)
      owed += readLength(2 << (type - 0xdc)); // a list
    else owed += 2 * readLength(2 << (type - 0xde)); // a record
  }
  return { hasByteOrderMark };
}

/** `raw` is the same value with bytes in place of texts; only `value` tells the two apart. */
function withExactTexts(value: unknown, raw: unknown): unknown {
  if (typeof value === 'string' && raw instanceof Uint8Array) return bytesToText(raw);
  if (Array.isArray(value) && Array.isArray(raw)) {
    return value.map((element, index) => withExactTexts(element, raw[index]));
  }
  if (isPlainObject(value) && isPlainObject(raw)) {
    for (const key of Object.keys(value)) value[key] = withExactTexts(value[key], raw[key]);
  }
  return value;
}
