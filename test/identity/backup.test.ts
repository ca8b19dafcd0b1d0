/*
 * Restores a backup made before two key rotations and checks that the device still has its group,
 * its app and its secrets, and that a fellow member follows it to the newest key. It runs once
 * with the keychain left as it is and once with the keychain also set back, where the device must
 * first notice that its key was rotated away and sign in again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';
import { admit, Host, startWorld } from './world';

for (const isKeychainOld of [false, true]) {
  const keychain = isKeychainOld ? 'the keychain of that time' : 'the present keychain';
  test(`a backup from before two rotations has its groups, apps and secrets, with ${keychain}`, async (t) => {
    const world = await startWorld(t);
    const [ada, bob] = [newUser(), newUser()];
    const { userId } = ada;
    const [desk, friend] = await Promise.all([
      Host.start(t, world.env, ada),
      Host.start(t, world.env, bob),
    ]);
    await world.bindEmail(desk.identity, userId);
    const [shared, own] = [
      await desk.call('createGroup', 'Shared'),
      await desk.call('createGroup', 'Own'),
    ];
    await admit(desk, shared, friend, bob, GroupMemberRole.Writer);
    await desk.call('saveSecret', 'personal', 'user');
    await desk.call('saveSecret', 'of the group', 'group', shared);
    const { packageId } = await desk.call('storePackage', {}, {}, own);
    await desk.connectTo(friend);
    await eventually(async () =>
      assert.ok((await friend.call('profile', userId, shared))?.anchors),
    );

    // This record, with the first key, is what the old keychain is later rebuilt from.
    const earlier = (await desk.call('record'))!;
    await desk.backUp();
    await desk.restart();
    const newKeys: string[] = [];
    // Each rotation needs a session of its own and restarts the host; the new public keys are
    // collected in order.
    for (const _ of ['first', 'second']) {
      await world.openSession(desk.identity, userId);
      newKeys.push((await desk.restartBy(() => desk.identity.rotateKey())).newPublicKey);
    }
    // Read after both rotations, so this is the newest secret key, the one needed to sign in
    // again.
    const { secretKey } = (await desk.call('record'))!;
    if (isKeychainOld) await desk.call('putKeychainBack', earlier, newKeys);
    await desk.putBackupBack();
    if (isKeychainOld) {
      // The restored device finds out by itself that its key is outdated, and signing out has to
      // wait for that.
      await eventually(async () => assert.ok(await desk.call('rotatedAway')));
      await desk.restartBy(() => desk.identity.signOut());
      await desk.identity.signIn({ userId, secretKey });
    }

    // One entry for each of the two rotations, although the backup predates both.
    assert.equal((await desk.call('profile', userId))?.keySuccession?.length, 2);
    assert.equal(await desk.call('readSecret', 'personal'), 'personal');
    assert.equal(await desk.call('readSecret', 'of the group', shared), 'of the group');
    assert.equal(await desk.call('mayAppRun', packageId, own), true);
    // He hears of the new key only now, and must not lose the role that the first one gave him.
    await desk.connectTo(friend);
    await eventually(async () =>
      assert.equal((await friend.call('profile', userId, shared))?.publicKey, newKeys[1]),
    );
    // Saving succeeds only once the friend's device can write to the group again, so it is
    // retried; the secret then has to reach the restored device.
    await eventually(() => friend.call('saveSecret', 'written since', 'group', shared));
    await eventually(async () =>
      assert.equal(await desk.call('readSecret', 'written since', shared), 'written since'),
    );
  });
}
