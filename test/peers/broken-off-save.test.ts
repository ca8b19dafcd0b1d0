/*
 * Kills a peer while it saves a second file, starts it again, and polls until the chunk store
 * holds just the two chunks of the file saved before, which must still read back whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getFileStorageContractDefinition } from '../../sdk/contracts/system/file-storage';
import type { FileStorageContract } from '../../sdk/contracts/system/file-storage-shape';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { eventually } from '../support/eventually';
import { contractOn, newUser, startPeer } from '../support/peers';

test('what a kill leaves of a file that was being saved goes at the next start, and nothing else', async (t) => {
  const peer = await startPeer(t, newUser());
  const { fileId, contents } = await peer.call('saveFile', 2 * FILE_CHUNK_SIZE);
  // The kill cuts this call off before it can answer, so its rejection is dropped and the exit
  // signal is checked instead.
  peer.call('dieSavingMoreThan', fileId).catch(() => {});
  assert.equal(await peer.program.exited, 'SIGKILL');

  const restarted = await startPeer(t, peer);
  const { tools } = contractOn<FileStorageContract>(restarted, getFileStorageContractDefinition());
  await eventually(async () => assert.equal((await tools.getStatus()).store.count, 2));
  assert.equal(await restarted.call('readFile', fileId), contents);
});
