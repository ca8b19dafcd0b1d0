import { BoundedMap } from '../../util/bounded-map';

export const FrameType = {
  rpcWhole: 0,
  rpcStart: 1,
  rpcContinuation: 2,
  streamWhole: 16,
  streamStart: 17,
  streamContinuation: 18,
} as const;

/** A frame on its way out: the type and ids, and a view of the message's bytes. */
export type Frame = readonly [head: Uint8Array, bytes: Uint8Array];

export const UINT32_BYTES = 4;

const MAX_STREAM_ID_BYTES = 255;
// Every transfer has a stream id of its own, so an unbounded cache would only ever grow.
const streamIdBytesById = new BoundedMap<string, Uint8Array>(1024);
const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** The one frame of a remote-call message, unless it needs several. */
export function wholeRpcFrame(message: Uint8Array, maxFrameBytes: number): Frame | undefined {
  return message.length < maxFrameBytes ? [Uint8Array.of(FrameType.rpcWhole), message] : undefined;
}

/** The frames of a long message. Each is as long as it may be when its turn comes. */
export function chunkedRpcFrames(
  id: number,
  message: Uint8Array,
  getMaxFrameBytes: () => number,
): Iterable<Frame> {
  return chunk(
    message,
    Uint8Array.of(FrameType.rpcStart, ...uint32ToBytes(id), ...uint32ToBytes(message.length)),
    Uint8Array.of(FrameType.rpcContinuation, ...uint32ToBytes(id)),
    getMaxFrameBytes,
  );
}

export function streamFrames(
  streamId: string,
  bytes: Uint8Array,
  maxFrameBytes: number,
): Iterable<Frame> {
  const id = streamIdBytesById.getOrMake(streamId, encodeStreamId);
  const head = (type: number, rest: number[] = []) => {
    const written = new Uint8Array(2 + id.length + rest.length);
    written[0] = type;
    written[1] = id.length;
    written.set(id, 2);
    written.set(rest, 2 + id.length);
    return written;
  };
  if (2 + id.length + bytes.length <= maxFrameBytes) return [[head(FrameType.streamWhole), bytes]];
  const startHead = head(FrameType.streamStart, uint32ToBytes(bytes.length));
  return chunk(bytes, startHead, head(FrameType.streamContinuation), () => maxFrameBytes);
}

/** The id of a stream frame and what follows it; nothing when the frame is too short for its id. */
export function splitStreamFrame(frame: Uint8Array): [id: string, rest: Uint8Array] | undefined {
  const idEnd = 2 + (frame[1] ?? 0);
  if (frame.length < idEnd) return undefined;
  return [decoder.decode(frame.subarray(2, idEnd)), frame.subarray(idEnd)];
}

export function readUint32(bytes: Uint8Array, at: number): number {
  return bytes[at]! * 2 ** 24 + ((bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!);
}

export function uint32ToBytes(value: number): number[] {
  return [value >>> 24, (value >>> 16) & 0xff, (value >>> 8) & 0xff, value & 0xff];
}

function* chunk(
  bytes: Uint8Array,
  startHead: Uint8Array,
  laterHead: Uint8Array,
  getMaxBytes: () => number,
): Iterable<Frame> {
  for (let offset = 0; offset < bytes.length; ) {
    const head = offset === 0 ? startHead : laterHead;
    const end = offset + getMaxBytes() - head.length;
    yield [head, bytes.subarray(offset, end)];
    offset = end;
  }
}

function encodeStreamId(streamId: string): Uint8Array {
  const bytes = encoder.encode(streamId);
  if (bytes.length > MAX_STREAM_ID_BYTES) {
    throw new Error(`Stream ID too long: ${bytes.length} bytes (max ${MAX_STREAM_ID_BYTES})`);
  }
  return bytes;
}
