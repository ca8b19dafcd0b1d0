/*
 * Checks that replacing a key costs its owner no secret, role or contact, even when the change is
 * interrupted or other devices miss it. A rotation stages a key, publishes it through the service
 * or a document the user places, stores it, and then encrypts existing data anew, which later
 * starts carry on if it was cut short. Tests kill hosts between these steps or keep devices apart,
 * then bring them together and compare profiles, roles and secrets. Where the service is an
 * anchor, publishing needs an open session, and a restart ends it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { GroupMemberRole } from '../../sdk/system/levels';
import { startTestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';
import { admit, documentIn, Host, startWorld } from './world';

const { Admin, Founder, Writer } = GroupMemberRole;

test('a rotation that is killed at every step loses no secret and no role, on any device', async (t) => {
  const world = await startWorld(t);
  const [ada, bob] = [newUser(), newUser()];
  const { userId } = ada;
  // Desk and laptop start with the same user and key, so they are two devices of one account.
  const [desk, laptop, friend] = await Promise.all([
    Host.start(t, world.env, ada),
    Host.start(t, world.env, ada),
    // He uses no service, and knows of hers only from her profile.
    Host.start(t, { ...world.env, ORVEL_SERVICES_URL: '' }, bob),
  ]);
  await assert.rejects(desk.identity.rotateKey(), /Add an https anchor or a recovery email/);
  await assert.rejects(friend.identity.getRecoveryEmail(), /ORVEL_SERVICES_URL/);
  await world.bindEmail(desk.identity, userId);
  const hers = await desk.call('createGroup', 'Hers');
  const removed = await desk.call('createGroup', 'Removed');
  const his = await friend.call('createGroup', 'His');
  await admit(desk, hers, friend, bob, Writer);
  await admit(desk, removed, friend, bob, Writer);
  await admit(friend, his, desk, ada, Admin);
  await desk.call('saveSecret', 'personal', 'user');
  await desk.call('saveSecret', 'shared', 'group', hers);
  // This secret has device scope and exists only on the laptop, so nobody else could give it back
  // if the laptop's late key change lost it.
  await laptop.call('saveSecret', 'of the laptop', 'device');
  await desk.connectTo(friend);
  await laptop.connectTo(desk);

  // Passes when the host shows the given key and exactly one anchor for Ada in both groups, and
  // all three roles are unchanged. It is used before and after the rotation, so that any
  // difference is the rotation's doing.
  const assertRoles = (host: Host, publicKey: string) =>
    eventually(async () => {
      for (const groupId of [hers, his]) {
        const profile = await host.call('profile', userId, groupId);
        assert.deepEqual([profile?.publicKey, profile?.anchors?.length], [publicKey, 1]);
      }
      const roles = [
        host.call('role', hers, userId),
        host.call('role', hers, bob.userId),
        host.call('role', his, userId),
      ];
      assert.deepEqual(await Promise.all(roles), [Founder, Writer, Admin]);
    });
  for (const host of [desk, laptop, friend]) await assertRoles(host, ada.keys.publicKey);
  await laptop.identity.rotateKey({ publish: 'manual' }); // begun, and overtaken by the desk
  await laptop.program.stop('SIGKILL');
  // The group is away while the key changes. Restoring it at the end shows that Bob's role in it
  // survived a rotation it took no part in.
  await desk.call('removeGroup', removed);
  // Begins the change without publishing it. Every later attempt has to finish with this same key,
  // which is compared after the last restart.
  const { newPublicKey } = await desk.identity.rotateKey({ publish: 'manual' });

  // Only publishing needs a session, and a restart has ended it.
  for (const death of ['published', 'persisted'] as const) {
    // The first round still has to publish, so it is refused until a session is open, and dies
    // before the new key is stored. The second finds the key published, needs no session, and dies
    // right after storing it.
    await desk.restart(death);
    await desk.identity.getKeyInfo();
    assert.equal(await desk.call('rotatedAway'), null);
    if (death === 'published') {
      await assert.rejects(desk.identity.rotateKey(), /Open a session first/);
      await world.openSession(desk.identity, userId);
    } else {
      await eventually(async () => {
        const { notifications } = await desk.notifications.listNotifications({ activeOnly: true });
        assert.ok(notifications.some(({ title }) => title === 'Your key change is not finished'));
      });
    }
    desk.identity.rotateKey().catch(() => {});
    assert.equal(await desk.program.exited, 'SIGKILL');
  }
  await world.service.dispose(); // the rest needs nobody
  // These deaths need no command, since the program carries on with the unfinished change as it
  // starts. Each start picks up what the previous one left half done.
  for (const death of [
    'first secret',
    'profile',
    'first group row',
    'all but the keychain',
  ] as const) {
    await desk.launch(death);
    assert.equal(await desk.program.exited, 'SIGKILL', death);
  }
  // A new service with the old one's environment takes the place of the one disposed of above.
  await startTestService(t, world.service.environment);
  await desk.restart();
  const info = await desk.identity.getKeyInfo();
  assert.equal(info.publicKey, newPublicKey);
  assert.deepEqual(info.registry?.keys, [
    { publicKey: ada.keys.publicKey, status: 'retired' },
    { publicKey: newPublicKey, status: 'active' },
  ]);
  const record = (await desk.call('record'))!;
  // No older key is left waiting to be converted from, so the interrupted work counts as finished.
  assert.equal(record.rewrapFrom, undefined);
  // Two rotation calls died and four starts were killed, yet the profile records a single change
  // of key.
  assert.equal((await desk.call('profile', userId))?.keySuccession?.length, 1);
  await eventually(() => desk.identity.registerWithOrvelServices());
  await desk.call('restoreGroup', removed);
  assert.equal(await desk.call('role', removed, bob.userId), Writer);
  await desk.connectTo(friend);
  for (const host of [desk, friend]) await assertRoles(host, newPublicKey);

  // The laptop hears of it from the anchor alone, and takes the new key with nobody else around.
  await Promise.all([desk, friend].map(({ program }) => program.stop('SIGKILL')));
  await laptop.restart();
  await eventually(async () =>
    assert.equal((await laptop.call('rotatedAway'))?.newPublicKey, newPublicKey),
  );
  // An outdated device may not start a rotation of its own. It has to sign out and back in with
  // the current key, and the old key is refused there too.
  await assert.rejects(laptop.identity.rotateKey(), /holds an old key/);
  await laptop.restartBy(() => laptop.identity.signOut());
  const kept = { userId, secretKey: ada.keys.secretKey };
  await assert.rejects(laptop.identity.signIn(kept), /replaced by a newer one/);
  await laptop.identity.signIn({ userId, secretKey: record.secretKey });
  assert.equal(await laptop.call('rotatedAway'), null);
  assert.equal(await laptop.call('role', his, userId), Admin);
  assert.equal(await laptop.call('readSecret', 'of the laptop'), 'of the laptop');

  await Promise.all([desk.restart(), friend.restart()]);
  await laptop.connectTo(desk);
  await laptop.connectTo(friend);
  for (const host of [laptop, desk, friend]) await assertRoles(host, newPublicKey);
  for (const host of [desk, laptop]) {
    await eventually(async () =>
      assert.equal(await host.call('readSecret', 'personal'), 'personal'),
    );
    assert.equal(await host.call('readSecret', 'shared', hers), 'shared');
  }
});

test('a laptop that missed two rotations loses nothing, even when it signs out before it hears of them', async (t) => {
  const world = await startWorld(t);
  const ada = newUser();
  const { userId } = ada;
  const start = () => Host.start(t, world.env, ada);
  const [desk, laptop] = await Promise.all([start(), start()]);
  await world.bindEmail(desk.identity, userId);
  await laptop.connectTo(desk);
  await eventually(async () => assert.ok((await laptop.call('profile', userId))?.anchors));
  await desk.program.stop('SIGKILL');
  // Saved under the original key, which will be two generations old when the laptop signs in
  // again.
  await laptop.call('saveSecret', 'made offline', 'user');
  await laptop.backUp();
  await desk.restart();
  // Each round needs its own session, because the restart that completes a rotation ends the one
  // before.
  for (const _ of ['first', 'second']) {
    await world.openSession(desk.identity, userId);
    await desk.restartBy(() => desk.identity.rotateKey());
  }

  await laptop.restart();
  // The laptop signs out without having been told of either rotation, so it has had no chance to
  // prepare its data for a new key.
  await laptop.restartBy(() => laptop.identity.signOut());
  const { secretKey } = (await desk.call('record'))!;
  await laptop.identity.signIn({ userId, secretKey });
  assert.deepEqual(await laptop.call('notices'), []);
  await laptop.connectTo(desk);
  for (const host of [laptop, desk]) {
    await eventually(async () =>
      assert.equal(await host.call('readSecret', 'made offline'), 'made offline'),
    );
  }

  // Its keychain gets the earlier keys too, for a backup from before.
  const { publicKey } = hydrateKeys(secretKey);
  // The entry is filed under the newest public key and leads back to the key before it. The backup
  // is put back only once it exists.
  await eventually(async () => assert.ok(await laptop.call('hasKeyBefore', publicKey)));
  // With the desk gone, the restored files can be opened only by means of what the laptop itself
  // still has.
  await desk.program.stop('SIGKILL');
  await laptop.putBackupBack();
  assert.equal((await laptop.call('profile', userId))?.keySuccession?.length, 2);
  assert.equal(await laptop.call('readSecret', 'made offline'), 'made offline');
});

test('an account that has only its kept key and mailbox left can replace that key', async (t) => {
  const world = await startWorld(t);
  const ada = newUser();
  const lost = await Host.start(t, world.env, ada);
  await world.bindEmail(lost.identity, ada.userId);
  await lost.program.stop('SIGKILL');

  const host = await Host.start(t, world.env, ada);
  await assert.rejects(host.identity.rotateKey(), /Add an https anchor or a recovery email/);
  // This new host has no anchor on record, hence the refusal above. The session opened through the
  // mailbox is enough to make the rotation possible.
  await world.openSession(host.identity, ada.userId);
  const { committed } = await host.restartBy(() => host.identity.rotateKey());
  assert.equal(committed, true);
});

test('with an https anchor, nothing changes until the user has placed each document', async (t) => {
  const world = await startWorld(t);
  const { site, service } = world;
  const ada = newUser();
  const host = await Host.start(t, world.env, ada);
  const onRecord = async () => (await host.identity.getKeyInfo()).anchors?.onRecord;
  await host.call('saveSecret', 'personal', 'user');
  const inTheClear = { type: 'https', url: 'http://127.0.0.1/' } as const;
  await assert.rejects(host.identity.setAnchors({ anchors: [inTheClear] }), /must use https/);

  const mistyped = { ...site.anchor, url: `${site.anchor.url}x` };
  await assert.rejects(host.identity.setAnchors({ anchors: [mistyped] }), /Place this document/);
  await world.setAnchors(host.identity, [site.anchor]);
  site.place(undefined); // a last anchor that is gone can be taken back
  assert.deepEqual(await host.identity.setAnchors({ anchors: [] }), { anchors: [] });
  await world.setAnchors(host.identity, [site.anchor]);
  site.place(await world.bindEmail(host.identity, ada.userId).catch(documentIn));
  assert.deepEqual(await onRecord(), [site.anchor, { type: 'orvel-services', url: service.url }]);
  // The placed document still names both anchors, so dropping the service also waits for a new
  // document.
  await assert.rejects(host.identity.setAnchors({ anchors: [site.anchor] }), /Place this document/);

  // Dies just after the new key is staged, before the call could return a document. Asking again
  // after the restart must still produce one.
  await host.restart('staged');
  host.identity.rotateKey().catch(() => {});
  assert.equal(await host.program.exited, 'SIGKILL');
  await host.restart();
  await world.openSession(host.identity, ada.userId);
  const { committed, manualDocument, newPublicKey } = await host.identity.rotateKey();
  assert.equal(committed, false);
  const confirm = () => host.identity.rotateKey({ confirm: true, reason: 'compromised' });
  await assert.rejects(confirm(), /not listed yet at https:/);
  // The right key with a different `issuedAt` is not accepted: the placed entry has to agree with
  // the one that was handed out.
  site.place({ ...manualDocument, keys: [{ publicKey: newPublicKey, issuedAt: 'today' }] });
  await assert.rejects(confirm(), /not listed yet at https:/);
  const before = await host.identity.getKeyInfo();
  // Two failed confirmations have left the old key active and published nothing to the registry.
  assert.deepEqual(before.registry?.keys, [{ publicKey: ada.keys.publicKey, status: 'active' }]);

  site.place(manualDocument);
  // The count of 1 is the secret `personal`, the only one saved in this test.
  const result = await host.restartBy(confirm);
  assert.deepEqual(
    [result.committed, result.newPublicKey, result.rewrappedSecrets],
    [true, newPublicKey, 1],
  );
  assert.match(result.warnings.join(' '), /^Every other device .* out of date/);
  const after = await host.identity.getKeyInfo();
  assert.equal(after.publicKey, newPublicKey);
  assert.equal(after.previousPublicKeys[0]?.reason, 'compromised');
  // The reason given decides the status: `compromised` makes the old key revoked, while the
  // rotation without a reason in the first test left it retired.
  assert.equal(after.registry?.keys?.[0]?.status, 'revoked');
  assert.equal(await host.call('readSecret', 'personal'), 'personal');
});

test('whoever rotates with a site of their own alone keeps their mailbox, and can then bind an email', async (t) => {
  const world = await startWorld(t);
  const { site, service } = world;
  const ada = newUser();
  const { userId } = ada;
  const host = await Host.start(t, world.env, ada);
  // Registered with the service, but not using it as an anchor: the document placed next names the
  // site alone.
  await host.identity.registerWithOrvelServices();
  site.place({ version: 1, userId, keys: [], anchors: [site.anchor], updatedAt: 'today' });
  await host.identity.setAnchors({ anchors: [site.anchor] });
  const { manualDocument, newPublicKey } = await host.identity.rotateKey();
  site.place(manualDocument);
  await host.restartBy(() => host.identity.rotateKey({ confirm: true }));
  // The service follows the rotation although it is no anchor, and does so after the confirmation
  // has returned, hence the retry.
  await eventually(() => assert.equal(service.registry.keyOf(userId), newPublicKey));
  const binding = world.bindEmail(host.identity, userId);
  // Passing both handlers to one `then` matters: `documentIn` receives only a refusal of the
  // binding, so the failure raised by the first handler is not swallowed by it.
  const document = await binding.then(() => assert.fail('Nothing had to be placed'), documentIn);
  assert.deepEqual(await host.identity.getRecoveryEmail(), {}); // it could recover nothing yet
  site.place(document);
  await host.identity.getKeyInfo(); // takes the service in, now that the document names it
  assert.deepEqual(await host.identity.getRecoveryEmail(), { email: world.emailOf(userId) });
});

test('a name that is typed on a device that is apart undoes no rotation, and an old key that comes back is noticed', async (t) => {
  const world = await startWorld(t);
  const { env, site } = world;
  const ada = newUser();
  const { userId } = ada;
  const apart = { ...env, ORVEL_SERVICES_URL: '' };
  const [desk, laptop] = await Promise.all([Host.start(t, apart, ada), Host.start(t, apart)]);
  await desk.call('introduce', 'Ada');
  await world.setAnchors(desk.identity, [site.anchor]);
  const groupId = await desk.call('createGroup', 'Hers');
  const { manualDocument, newPublicKey } = await desk.identity.rotateKey();
  site.place(manualDocument);
  await desk.restartBy(() => desk.identity.rotateKey({ confirm: true }));

  await laptop.identity.signIn({ userId, secretKey: (await desk.call('record'))!.secretKey });
  // These names are typed while the laptop has not yet met the desk, so its copy of the profile
  // lacks the anchors and the key succession.
  for (const name of ['Ada L', 'Ada Lovelace']) await laptop.call('introduce', name);
  await laptop.connectTo(desk);
  async function untilBothHold(name: string): Promise<void> {
    for (const host of [laptop, desk]) {
      await eventually(async () => {
        for (const storeId of [undefined, groupId]) {
          const row = await host.call('profile', userId, storeId);
          const held = [row?.name, row?.anchors, row?.keySuccession?.length];
          assert.deepEqual(held, [name, [site.anchor], 1]);
        }
        assert.equal(await host.call('role', groupId, userId, newPublicKey), Founder);
      });
    }
  }
  // The later name loses here, because keeping it would have meant taking a profile that knows
  // nothing of the rotation. Once the laptop has caught up, the same name typed again is accepted
  // by both.
  await untilBothHold('Ada');
  await laptop.call('introduce', 'Ada Lovelace');
  await untilBothHold('Ada Lovelace');

  const second = await desk.identity.rotateKey();
  site.place(second.manualDocument);
  // The desk has not confirmed yet, but the placed document already lists a key the laptop does
  // not hold, and that is enough to refuse.
  await assert.rejects(laptop.identity.rotateKey(), /holds an old key/);
  await desk.restartBy(() => desk.identity.rotateKey({ confirm: true }));

  // The site now shows the very first key again. It was replaced long ago, so it is reported as a
  // pending key and not taken back.
  site.place({ ...manualDocument, keys: [{ publicKey: ada.keys.publicKey, issuedAt: 'today' }] });
  await desk.identity.getKeyInfo();
  assert.equal((await desk.call('notices'))[0]?.pendingPublicKey, ada.keys.publicKey);
});

test('contacts follow a user whose only anchor is gone to the next one, and through the rotation after that', async (t) => {
  const world = await startWorld(t);
  const { site, env } = world;
  const [ada, bob] = [newUser(), newUser()];
  const { userId } = ada;
  // The friend waits three seconds before a recovery counts for him, so the change of anchor has
  // to work with a short delay in place.
  const [owner, friend] = await Promise.all([
    Host.start(t, env, ada),
    Host.start(t, { ...env, ORVEL_RECOVERY_DELAY_MS: '3000' }, bob),
  ]);
  await world.setAnchors(owner.identity, [site.anchor]);
  const groupId = await friend.call('createGroup', 'His');
  await admit(friend, groupId, owner, ada, Writer);
  await owner.connectTo(friend);
  const untilAnchorIs = (type: string) =>
    eventually(async () =>
      assert.equal((await friend.call('profile', userId))?.anchors?.[0]?.type, type),
    );
  await untilAnchorIs('https');

  // The site stops answering before the service is bound, so for a while the friend knows only an
  // anchor that shows nothing.
  site.place(undefined);
  await owner.identity.setAnchors({ anchors: [] });
  await world.bindEmail(owner.identity, userId);
  await untilAnchorIs('orvel-services');
  await world.openSession(owner.identity, userId);
  const { newPublicKey } = await owner.restartBy(() => owner.identity.rotateKey());
  await owner.connectTo(friend);
  await eventually(async () =>
    assert.equal((await friend.call('profile', userId, groupId))?.publicKey, newPublicKey),
  );
});

test('a device left behind by a rotation is told to be paired again, and of no thief', async (t) => {
  const world = await startWorld(t);
  const [ada, bob] = [newUser(), newUser()];
  const { userId } = ada;
  const [desk, laptop, friend] = await Promise.all([
    Host.start(t, world.env, ada),
    Host.start(t, world.env, ada),
    Host.start(t, world.env, bob),
  ]);
  const groupId = await desk.call('createGroup', 'Hers');
  await admit(desk, groupId, friend, bob, Admin);
  await desk.connectTo(friend);
  await laptop.connectTo(desk);
  // The laptop has to know Bob as a member of the group before it connects to him.
  await eventually(async () => assert.ok(await laptop.call('profile', bob.userId, groupId)));
  await laptop.connectTo(friend);
  await world.bindEmail(desk.identity, userId);
  await world.openSession(desk.identity, userId);
  const { newPublicKey } = await desk.restartBy(() => desk.identity.rotateKey());
  await desk.connectTo(friend);

  // The friend passes her profile on, so that the laptop has the new key on record before it asks.
  await eventually(async () =>
    assert.equal((await laptop.call('profile', userId))?.publicKey, newPublicKey),
  );
  await laptop.identity.getKeyInfo();
  // Falling behind her own rotation must not look like a takeover: the list of notices stays
  // empty, and the new key shows up under `rotatedAway` instead.
  assert.deepEqual(await laptop.call('notices'), []);
  assert.equal((await laptop.call('rotatedAway'))?.newPublicKey, newPublicKey);
});
