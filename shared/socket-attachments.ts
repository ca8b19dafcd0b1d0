// Large byte arrays cross a socket as binary attachments: as text, a file would freeze the window.
import { fromJSON, toJSON, toJSONKeepingBytes } from '../sdk/util/serial-json';

/** Shorter byte arrays go as text: a frame of their own costs more. */
const ATTACHMENT_MIN_BYTES = 4096;

// The socket's library cuts the connection for a message with more, or with deeper values beside them.
const ATTACHMENTS_MAX = 10;
const DEPTH_MAX = 100;
/** The library's own mark for an attachment. It would take a stored member of that name for one. */
const PLACEHOLDER = '_placeholder';

/** Clients say this in their handshake. To any other the host sends plain serial JSON. */
export const TAKES_ATTACHMENTS = { takesAttachments: true };

/** Writes values as serial JSON, with the large byte arrays left for the socket to attach, if it may. */
export function encodeValues(values: readonly unknown[], mayAttach: boolean): unknown[] {
  let attachmentCount = 0;
  function attaches({ length }: Uint8Array): boolean {
    const isLarge = length >= ATTACHMENT_MIN_BYTES;
    const isAttached = mayAttach && isLarge && attachmentCount < ATTACHMENTS_MAX;
    if (isAttached) attachmentCount++;
    return isAttached;
  }
  const encoded = values.map((value) => encodeValue(value, attaches));
  if (attachmentCount === 0 || encoded.every((value) => isCarried(value, 1))) return encoded;
  return values.map((value) => encodeValue(value));
}

/** Decodes a value with attachments, or plain serial JSON, which every client may send. */
export function decodeValue(received: unknown): unknown {
  return fromJSON(received, attachmentToBytes);
}

/** Encodes one value. Outside a list or object, serial JSON would leave NaN and the like to become null. */
function encodeValue(value: unknown, attaches?: (bytes: Uint8Array) => boolean): unknown {
  if (value === undefined) return '__UNDEFINED';
  if (Number.isNaN(value)) return '__NAN';
  if (value === Infinity) return '__INFINITY';
  return attaches ? toJSONKeepingBytes(value, attaches) : toJSON(value);
}

function isCarried(value: unknown, depth: number): boolean {
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return true;
  if (depth >= DEPTH_MAX || PLACEHOLDER in value) return false;
  return Object.values(value).every((member) => isCarried(member, depth + 1));
}

/** A page gets an `ArrayBuffer`. Node gets a `Buffer`, which may lie in memory that others share. */
function attachmentToBytes(value: object): Uint8Array | undefined {
  const isAttachment = value instanceof ArrayBuffer || value instanceof Uint8Array;
  return isAttachment ? new Uint8Array(value) : undefined;
}
