/*
 * Runs BlockPeer, and Assembly on top of it, against fake links whose connection is just an emit
 * function, so each test decides what a device answers. Answers are checked for content, calls for
 * how many run side by side, and whole files for arriving although one device delivers nothing.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { DeviceLink } from '../net/device-link';
import { Assembly, type AssemblyServices } from './assembly';
import { BlockPeer, HAVE_CALL } from './block-peer';
import { blockHashOf } from './blocks';

const contents = ['one', 'two', 'six'].map((text) => Buffer.from(text));
const blocks = contents.map((bytes) => ({ hash: blockHashOf(bytes), size: bytes.length }));

test('of whatever a device answers, only the right bytes are taken', async () => {
  // In the first case position 0 holds the bytes of "two" where "one" was asked, position 1 fits,
  // and the last is a string, not bytes, so only "two" remains. An object with a length is no
  // array and ends the pull, as does the rejection.
  for (const [answerGet, expected] of [
    [() => [contents[1], contents[1], 'six'], ['two']],
    [() => contents.slice(0, 1), ['one']],
    [() => ({ length: 3 }), []],
    [() => Promise.reject('timed out'), []],
  ] as const) {
    const emit = async (name: string, { hashes }: { hashes: string[] }) =>
      name === HAVE_CALL ? hashes : answerGet();
    const peer = new BlockPeer({ isOpen: true, connection: { emit } } as unknown as DeviceLink);
    const taken: string[] = [];
    const { signal } = new AbortController();
    // An answer without one right block is yielded as undefined, hence the test before taking
    // bytes.
    for await (const sent of peer.pull('group', blocks, () => true, signal))
      if (sent) taken.push(String(sent.bytes));
    assert.deepEqual(taken, expected);
  }
});

test('small files are asked for side by side, large ones one after another', async () => {
  // Calls of up to 64 KiB queue by the first digit of their first hash: 16 digits at 9 bytes make
  // 16 lines. At 1e6 bytes they share one line.
  for (const [size, expected] of [
    [9, 16],
    [1e6, 1],
  ] as const) {
    let waiting = 0;
    // The promise never settles, so whichever call is first in a line holds it, and the count is
    // that of lines in use.
    const emit = () => new Promise(() => waiting++);
    const peer = new BlockPeer({ isOpen: true, connection: { emit } } as unknown as DeviceLink);
    for (const digit of '0123456789abcdef') {
      void peer
        .pull('group', [{ hash: digit, size }], () => true, new AbortController().signal)
        .next();
    }
    // Gives the queues a turn to start what they can before counting.
    await setImmediate();
    assert.equal(waiting, expected);
  }
});

test('a device that sends nothing of what it says it has keeps no other from being asked', async (t) => {
  const absolutePath = mkdtempSync(join(tmpdir(), 'blocks-'));
  t.after(() => rmSync(absolutePath, { recursive: true }));
  const asked: string[] = [];
  const peerOf = (deviceId: string, bytesOf: (hash: string) => Buffer | null | undefined) => {
    const emit = async (name: string, { hashes }: { hashes: string[] }) => {
      if (name === HAVE_CALL) return hashes;
      // Only requests for bytes are noted, since both devices claim to have every hash.
      asked.push(deviceId);
      return hashes.map(bytesOf);
    };
    return new BlockPeer({
      isOpen: true,
      deviceId,
      connection: { emit },
    } as unknown as DeviceLink);
  };
  // The map is declared further down, which works because the function reads it only once a file
  // is being assembled.
  const peers = [peerOf('idle', () => null), peerOf('honest', (hash) => contentsByHash.get(hash))];
  const services = {
    grants: { ofGroup: async () => [] },
    index: { listedAmong: async () => [], record: async () => {} },
    exchange: { peersOf: async () => peers, dialMembers: async () => {} },
    inTurn: (_grant: unknown, change: () => Promise<void>) => change(),
  } as unknown as AssemblyServices;
  const grant = {
    grantId: 'g',
    groupId: 'g',
    absolutePath,
    mode: 'readwrite',
    createdAt: 0,
  } as const;
  const contentsByHash = new Map<string, Buffer>();
  // The texts carry the file's name, so the second file shares no block with the first and has to
  // be fetched too.
  for (const relPath of ['first', 'second']) {
    const parts = Array.from({ length: 200 }, (_, at) => Buffer.from(`${relPath} ${at} `));
    const wanted = parts.map((bytes) => ({ hash: blockHashOf(bytes), size: bytes.length }));
    for (const [at, { hash }] of wanted.entries()) contentsByHash.set(hash, parts[at]!);
    const job = { signal: new AbortController().signal, addProgress() {} };
    await new Assembly(services, grant, { grantId: 'g', relPath, blocks: wanted }, job).run();
    assert.deepEqual(readFileSync(join(absolutePath, relPath)), Buffer.concat(parts));
  }
  const askedInVain = asked.filter((deviceId) => deviceId === 'idle');
  assert.equal(askedInVain.length, 2, 'once for each file');
});
