// How host and worker send each other messages: the length in four bytes, then the value as the
// engine writes it. Node's own channel would do for an honest worker. But it keeps whatever a
// message's length announces, takes open files, and throws in the host at bytes it cannot read.
import type { Duplex } from 'node:stream';

const { DefaultDeserializer, DefaultSerializer } = process.getBuiltinModule('node:v8');

/** The worker's file descriptor for its end of the pipe. */
export const MESSAGE_PIPE = 3;

const LENGTH_BYTES = 4;

/** Answers how many bytes it takes, which the pipe keeps until the other side reads them. */
export function sendMessage(pipe: Duplex, message: unknown, onSent?: () => void): number {
  const serializer = new DefaultSerializer();
  serializer.writeRawBytes(new Uint8Array(LENGTH_BYTES));
  serializer.writeHeader();
  serializer.writeValue(message);
  const bytes = serializer.releaseBuffer();
  bytes.writeUInt32LE(bytes.length - LENGTH_BYTES);
  pipe.write(bytes, onSent);
  return bytes.length;
}

export interface MessageReader {
  maxBytes: number;
  onMessage(message: unknown): void;
  /** Called for bytes that make no message. None follows then: where the next one would begin is not known. */
  onUnreadable(error: unknown): void;
}

export function readMessages(pipe: Duplex, reader: MessageReader): void {
  let chunks: Buffer[] = [];
  let size = 0;
  let neededSize = LENGTH_BYTES;

  /** Answers the messages that end in this chunk. */
  function take(chunk: Buffer): unknown[] {
    const messages: unknown[] = [];
    chunks.push(chunk);
    size += chunk.length;
    if (size < neededSize) return messages;
    let unread = chunks.length === 1 ? chunk : Buffer.concat(chunks);
    neededSize = LENGTH_BYTES;
    while (unread.length >= LENGTH_BYTES) {
      const length = unread.readUInt32LE();
      if (length > reader.maxBytes) throw new Error(`A message of ${length} bytes is too long`);
      const end = LENGTH_BYTES + length;
      if (unread.length < end) {
        neededSize = end;
        break;
      }
      const deserializer = new DefaultDeserializer(unread.subarray(LENGTH_BYTES, end));
      deserializer.readHeader();
      messages.push(deserializer.readValue());
      unread = unread.subarray(end);
    }
    chunks = [unread];
    size = unread.length;
    return messages;
  }

  pipe.on('data', function onData(chunk: Buffer) {
    let messages: unknown[];
    try {
      messages = take(chunk);
    } catch (error) {
      pipe.off('data', onData).resume();
      reader.onUnreadable(error);
      return;
    }
    // Every message is handled in a callback of its own: a listener that throws must not lose those that follow.
    for (const later of messages.slice(1)) process.nextTick(reader.onMessage, later);
    if (messages.length > 0) reader.onMessage(messages[0]);
  });
}
