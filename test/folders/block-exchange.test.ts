/*
 * Checks how the indexed folders of one device serve another: Bob's device rebuilds files from
 * blocks that Alice's device holds, and then asks hers for blocks directly. Both peers are started
 * once, and the subtests share them, the group and the two grants, so their order matters: the
 * second subtest relies on the connection that the first one makes, and the last one ends by
 * taking Bob out of the group. Alice's index supplies the block lists, Bob's jobs fetch the bytes,
 * and direct requests probe the limits and the access rules.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { getLocalFoldersContractDefinition } from '../../sdk/contracts/system/local-folders';
import type { LocalFoldersContract } from '../../sdk/contracts/system/local-folders-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { folderWith, jobEnd, noise } from '../support/folders';
import { admit, contractOn, newUser, type Peer, startPeer } from '../support/peers';

/**
 * Waits for the index job to end before it returns, so blocksAt can be called at once. Called
 * without contents, as for Bob, it grants an empty folder for assembled files to land in.
 */
async function grantOn(
  peer: Peer,
  groupId: string,
  contents: Parameters<typeof folderWith>[0] = {},
) {
  const { tools } = contractOn<LocalFoldersContract>(peer, getLocalFoldersContractDefinition());
  const root = folderWith(contents);
  const { grantId } = await tools.requestGrant({ groupId, mode: 'readwrite', absolutePath: root });
  await jobEnd(tools, tools.index({ grantId }));
  const blocksAt = async (relPath: string) =>
    (await tools.getFileBlocks({ grantId, relPath })).blocks;
  return { tools, root, grantId, blocksAt };
}

test('a folder that is indexed on one device has its files assembled on another', async (t) => {
  const [alice, bob] = await Promise.all([startPeer(t, newUser()), startPeer(t, newUser())]);
  const groupId = await alice.call('createGroup', 'Team');
  const first = noise(12);
  // Three bytes inserted at offset 5,000,000 shift everything after them. Blocks cut at fixed
  // offsets would differ from there on, yet the first subtest expects a single new block.
  const second = Buffer.concat([first.subarray(0, 5e6), Buffer.from('new'), first.subarray(5e6)]);
  const ofAlice = await grantOn(alice, groupId, {
    first,
    second,
    third: 'third',
    fourth: 'fourth',
  });
  await admit(alice, groupId, bob, GroupMemberRole.Reader);
  const ofBob = await grantOn(bob, groupId);
  // Bob's job gets just the list of blocks from Alice's index, never the bytes, so it has to find
  // those itself.
  const assemble = async (relPath: string, sources?: string[]) =>
    ofBob.tools.assemble({
      grantId: ofBob.grantId,
      relPath,
      blocks: await ofAlice.blocksAt(relPath),
      sources,
    });
  const bobsBytes = (relPath: string) => readFileSync(join(ofBob.root, relPath));
  const hashesOf = async (relPath: string) =>
    (await ofAlice.blocksAt(relPath)).map(({ hash }) => hash);
  const ask = (name: string, hashes: string[], asked = groupId) =>
    bob.call('ask', alice.deviceId, name, { groupId: asked, hashes });

  await t.test(
    'the job waits for a device that has the blocks, and pulls only what it lacks',
    async () => {
      // Started before the connect call, so that the job first has no device to pull from.
      // Connecting first would leave the waiting untested.
      const waiting = await assemble('first');
      await bob.call('connect', alice.address);
      assert.deepEqual((await jobEnd(ofBob.tools, waiting)).result, {
        bytesPulled: first.length,
        bytesReused: 0,
        sources: [alice.deviceId],
      });
      const { result } = await jobEnd(ofBob.tools, assemble('second'));
      const known = await hashesOf('first');
      // Takes the first block of the second file that the first file lacks. Were there more of
      // them, bytesPulled would exceed this one's size and the comparison would fail.
      const [changed] = (await ofAlice.blocksAt('second')).filter(
        ({ hash }) => !known.includes(hash),
      );
      assert.deepEqual(result, {
        bytesPulled: changed!.size,
        bytesReused: second.length - changed!.size,
        sources: [alice.deviceId],
      });
      assert.ok(bobsBytes('first').equals(first) && bobsBytes('second').equals(second));
    },
  );

  await t.test('a device that is not among the sources is not pulled from', async () => {
    const restricted = await assemble('third', [newid()]);
    // This later job runs to its end while the restricted one is still pending, which shows that
    // the latter is held back by its sources and not by a lack of time.
    assert.equal((await jobEnd(ofBob.tools, assemble('fourth', [alice.deviceId]))).status, 'done');
    assert.deepEqual(await ofBob.tools.cancelJob(restricted), { cancelled: true });
  });

  await t.test('a request beyond the limits is refused', async () => {
    const [hash = ''] = await hashesOf('third');
    // Two cases ask for too many hashes, and the third sends one string that is no hash. The whole
    // request must fail, rather than be cut down to what is permitted.
    for (const [name, hashes] of [
      ['blocks.have', Array(2001).fill(hash)],
      ['blocks.get', Array(33).fill(hash)],
      ['blocks.get', ['../x']],
    ] as const) {
      await assert.rejects(ask(name, [...hashes]), /Malformed/);
    }
  });

  await t.test(
    'only a member is served, and only from an active grant for that group',
    async () => {
      const hashes = await hashesOf('third');
      // The two requests say no differently: one lists the hashes held, the other answers in place
      // with null. The single null fits only files of one block, such as the tiny ones used here.
      const assertUnserved = async (wanted: string[], asked?: string) => {
        assert.deepEqual(await ask('blocks.have', wanted, asked), []);
        assert.deepEqual(await ask('blocks.get', wanted, asked), [null]);
      };
      const personal = await grantOn(alice, alice.userId, { diary: 'private' });
      const diary = (await personal.blocksAt('diary')).map(({ hash }) => hash);
      for (const asked of [groupId, alice.userId, newid()]) await assertUnserved(diary, asked);

      // A second group keeps the two connected when Bob has been removed from the first.
      const otherGroupId = await alice.call('createGroup', 'Other');
      await admit(alice, otherGroupId, bob, GroupMemberRole.Reader);
      const other = await grantOn(alice, otherGroupId, { third: 'third' });
      // An answer is awaited before the grant is revoked, or the empty answer afterwards could
      // just mean that Bob's membership had not arrived yet.
      await eventually(async () =>
        assert.deepEqual(await ask('blocks.have', hashes, otherGroupId), hashes),
      );
      await other.tools.revokeGrant({ grantId: other.grantId });
      await assertUnserved(hashes, otherGroupId);

      // The same content is still served through the first group, so the refusal above depended on
      // the group asked for and not on whether Alice has the block.
      assert.deepEqual(await ask('blocks.have', hashes), hashes);
      await alice.call('setRole', groupId, bob.userId);
      await assertUnserved(hashes);
    },
  );
});
