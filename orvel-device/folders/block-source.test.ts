/*
 * Gives BlockSource misplaced, short, malformed and failing answers, and expects from its pull
 * only the bytes that fit the block asked for at their position.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DeviceLink } from '../net/device-link';
import { BlockSource, HAVE_CALL } from './block-source';
import { blockHashOf } from './blocks';

const contents = ['one', 'two', 'six'].map((text) => Buffer.from(text));
const blocks = contents.map((bytes) => ({ hash: blockHashOf(bytes), size: bytes.length }));

test('of whatever a device answers, only the right bytes are taken', async () => {
  for (const [answerGet, expected] of [
    [() => [contents[1], contents[1], 'six'], ['two']],
    [() => contents.slice(0, 1), ['one']],
    [() => ({ length: 3 }), []],
    [() => Promise.reject('timed out'), []],
  ] as const) {
    // The device claims every hash, so what is taken depends on the answer with the bytes alone. A
    // string "six" does not count, though its text is right.
    const emit = async (name: string, { hashes }: { hashes: string[] }) =>
      name === HAVE_CALL ? hashes : answerGet();
    const source = new BlockSource({ isOpen: true, connection: { emit } } as unknown as DeviceLink);
    const taken: string[] = [];
    for await (const { bytes } of source.pull('group', blocks, new AbortController().signal))
      taken.push(String(bytes));
    assert.deepEqual(taken, expected);
  }
});
