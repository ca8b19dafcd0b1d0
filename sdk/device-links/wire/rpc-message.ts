/*
 * Turns remote calls and their answers into bytes and back. Each message is a length, a small
 * MessagePack header and a body, and a flag in the header tells whether the body is a bare byte
 * array or an encoded value. Reading takes two steps: `splitRpcMessage` checks and parses the
 * header alone, and `decodeRpcMessage` then decodes the body under the caller's options.
 */
import { Decoder, Encoder } from '@msgpack/msgpack';
import { z } from 'zod';
import { PayloadTooLargeError } from '../../crypto/message-pack';
import {
  type TxDecodeOptions,
  type TxEncodeOptions,
  txDecode,
  txEncode,
} from '../../crypto/payload';
import { readUint32, UINT32_BYTES, uint32ToBytes } from './frames';
import { joinBytes } from './join-bytes';

export type RpcMessage =
  | { type: 'call'; callbackId: string; eventName?: string; args: unknown }
  | { type: 'callback'; callbackId: string; error?: unknown; result?: unknown };

const headerSchema = z.object({
  type: z.string(),
  callbackId: z.string(),
  eventName: z.string().nullish(),
  isUint8ArrayData: z.boolean().optional(),
});
/**
 * Drops unknown keys, so a body cannot overwrite `type` or `callbackId` when the parsed answer is
 * spread over them.
 */
const answerSchema = z.object({ error: z.unknown(), result: z.unknown() });

/** A header is some hundred bytes long. */
const MAX_HEADER_BYTES = 4096;
const NO_BYTES = new Uint8Array();
/**
 * Undefined fields are left out. Written as nil they would come back as null, which the schema
 * refuses for `isUint8ArrayData`.
 */
const headerEncoder = new Encoder({ ignoreUndefined: true });
// A header holds no list, and the decoder would reserve room for whatever length one announces.
const headerDecoder = new Decoder({ maxArrayLength: 0 });

/** The header's length, the header and the body. Byte arrays travel as they are. */
export function encodeRpcMessage(message: RpcMessage, options?: TxEncodeOptions): Uint8Array {
  const value = bodyValueOf(message);
  const isRaw = value instanceof Uint8Array;
  const body = isRaw ? value : encodeBody(value, options);
  const header = headerEncoder.encode({
    type: message.type,
    callbackId: message.callbackId,
    eventName: message.type === 'call' ? message.eventName : undefined,
    isUint8ArrayData: isRaw || undefined,
  });
  return joinBytes([Uint8Array.from(uint32ToBytes(header.length)), header, body]);
}

/** The header, and the body as it came. */
export interface SplitRpcMessage {
  readonly header: z.infer<typeof headerSchema>;
  readonly body: Uint8Array;
}

export function splitRpcMessage(bytes: Uint8Array): SplitRpcMessage {
  const headerBytes = readUint32(bytes, 0);
  const headerEnd = UINT32_BYTES + headerBytes;
  // The negated test refuses NaN too, which a plain `>` would let through.
  if (!(headerEnd <= bytes.length)) throw new Error('Remote-call message ends inside its header');
  if (headerBytes > MAX_HEADER_BYTES)
    throw new PayloadTooLargeError('Remote-call header is too long');
  const header = headerSchema.parse(headerDecoder.decode(bytes.subarray(UINT32_BYTES, headerEnd)));
  // Both parts are views, not copies. With a header of 60 bytes the body starts at byte 64 and
  // shares memory with `bytes`.
  return { header, body: bytes.subarray(headerEnd) };
}

/** Nothing for a kind of message that this version does not know. */
export function decodeRpcMessage(
  { header, body }: SplitRpcMessage,
  options?: TxDecodeOptions,
): RpcMessage | undefined {
  const { type, callbackId, isUint8ArrayData: isRaw } = header;

  if (type === 'call') {
    const eventName = header.eventName ?? undefined;
    return { type, callbackId, eventName, args: isRaw ? body : decodeBody(body, options) };
  }
  if (type !== 'callback') return undefined;
  if (isRaw) return { type, callbackId, result: body };
  // An empty body decodes to undefined, which the schema would refuse, so it counts as an answer
  // with neither error nor result.
  return { type, callbackId, ...answerSchema.parse(decodeBody(body, options) ?? {}) };
}

/**
 * An error wins over a result, and a null error counts as none. Only a bare byte array goes
 * without the wrapping object, so a raw answer is a success.
 */
function bodyValueOf(message: RpcMessage): unknown {
  if (message.type === 'call') return message.args;
  const { error, result } = message;
  if (error !== undefined && error !== null) return { error };
  return result instanceof Uint8Array ? result : { result };
}

/**
 * Undefined becomes an empty body, and `decodeBody` turns that back into undefined. `binaryBytes`
 * comes last so that the caller's options cannot switch it off.
 */
function encodeBody(value: unknown, options?: TxEncodeOptions): Uint8Array {
  return value === undefined ? NO_BYTES : txEncode(value, { ...options, binaryBytes: true });
}

function decodeBody(body: Uint8Array, options?: TxDecodeOptions): unknown {
  return body.length > 0 ? txDecode(body, options) : undefined;
}
