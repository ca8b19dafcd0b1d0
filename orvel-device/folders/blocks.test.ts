/*
 * Cuts real files with BlockCutter and checks two promises: the blocks join up to the whole file
 * within the size limits, and an insertion leaves nearly all of them as they were.
 */
import assert from 'node:assert/strict';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  LOCAL_FOLDERS_CHUNK_MAX as MAX,
  LOCAL_FOLDERS_CHUNK_MIN as MIN,
} from '../../sdk/contracts/system/local-folders';
import { folderWith, noise } from '../../test/support/folders';
import { BlockCutter, isBlock } from './blocks';

async function blocksOf(contents: Uint8Array) {
  const file = await open(join(folderWith({ contents }), 'contents'));
  return new BlockCutter().cut(file, new AbortController().signal).finally(() => file.close());
}

test('the blocks make up the file and keep within their sizes, whatever it holds', async () => {
  // The empty file has no blocks, so the loop is skipped and the offset stays 0, which equals its
  // length.
  for (const contents of [noise(24), Buffer.alloc(9 << 20), Buffer.from('a'), Buffer.alloc(0)]) {
    const blocks = await blocksOf(contents);
    let offset = 0;
    for (const block of blocks) {
      // Only the last block may be below the minimum, as the file can end anywhere.
      assert.ok(block.size <= MAX && (block.size >= MIN || block === blocks.at(-1)));
      assert.ok(isBlock(contents.subarray(offset, offset + block.size), block));
      offset += block.size;
    }
    assert.equal(offset, contents.length);
  }
});

test('an inserted byte changes one or two blocks, and the cuts are those that other devices make', async () => {
  const contents = noise(24);
  const blocks = await blocksOf(contents);
  // Fixed figures, because devices share blocks only if they cut alike: a changed table or
  // threshold would show here.
  assert.deepEqual([blocks.length, blocks[0]?.size], [27, 763_722]);
  const known = new Set(blocks.map(({ hash }) => hash));
  // The second place lies among the 32 bytes that decided the first cut. That cut can therefore
  // move and change the following block as well, which is why two new blocks are allowed.
  for (const at of [0, blocks[0]!.size - 1, 5_000_000, 17_000_000]) {
    const changed = Buffer.concat([contents.subarray(0, at), Buffer.of(7), contents.subarray(at)]);
    const newCount = (await blocksOf(changed)).filter(({ hash }) => !known.has(hash)).length;
    assert.ok(newCount === 1 || newCount === 2, `${newCount} new blocks for a byte at ${at}`);
  }
});
