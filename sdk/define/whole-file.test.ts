/*
 * Checks how whole files are split into calls when saved and joined when read, with fake tools
 * that log each call instead of storing anything. The sizes sit on and just past the limits, where
 * one call turns into several or a file is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type BlobLike,
  FILES_MAX_CALL_BYTES as CALL,
  FILES_MAX_FILE_BYTES,
  type FileRange,
  type FileSavingTools,
  readWholeFile,
  saveWholeFile,
} from './whole-file';

/** Notes each call with the size of its bytes. The calls at the given positions fail. */
function recordingTools(failingPositions: number[] = []) {
  const calls: string[] = [];
  const tool = (name: string) => async (input: { bytes?: Uint8Array }) => {
    calls.push(input.bytes ? `${name} ${input.bytes.length}` : name);
    // Positions count from 1, and a failing call has already been noted when it throws.
    if (failingPositions.includes(calls.length)) throw new Error(`${name} failed`);
    return { sessionId: 'session' };
  };
  // Answers to whatever tool name is asked for, so an unexpected call would show up in the log.
  const tools = new Proxy({}, { get: (_target, name: string) => tool(name) }) as FileSavingTools;
  return { calls, tools };
}

/**
 * Claims a size without holding that many bytes. Memory is taken per slice, which lets the test
 * below save a file of the maximum size.
 */
const zeros = (size: number): BlobLike => ({
  size,
  slice: (start, end) => ({ arrayBuffer: async () => new ArrayBuffer(end - start) }),
});

test('a file is saved in as many calls as its size needs', async () => {
  const inPieces = (...pieces: number[]) => [
    'startSave',
    ...pieces.map((size) => `appendSave ${size}`),
    'finishSave',
  ];
  // Exactly `CALL` bytes still fit in a single `save`; one more byte needs a session with pieces
  // of `CALL` and 1. The largest file takes 128 full pieces.
  for (const [bytes, expected] of [
    [new Uint8Array(0), ['save 0']],
    [new Blob(['abc']), ['save 3']],
    [new Uint8Array(CALL), [`save ${CALL}`]],
    [new Uint8Array(CALL + 1), inPieces(CALL, 1)],
    [zeros(FILES_MAX_FILE_BYTES), inPieces(...Array(128).fill(CALL))],
  ] as const) {
    const { calls, tools } = recordingTools();
    await saveWholeFile(tools, { name: 'a', bytes });
    assert.deepEqual(calls, expected);
  }
});

test('what cannot be saved fails before any call', async () => {
  const { calls, tools } = recordingTools();
  const save = (bytes: unknown) => saveWholeFile(tools, { name: 'a', bytes: bytes as BlobLike });
  await assert.rejects(save(zeros(FILES_MAX_FILE_BYTES + 1)), /at most 1024 MiB/);
  for (const bytes of ['text', null, [1], zeros(-1), zeros(1.5)]) {
    await assert.rejects(save(bytes), /bytes must be a Uint8Array or a Blob-like source/);
  }
  assert.deepEqual(calls, []);
});

test('a failed piece cancels the save once, and its failure outlives that of the cancel', async () => {
  // Call 1 is `startSave`, 2 and 3 are pieces, and 4 is the cancel, so both the second piece and
  // the cancel fail. The third piece is never sent.
  const { calls, tools } = recordingTools([3, 4]);
  await assert.rejects(
    saveWholeFile(tools, { name: 'a', bytes: zeros(3 * CALL) }),
    /appendSave failed/,
  );
  assert.deepEqual(calls.slice(3), ['cancelSave']);
});

test('a read fails for a file over the ceiling, and for pieces that do not add up to its size', async () => {
  // The first piece is as long as it should be, while later ones have `laterSize` bytes whatever
  // the range asks for.
  const reader = (fileSize: number, laterSize: number) => async (range: FileRange) => ({
    name: 'a',
    fileSize,
    bytes: new Uint8Array(range.offset ? laterSize : Math.min(fileSize, CALL)),
  });
  // Without `maxBytes` the limit is 8 * `CALL`, or 67108864 bytes, and a file of just that size
  // passes. A `maxBytes` of 0 counts as a real limit, which an empty file meets.
  assert.equal((await readWholeFile(reader(8 * CALL, CALL), 'f')).bytes.length, 8 * CALL);
  assert.equal((await readWholeFile(reader(0, 0), 'f', { maxBytes: 0 })).bytes.length, 0);
  await assert.rejects(readWholeFile(reader(8 * CALL + 1, CALL), 'f'), /limit of 67108864 bytes/);
  await assert.rejects(readWholeFile(reader(1, 0), 'f', { maxBytes: 0 }), /limit of 0 bytes/);
  // One byte is still due after the first piece. Getting 0 bytes ends the read early, and getting
  // 2 overshoots the size.
  await assert.rejects(readWholeFile(reader(CALL + 1, 0), 'f'), /ended early at 8388608 bytes/);
  await assert.rejects(readWholeFile(reader(CALL + 1, 2), 'f'), /runs past its size/);
});
