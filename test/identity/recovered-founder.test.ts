/*
 * Follows a founder who recovers her account on a new host, is admitted again by the remaining
 * admin, and then loses her personal store as well. Restoring the group from what is left on disk
 * must bring back both members' roles.
 */
import assert from 'node:assert/strict';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';
import { admit, Host, startWorld } from './world';

const { Admin } = GroupMemberRole;

test('a founder who has recovered can restore the group after the loss of the personal store too', async (t) => {
  const world = await startWorld(t);
  const env = { ...world.env, ORVEL_RECOVERY_DELAY_MS: '0' };
  const [ada, bob] = [newUser(), newUser()];
  const [lost, friend] = await Promise.all([Host.start(t, env, ada), Host.start(t, env, bob)]);
  await world.bindEmail(lost.identity, ada.userId);
  const groupId = await lost.call('createGroup', 'Hers');
  await admit(lost, groupId, friend, bob, Admin);
  await friend.connectTo(lost);
  await eventually(async () => assert.ok((await friend.call('profile', ada.userId))?.anchors));
  await lost.program.stop('SIGKILL');

  const host = await Host.start(t, env);
  await world.openSession(host.identity, ada.userId);
  const { publicKey } = await host.identity.recoverKey({ userId: ada.userId });
  const { publicBoxKey } = (await host.call('profile', ada.userId))!;
  await host.connectTo(friend);
  // Only the two public keys are replaced. The other parts of `ada.keys` still belong to the lost
  // key, so this object is fit for admitting her but not for signing as her.
  const recovered = { userId: ada.userId, keys: { ...ada.keys, publicKey, publicBoxKey } };
  await eventually(() => admit(friend, groupId, host, recovered, Admin));
  const hasRoles = async () => {
    assert.equal(await host.call('role', groupId, ada.userId, publicKey), Admin);
    assert.equal(await host.call('role', groupId, bob.userId, bob.keys.publicKey), Admin);
  };
  await eventually(hasRoles);

  await host.program.stop();
  const folder = join(host.program.home, 'orvel', 'data', 'dbs');
  // `includes` also catches names that go on after `.sqlite`, such as SQLite's `-wal` and `-shm`
  // files. The program has to be stopped first, or it would still hold them open.
  const names = readdirSync(folder).filter((name) => name.includes('_personal.sqlite'));
  for (const name of names) rmSync(join(folder, name));
  await host.restart();
  await eventually(() => host.call('restoreGroup', groupId));
  await eventually(hasRoles);
});
