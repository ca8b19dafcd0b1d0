/*
 * Sends one stream of framed messages through the reader in chunks of every size, from a single
 * byte to all 29 at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LengthPrefixedReader, withLengthPrefix } from './length-prefixed';

test('messages come back whole wherever the chunks end, and one too long is refused at its prefix', () => {
  // The empty messages, one of them last, must arrive without waiting for another byte.
  const messages = [[1, 2, 3], [], [4], [5, 6, 7, 8, 9], []];
  const stream = Buffer.concat(
    messages.map((message) => withLengthPrefix(Uint8Array.from(message))),
  );
  for (let size = 1; size <= stream.length; size++) {
    const read: Uint8Array[] = [];
    const reader = new LengthPrefixedReader(5, (message) => read.push(message));
    for (let offset = 0; offset < stream.length; offset += size) {
      const chunk = Uint8Array.from(stream.subarray(offset, offset + size));
      reader.push(chunk);
      chunk.fill(0xff); // as a caller does that reads into one buffer
    }
    assert.deepEqual(
      read.map((message) => [...message]),
      messages,
    );
    // The limit is 5, so a prefix announcing 6 throws before any body follows.
    assert.throws(() => reader.push(Uint8Array.of(0, 0, 0, 6)), /6 bytes is too long/);
  }
});
