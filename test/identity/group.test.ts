/*
 * Runs two people's programs as real processes and checks what becomes of group roles and shared
 * secrets when keys change. Both members first rotate their keys while the other is down, then the
 * founder's device is lost and her account is recovered under a new key. A rotated key keeps its
 * role, while a recovered key has none until a remaining admin admits it again. News travels
 * between the hosts in its own time, so checks on a peer are largely retried through `eventually`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';
import { admit, Host, startWorld } from './world';

const { None, Admin, Founder } = GroupMemberRole;

test('a group outlives the keys of its members, and the founder comes back after a loss', async (t) => {
  const world = await startWorld(t);
  const env = { ...world.env, ORVEL_RECOVERY_DELAY_MS: '0' };
  const [ada, bob] = [newUser(), newUser()];
  const { userId } = ada;
  const [desk, friend] = [await Host.start(t, env, ada), await Host.start(t, env, bob)];
  await world.bindEmail(desk.identity, userId);
  await world.bindEmail(friend.identity, bob.userId);
  const groupId = await desk.call('createGroup', 'Hers');
  await admit(desk, groupId, friend, bob, Admin);
  await desk.connectTo(friend);
  const knowsAnchors = (host: Host, id: string) =>
    eventually(async () => assert.ok((await host.call('profile', id, groupId))?.anchors));
  // Both profiles must carry anchors before either host goes down, because each key is then
  // replaced while the other side is not running.
  await Promise.all([knowsAnchors(desk, bob.userId), knowsAnchors(friend, userId)]);

  const assertShares = async (from: Host, to: Host, name: string) => {
    // The roles that rest on a replaced key are judged anew a moment after the next one is believed.
    await eventually(() => from.call('saveSecret', name, 'group', groupId));
    await eventually(async () => assert.equal(await to.call('readSecret', name, groupId), name));
  };
  // Rotates one host's key with no peer listening. The session comes after the restart, and the
  // final kill leaves the other host to find out later.
  async function rotateAlone(host: Host, id: string): Promise<string> {
    await host.restart();
    await world.openSession(host.identity, id);
    const { newPublicKey } = await host.restartBy(() => host.identity.rotateKey());
    await host.program.stop('SIGKILL');
    return newPublicKey;
  }
  await Promise.all([desk, friend].map(({ program }) => program.stop('SIGKILL')));
  // Array elements are awaited in order, so Ada's host is down again before Bob's starts.
  const [adasKey, bobsKey] = [
    await rotateAlone(desk, userId),
    await rotateAlone(friend, bob.userId),
  ];
  await Promise.all([desk.restart(), friend.restart()]);
  await desk.connectTo(friend);
  for (const host of [desk, friend]) {
    await eventually(async () => {
      assert.equal(await host.call('role', groupId, userId, adasKey), Founder);
      assert.equal(await host.call('role', groupId, bob.userId, bobsKey), Admin);
      assert.equal((await host.call('profile', userId, groupId))?.publicKey, adasKey);
    });
  }
  await assertShares(friend, desk, 'after both have new keys');
  await desk.program.stop('SIGKILL');

  const fresh = await Host.start(t, env);
  await world.openSession(fresh.identity, userId);
  const { publicKey } = await fresh.identity.recoverKey({ userId });
  await fresh.connectTo(friend);
  await eventually(async () =>
    assert.equal((await friend.call('profile', userId))?.publicKey, publicKey),
  );
  assert.equal(await friend.call('role', groupId, bob.userId), Admin);
  // The recovered key inherits nothing, although Bob's admin role still stands and his host
  // already believes the key.
  assert.equal(await friend.call('role', groupId, userId, publicKey), None);

  const { secretKey } = (await fresh.call('record'))!;
  await admit(friend, groupId, fresh, { userId, keys: hydrateKeys(secretKey) }, Admin);
  await fresh.connectTo(friend);
  for (const host of [fresh, friend]) {
    await eventually(async () => {
      // She returns as Admin, the role Bob granted, and not as Founder.
      assert.equal(await host.call('role', groupId, userId, publicKey), Admin);
      assert.equal(await host.call('role', groupId, bob.userId, bobsKey), Admin);
    });
  }
  await assertShares(fresh, friend, 'from the founder');
  await assertShares(friend, fresh, 'to the founder');
});
