// Bytes that one process sends another over a sealed link.
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import type { Connection } from '../sdk/device-links/connection';

const TOPIC = 'bench';
const COUNT_CALL = 'receivedBytes';

/** Each call sends so many bytes, in messages of the size that files travel in, until all are there. */
export function byteSender(connection: Connection, totalBytes: number): () => Promise<void> {
  const message = randomBytes(connection.maxChunkSize);
  let sentBytes = 0;
  return async () => {
    for (let count = 0; count < totalBytes / message.length; count++) {
      await connection.socket.sendRawBytes(TOPIC, message);
      sentBytes += message.length;
    }
    assert.equal(await connection.emit(COUNT_CALL), sentBytes);
  };
}

/** The receiving end of a `byteSender`. */
export function countBytes(connection: Connection): void {
  let receivedBytes = 0;
  connection.socket.onRawBytes(TOPIC, (bytes) => {
    receivedBytes += bytes.length;
  });
  connection.on(COUNT_CALL, () => receivedBytes);
}
