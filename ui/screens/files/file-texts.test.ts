/*
 * Pins the exact wording of the file texts, including the fallbacks used when no reason is given.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FILE_RETENTION_MS } from '../../../sdk/data/files/limits';
import {
  describeCollectionRun,
  describeFileState,
  describeRetention,
  formatBytes,
} from './file-texts';

test('a size takes the largest unit that it fills, up to tebibytes', () => {
  // These are the edges of the unit choice: 1023 stays in bytes, 1024 starts KiB, and 1024 ** 5
  // has no larger unit to move to, so it reads as 1024 TiB.
  const sizes = [0, 1023, 1024, 1536, 1024 ** 3, 1024 ** 5];
  assert.deepEqual(sizes.map(formatBytes), [
    '0 B',
    `${(1023).toLocaleString()} B`,
    '1 KiB',
    `${(1.5).toLocaleString()} KiB`,
    '1 GiB',
    `${(1024).toLocaleString()} TiB`,
  ]);
});

test("retention, a file's state and a collection say what is missing or went wrong", () => {
  // The collection cases share this run and add a state. It has no reason, so the skipped and
  // stopped cases reach their fallbacks "not ready" and "interrupted".
  const run = { dryRun: false, bytesFreed: 2048, chunksFreed: 1, problems: [] };
  for (const [text, expected] of [
    [describeRetention(FILE_RETENTION_MS, true), '30 days (the default)'],
    [describeRetention(FILE_RETENTION_MS, false), '30 days'],
    [describeRetention('never', true), "Never: files here aren't freed"],
    [
      describeFileState({ state: 'waiting' }),
      "Waiting on this device: retention hasn't started yet",
    ],
    [describeFileState({ state: 'unindexed', retainedReason: 'x' }), 'References not ready: x'],
    [describeCollectionRun({ ...run, state: 'completed' }), 'freed 2 KiB in 1 chunk'],
    [
      describeCollectionRun({ ...run, state: 'skipped', problems: ['a', 'b'] }),
      'skipped: not ready (a; b)',
    ],
    [
      describeCollectionRun({ ...run, state: 'stopped', dryRun: true }),
      'preview: would free 2 KiB in 1 chunk; stopped: interrupted',
    ],
  ]) {
    assert.equal(text, expected);
  }
});
