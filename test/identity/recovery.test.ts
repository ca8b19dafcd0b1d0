/*
 * Plays out how an account is lost, attacked and regained, using separate host processes against a
 * test service, mailbox and https site. An anchor has to be bound before the loss, and a session
 * opened with an emailed code has to come before `recoverKey`. Other hosts learn of a pending key
 * or a contest by themselves, so their view is polled with `eventually`. Further tests sign in
 * with wrong keys over existing data, and run the commands of the recovery guide as they are
 * written.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { callRegistry } from '../../orvel-device/identity/service-anchor';
import { newKeys } from '../../sdk/crypto/keys';
import { signKeyClaim } from '../../sdk/identity/account-statements';
import {
  EMAIL_SESSION_FINISH_CALL,
  EMAIL_SESSION_START_CALL,
  PUBLISH_KEY_CALL,
} from '../../sdk/services/registry';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { cliEnvironment, OrvelCli } from '../support/orvel-cli';
import { newUser } from '../support/peers';
import { homeEnvironment } from '../support/scratch';
import { admit, documentIn, Host, startWorld } from './world';

test("a thief's recovery is contested and never adopted; a lost key is recovered by email", async (t) => {
  const world = await startWorld(t);
  const [ada, bob] = [newUser(), newUser()];
  const { userId } = ada;
  const [owner, thief, friend] = await Promise.all([
    Host.start(t, world.env, ada),
    Host.start(t, world.env),
    // He waits no time, and uses no service: her contest must reach him through her anchor.
    Host.start(t, { ...world.env, ORVEL_SERVICES_URL: '', ORVEL_RECOVERY_DELAY_MS: '0' }, bob),
  ]);
  const keyAtFriend = async () => (await friend.call('profile', userId))?.publicKey;
  // With no email bound there is nobody to send a code to, so even starting a session is refused.
  // The same call path works for the thief once she has bound one.
  await assert.rejects(thief.identity.startAnchorSession({ userId }), /No recovery email/);
  await world.bindEmail(owner.identity, userId);
  const groupId = await friend.call('createGroup', 'His');
  await admit(friend, groupId, owner, ada, GroupMemberRole.Admin);
  await owner.connectTo(friend);
  await eventually(async () => assert.ok((await friend.call('profile', userId))?.anchors));
  // The friend is down during the whole dispute, so on his return he finds the recovery and the
  // contest together.
  await friend.program.stop('SIGKILL');

  // A host that is signed in refuses to recover its own account and equally to open a session for
  // someone else's.
  await assert.rejects(owner.identity.recoverKey({ userId }), /Sign out before/);
  await assert.rejects(
    owner.identity.startAnchorSession({ userId: bob.userId }),
    /Sign out before/,
  );
  await assert.rejects(thief.identity.recoverKey({ userId }), /Open a session first/);
  await world.openSession(thief.identity, userId);
  const { publicKey: pendingKey, ...recovery } = await thief.identity.recoverKey({ userId });
  assert.equal(recovery.committed, true);
  assert.match(recovery.warnings.join(' '), /stay unreadable.*new invite/);
  assert.deepEqual(await thief.identity.getRecoveryEmail(), { email: world.emailOf(userId) });
  // Until the waiting time is over, the pending key can see the recovery email but not remove it.
  await assert.rejects(thief.identity.unbindEmail(), /only after the waiting time/);

  await owner.restart(); // nobody presents the key to her
  await eventually(async () => {
    const [notice] = await owner.call('notices');
    assert.deepEqual(
      [notice?.pendingPublicKey, notice?.own, notice?.contested],
      [pendingKey, true, false],
    );
  });
  // Three ways to name the wrong key: text that is no key at all, a valid key that nobody has
  // announced, and the key she is using. Each is refused for its own reason, and the real contest
  // below still goes through.
  for (const [mistaken, refusal] of [
    [`${pendingKey}x`, /no public key/],
    [newUser().keys.publicKey, /neither a notice nor an anchor/],
    [ada.keys.publicKey, /own key/],
  ] as const) {
    await assert.rejects(owner.identity.contestRecovery({ pendingKey: mistaken }), refusal);
  }
  await owner.identity.contestRecovery({ pendingKey });
  // Her host is gone before his starts, so he cannot hear of the contest from her directly.
  await owner.program.stop('SIGKILL');
  await friend.restart();
  await eventually(() => assert.rejects(thief.call('connect', friend.address), /Untrusted/));
  assert.equal((await friend.call('notices'))[0]?.contested, true);
  // His waiting time is zero, so without the contest nothing would have held the thief's key back.
  assert.equal(await keyAtFriend(), ada.keys.publicKey);

  // She takes the account back, and then loses that key with her device.
  await owner.restart();
  await world.openSession(owner.identity, userId);
  const { newPublicKey } = await owner.restartBy(() => owner.identity.rotateKey());
  await owner.connectTo(friend);
  await eventually(async () => assert.equal(await keyAtFriend(), newPublicKey));
  await eventually(async () =>
    assert.equal(await friend.call('role', groupId, userId, newPublicKey), GroupMemberRole.Admin),
  );
  await Promise.all([owner, thief].map(({ program }) => program.stop('SIGKILL')));

  const fresh = await Host.start(t, world.env);
  await fresh.restart('sign-in');
  await world.openSession(fresh.identity, userId);
  // The trap is always armed one restart ahead. The first recovery dies at `sign-in`, before the
  // new key is stored; the host then starts with `first start`, so the second recovery dies just
  // after storing it; the last restart has no trap. No new session is opened for the second
  // attempt.
  for (const nextDeath of ['first start', undefined] as const) {
    // The process dies during the call, so the promise can reject. Unhandled, that rejection would
    // fail the test.
    fresh.identity.recoverKey({ userId }).catch(() => {});
    assert.equal(await fresh.program.exited, 'SIGKILL');
    await fresh.restart(nextDeath);
  }
  const { anchors, publicKey, registry } = await fresh.identity.getKeyInfo();
  assert.deepEqual(anchors?.onRecord, [{ type: 'orvel-services', url: world.service.url }]);
  // Skipping the two oldest entries leaves exactly two: the key she rotated to, now revoked, and
  // the recovered one. Two interrupted attempts have therefore put only one new key on record.
  assert.deepEqual(registry?.keys?.slice(2), [
    { publicKey: newPublicKey, status: 'revoked' },
    { publicKey, status: 'active' },
  ]);
  await fresh.connectTo(friend);
  assert.equal(await keyAtFriend(), publicKey);
  // Recovery restores the account but not its place in the group, unlike the rotation above, which
  // kept the Admin role.
  assert.equal(await friend.call('role', groupId, userId, publicKey), GroupMemberRole.None);
});

test('an account that came back by its kept key alone hears of a takeover, and contests it', async (t) => {
  const world = await startWorld(t);
  const ada = newUser();
  const [lost, thief] = await Promise.all([
    Host.start(t, world.env, ada),
    Host.start(t, world.env),
  ]);
  await world.bindEmail(lost.identity, ada.userId);
  const mistyped = { ...world.site.anchor, url: `${world.site.anchor.url}x` };
  const { onRecord = [] } = (await lost.identity.getKeyInfo()).anchors ?? {};
  await lost.identity.setAnchors({ anchors: [...onRecord, mistyped] });
  await lost.program.stop('SIGKILL');
  await world.openSession(thief.identity, ada.userId);
  const { publicKey: pendingKey } = await thief.identity.recoverKey({ userId: ada.userId });

  // The same user and key in a new home, with none of the anchors that the lost host had on
  // record.
  const owner = await Host.start(t, world.env, ada);
  const isContested = (expected: boolean) =>
    eventually(async () => {
      const [notice] = await owner.call('notices');
      assert.deepEqual([notice?.pendingPublicKey, notice?.contested], [pendingKey, expected]);
    });
  await isContested(false);
  await owner.identity.contestRecovery({ pendingKey });
  await isContested(true);
  // Hearing of the takeover and contesting it did not depend on stored anchors, and has not added
  // any either.
  assert.deepEqual((await owner.identity.getKeyInfo()).anchors, { onRecord: [], views: [] });
});

test('a wrong key that has opened an empty account does not keep out the right one, nor sets anything aside', async (t) => {
  const { env } = await startWorld(t);
  const [ada, bob] = [newUser(), newUser()];
  // Pairs Ada's id with Bob's key. Nothing has been saved yet, so the mismatch goes unnoticed and
  // the account opens.
  const host = await Host.start(t, env, { userId: ada.userId, keys: bob.keys });
  await host.restartBy(() => host.identity.signOut());
  await host.identity.signIn({ userId: ada.userId, secretKey: ada.keys.secretKey });
  assert.equal((await host.identity.getKeyInfo()).publicKey, ada.keys.publicKey);

  await host.call('saveSecret', 'hers', 'user');
  assert.deepEqual((await host.notifications.listNotifications()).notifications, []);
  await host.restartBy(() => host.identity.signOut());
  // The same wrong key that worked on the empty account is now refused, because a secret has since
  // been saved under the right one.
  const signIn = host.identity.signIn({ userId: ada.userId, secretKey: bob.keys.secretKey });
  await assert.rejects(signIn, /does not belong/);
});

test("a made-up key opens nothing that a sign-out has left, however its files are moved, nor keeps out their owner's", async (t) => {
  const [ada, eve] = [newUser(), newUser()];
  const host = await Host.start(t, {}, ada);
  const signIn = ({ keys: { secretKey } }: typeof ada) =>
    host.identity.signIn({ userId: ada.userId, secretKey });
  const groupId = await host.call('createGroup', 'Hers');
  await host.restartBy(() => host.identity.signOut());
  await host.backUp();
  const folder = join(host.program.home, 'orvel', 'data', 'dbs');
  // With the databases gone, Eve's key can open an empty account under Ada's id. Putting the
  // backup back then places Ada's files beneath a session that holds Eve's key.
  rmSync(folder, { recursive: true });
  await host.restart();
  await signIn(eve);
  await host.putBackupBack();
  await assert.rejects(host.identity.getSession(), /does not open/);
  await host.restartBy(() => host.identity.signOut());
  await signIn(ada);
  await host.restartBy(() => host.identity.signOut());

  await host.program.stop();
  // The second attempt removes only the personal store. The group's files remain, and they are
  // enough to tell that Eve's key is the wrong one.
  const names = readdirSync(folder).filter((name) => name.includes('_personal.sqlite'));
  for (const name of names) rmSync(join(folder, name));
  await host.restart();
  await assert.rejects(signIn(eve), /does not belong/);
  await signIn(ada);
  await eventually(() => host.call('restoreGroup', groupId));
});

test('whoever has lost every device gets the account back as docs/recovery.md says', async (t) => {
  const world = await startWorld(t);
  const ada = newUser();
  const lost = await Host.start(t, world.env, ada);
  await world.bindEmail(lost.identity, ada.userId);
  const mistyped = { ...world.site.anchor, url: `${world.site.anchor.url}x` };
  const { onRecord = [] } = (await lost.identity.getKeyInfo()).anchors ?? {};
  await lost.identity.setAnchors({ anchors: [...onRecord, mistyped] });
  await lost.program.stop('SIGKILL');

  const host = await Host.start(t, { ...world.env, ...(await cliEnvironment()) });
  const orvel = new OrvelCli(host.program.home);
  for (const [args, refusal] of [
    [['getKeyInfo'], /^error: Nobody is signed in$/m],
    [['create-group', '{"name":"A"}'], /Sign in to Orvel/],
    [['getSession', '--device', ada.userId], /Sign in to Orvel/],
  ] as const) {
    assert.match(await orvel.error('tools', 'run', ...args), refusal);
  }

  const env = { PATH: process.env.PATH, ...homeEnvironment(host.program.home) };
  const paste = (text: string) => promisify(execFile)('sh', ['-ec', text], { env });
  // The heading is matched literally, so renaming it in the guide leaves this test with empty
  // scripts.
  const advice =
    readFileSync('docs/recovery.md', 'utf8').split('\n## Get your account back\n')[1] ?? '';
  // Splitting at the fences puts the contents of code blocks at the odd positions. Text, A, text,
  // B, text, C becomes A, B, C after the filter; the first is skipped, B asks for the code and C
  // recovers.
  const [, ask = '', recover = ''] = advice.split(/```(?:sh)?\n/).filter((_, index) => index % 2);
  const askForCode = ask.replace(/(?<=^id=).*/m, ada.userId);
  await paste(askForCode);
  const code = world.mail.codeFor(world.emailOf(ada.userId));
  // Each paste runs in a new shell, so variables set by the first script are gone. Its lines are
  // repeated in front of the second, without the `orvel` command that would ask for another code.
  const terminal = askForCode.replace(/^orvel .*/m, '');
  const { stdout } = await paste(terminal + recover.replace('1234 5678 1234 5678', code));
  assert.match(stdout, /"committed": true/);
  const { userId, publicKey } = await host.identity.getKeyInfo();
  assert.deepEqual([userId, publicKey === ada.keys.publicKey], [ada.userId, false]);
});

for (const isInTime of [true, false]) {
  test(`an owner with an https anchor hears of a taken mailbox, and ${isInTime ? 'takes it back' : 'after three days leaves the service'}`, async (t) => {
    const world = await startWorld(t);
    const { site, service, mail } = world;
    const [ada, bob] = [newUser(), newUser()];
    const { userId } = ada;
    const [owner, friend] = await Promise.all([
      Host.start(t, world.env, ada),
      Host.start(t, world.env, bob),
    ]);
    await world.setAnchors(owner.identity, [site.anchor]);
    // With an https anchor in force, binding is refused with an error that carries the document to
    // place. `documentIn` takes it out, and placing it lets the binding count.
    site.place(await world.bindEmail(owner.identity, userId).catch(documentIn));
    await owner.identity.getKeyInfo(); // takes the service in, now that the document names it
    const groupId = await friend.call('createGroup', 'His');
    await admit(friend, groupId, owner, ada, GroupMemberRole.Admin);
    await owner.connectTo(friend);
    const atFriend = () => friend.call('profile', userId);
    await eventually(async () => assert.equal((await atFriend())?.anchors?.length, 2));

    // No program of ours would publish a key that the https anchor does not show.
    const email = world.emailOf(userId);
    await callRegistry(EMAIL_SESSION_START_CALL, { userId }, service.url);
    const code = mail.codeFor(email);
    const { token } = await callRegistry(EMAIL_SESSION_FINISH_CALL, { userId, code }, service.url);
    const { secretKey, publicKey: pendingKey } = newKeys();
    // One timestamp serves both the signed claim and the entry, so that the signature speaks for
    // the very entry that is published.
    const issuedAt = new Date().toISOString();
    const signed = signKeyClaim({ userId, issuedAt }, secretKey);
    const entry = { publicKey: pendingKey, issuedAt };
    await callRegistry(PUBLISH_KEY_CALL, { userId, token, entry, signed }, service.url);

    await owner.restart();
    const ownNotices = async () =>
      (await owner.call('notices')).map((notice) => [notice.pendingPublicKey, notice.contested]);
    await eventually(async () => assert.deepEqual(await ownNotices(), [[pendingKey, false]]));
    // Looking up the key info again must neither adopt the pending key nor drop the notice.
    await owner.identity.getKeyInfo();
    assert.deepEqual(await ownNotices(), [[pendingKey, false]]);

    if (isInTime) {
      await owner.identity.contestRecovery({ pendingKey });
      // Contesting alone would leave the account tied to the taken mailbox, so she also moves it
      // to another address, proved by a code sent there.
      const safe = `safe-${email}`;
      await owner.identity.bindEmailStart({ email: safe });
      await owner.identity.bindEmailVerify({ email: safe, code: mail.codeFor(safe) });
      return;
    }
    // A wait of zero makes the service treat the pending key as due, which stands in for the three
    // days.
    process.env.ORVEL_RECOVERY_DELAY_MS = '0'; // the service runs in this process
    // The variable belongs to the whole test process and would otherwise change the tests that
    // follow.
    t.after(() => delete process.env.ORVEL_RECOVERY_DELAY_MS);
    await assert.rejects(owner.identity.getRecoveryEmail(), /under another key/);
    // Setting the site as the only anchor is how she leaves the service. The friend's count then
    // falls from two to one.
    await world.setAnchors(owner.identity, [site.anchor]);
    await owner.connectTo(friend);
    await eventually(async () => assert.equal((await atFriend())?.anchors?.length, 1));
    // With only the https anchor left, a rotation takes two calls: the first returns a document to
    // place, the second confirms it and switches keys.
    const { manualDocument, newPublicKey } = await owner.identity.rotateKey();
    site.place(manualDocument);
    await owner.restartBy(() => owner.identity.rotateKey({ confirm: true }));
    await owner.connectTo(friend);
    await eventually(async () => assert.equal((await atFriend())?.publicKey, newPublicKey));
  });
}
