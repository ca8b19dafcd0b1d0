/*
 * Runs the account registry through its service calls and, in the last few tests, through the
 * record functions alone. The helpers at the top build signed requests for one shared user id, and
 * most tests start their own service with an email already bound, then play the owner, a thief or
 * a stranger against it. A key reaches the record by a hand-over that the previous key signed, or
 * by a recovery through the mailbox, which has to wait and can be contested. Statements take their
 * dates from one shared counter, so a new request needs a new call of the helper that signs it.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { registerOrAuthenticate } from '../../orvel-device/cloud-client/registration';
import { readRegistry } from '../../orvel-device/identity/anchor-fetcher';
import { callRegistry } from '../../orvel-device/identity/service-anchor';
import { type KeySet, newKeys } from '../../sdk/crypto/keys';
import { Device } from '../../sdk/device-links/device';
import {
  signAnchorChange,
  signEmailBind,
  signEmailStatus,
  signEmailUnbind,
  signKeyClaim,
  signSessionRequest,
} from '../../sdk/identity/account-statements';
import type { AnchorKeyEntry } from '../../sdk/identity/anchor-document';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { KEY_CONTEST_PURPOSE, signKeyContest } from '../../sdk/identity/key-contest';
import { handOverEntry } from '../../sdk/identity/key-succession';
import { DEFAULT_RECOVERY_DELAY_MS } from '../../sdk/key-resolution/recovery-wait';
import * as calls from '../../sdk/services/registry';
import { newid } from '../../sdk/util/ids';
import {
  keepToService,
  startTestService,
  type TestService,
} from '../../test/support/cloud-service';
import { captureConsole } from '../../test/support/console';
import { startMailServer } from '../../test/support/mail-server';
import { keyOnRecord, newRecord, recordToView, withContest, withKey } from './record';

const userId = newid();
const email = 'ada@mail.example';
const owner = newKeys();
let lastIssuedAt = 0;

/** Never twice the same, or the service would take it for a replay. */
function dated(offsetMs = 0) {
  // Two calls within one millisecond still differ: if both see 1000, they give 1000 and 1001. The
  // offset goes only into the text and not into the counter. Calling this while a test has moved
  // the clock ahead would leave the counter ahead too, and later statements could fall outside the
  // five minutes that the service allows.
  lastIssuedAt = Math.max(lastIssuedAt + 1, Date.now());
  return { userId, issuedAt: new Date(lastIssuedAt + offsetMs).toISOString() };
}
/**
 * The address stands both beside the statement and inside it, and the service compares the two.
 * Each call signs anew.
 */
const bindRequest = (keys = owner) => ({
  userId,
  email,
  signed: signEmailBind({ ...dated(), email }, keys.secretKey),
});
/**
 * An entry with no signature of an earlier key, which the registry treats as a recovery. The date
 * is a fixed word, so an entry built again later compares equal to the stored one.
 */
const recovered = ({ publicKey }: KeySet) => ({ publicKey, issuedAt: 'today' });
/**
 * The same entry, signed by the key that gives way. Everything that distinguishes a rotation from
 * a recovery lies in this signature.
 */
const handedOver = (from: KeySet, to: KeySet) =>
  handOverEntry({ userId, ...recovered(to) }, from.secretKey);
/**
 * The new key signs a claim of its own in both cases; only the entry depends on whether an earlier
 * key is given.
 */
const newKey = (keys: KeySet, from?: KeySet) => ({
  entry: from ? handedOver(from, keys) : recovered(keys),
  signed: signKeyClaim({ userId, issuedAt: 'today' }, keys.secretKey),
});
/**
 * The first key objects to the second. The statement names the pending key, so it speaks against
 * that key and no other.
 */
const contest = ({ publicKey, secretKey }: KeySet, { publicKey: pendingKey }: KeySet) =>
  signKeyContest(
    { purpose: KEY_CONTEST_PURPOSE, userId, publicKey, pendingKey, at: 'now' },
    secretKey,
  );

function clientOf({ url }: { url: string }): { call: typeof callRegistry } {
  return { call: (call, request) => callRegistry(call, request, url) };
}

/**
 * Each registration comes from a new device id with the same user id, so a refusal depends on the
 * keys and hand-overs and not on the device.
 */
function registrarAt(t: TestContext, service: TestService) {
  return async (keys: KeySet, handOvers?: AnchorKeyEntry[]) => {
    const device = new Device(userId, newid(), keys);
    return registerOrAuthenticate(await keepToService(t, service, device), handOvers);
  };
}

/**
 * Binding takes two signed requests, start and finish, and each is signed separately because the
 * service accepts a changing statement once. The codes for sessions are asked for without a
 * signature, as a stranger who knows only the user id could do.
 */
async function withBoundEmail(t: TestContext) {
  const mail = await startMailServer(t);
  const service = await startTestService(t, mail.environment);
  const cloud = clientOf(service);
  await cloud.call(calls.EMAIL_BIND_START_CALL, bindRequest());
  await cloud.call(calls.EMAIL_BIND_FINISH_CALL, { ...bindRequest(), code: mail.codeFor(email) });
  async function askForCode(): Promise<string> {
    await cloud.call(calls.EMAIL_SESSION_START_CALL, { userId });
    return mail.codeFor(email);
  }
  const redeem = (code: string) => cloud.call(calls.EMAIL_SESSION_FINISH_CALL, { userId, code });
  return { service, mail, cloud, askForCode, redeem };
}

test('only a fresh statement of the right purpose, by the key on record, changes the email', async (t) => {
  const { cloud, service } = await withBoundEmail(t);
  // Each case breaks one condition. The first statement is correctly signed, but by a key that is
  // not on record. The last two are six minutes early and late, just outside the five minutes
  // allowed in either direction.
  for (const [signed, refusal] of [
    [signEmailUnbind(dated(), newKeys().secretKey), /under another key/],
    [signEmailStatus(dated(), owner.secretKey), /not signed for this purpose/],
    [signEmailUnbind(dated(-6 * 60_000), owner.secretKey), /out of date/],
    [signEmailUnbind(dated(6 * 60_000), owner.secretKey), /out of date/],
  ] as const) {
    await assert.rejects(cloud.call(calls.EMAIL_UNBIND_CALL, { userId, signed }), refusal);
  }
  // The statement inside still names the owner's address, so swapping the outer one must not send
  // the code elsewhere.
  const diverted = { ...bindRequest(), email: 'thief@mail.example' };
  await assert.rejects(cloud.call(calls.EMAIL_BIND_START_CALL, diverted), /not signed/);
  const status = () =>
    cloud.call(calls.EMAIL_STATUS_CALL, {
      userId,
      signed: signEmailStatus(dated(), owner.secretKey),
    });
  assert.deepEqual(await status(), { email });
  // Anyone can fetch this page, so the bound address must not appear in it.
  assert.ok(!(await (await fetch(`${service.url}/registry/${userId}`)).text()).includes(email));

  // Kept in a variable so that the very same statement can be sent twice. The owner's key still
  // manages the record after the first time, so the second is refused for its reuse alone.
  const unbind = { userId, signed: signEmailUnbind(dated(), owner.secretKey) };
  await cloud.call(calls.EMAIL_UNBIND_CALL, unbind);
  assert.deepEqual(await status(), {});
  await assert.rejects(cloud.call(calls.EMAIL_UNBIND_CALL, unbind), /made before/);
});

test('a code has one use and a day, and no stranger can spoil it or use up all of them', async (t) => {
  const { askForCode, redeem } = await withBoundEmail(t);
  const code = await askForCode();
  // Wrong guesses without a signature must leave the waiting code valid; it is redeemed further
  // down.
  for (let tries = 0; tries < 20; tries++) await assert.rejects(redeem('0000'), /not right/);
  // Nine more requests after the first make ten, and each brings the same code, so an older mail
  // stays usable. The eleventh is refused.
  for (let count = 1; count < 10; count++) assert.equal(await askForCode(), code);
  await assert.rejects(askForCode(), /Too many requests/);
  // A code also counts when it is typed without its spaces.
  await redeem(code.replaceAll(' ', ''));
  await assert.rejects(redeem(code), /No code is waiting/);
});

test('a code ends after a day', async (t) => {
  const { askForCode, redeem } = await withBoundEmail(t);
  const late = await askForCode();
  // Only the date is mocked, 25 hours ahead, so that timers and the network keep running.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 25 * 60 * 60_000 });
  await assert.rejects(redeem(late), /No code is waiting/);
});

test("a session is its user's alone, and ends with its time or with the email", async (t) => {
  const { service, cloud, askForCode, redeem } = await withBoundEmail(t);
  // By default the new key comes with a valid hand-over from the owner, so the session is the only
  // thing left to refuse.
  const publish = (token: string, id = userId) =>
    cloud.call(calls.PUBLISH_KEY_CALL, { userId: id, token, ...newKey(newKeys(), owner) });
  const { token } = await redeem(await askForCode());
  await assert.rejects(publish('none'), /Open a session/);
  await assert.rejects(publish(token, newid()), /Open a session/);
  // A session lasts 600 seconds, so eleven minutes are just too many.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 11 * 60_000 });
  await assert.rejects(publish(token), /Open a session/);
  // With the real clock back, the same token is within its ten minutes again, and the next call
  // can use it.
  t.mock.timers.reset();

  const next = newKeys();
  await cloud.call(calls.PUBLISH_KEY_CALL, { userId, token, ...newKey(next) });
  // The recovered key gets the mailbox at once, although it is not yet the key on record. The
  // contest below gives the mailbox back to the key it replaced.
  assert.equal(service.registry.keyOf(userId), next.publicKey);
  await cloud.call(calls.CONTEST_CALL, contest(owner, next));
  assert.equal(service.registry.keyOf(userId), owner.publicKey);
  await cloud.call(calls.EMAIL_UNBIND_CALL, {
    userId,
    signed: signEmailUnbind(dated(), owner.secretKey),
  });
  // The clock is back and the token has time left. It is refused because the session remembers the
  // address it was opened for, and the record no longer has one.
  await assert.rejects(publish(token), /Open a session/);
  const view = await readRegistry(service.url, userId);
  // A contest is shown beside the recovered entry and does not remove it, so a reader sees both
  // the claim and the objection.
  assert.deepEqual(
    [view?.document.keys, view?.contests],
    [[recovered(next)], [contest(owner, next)]],
  );
});

test("a stranger can neither use up nor spoil the codes of the key's holder", async (t) => {
  const { mail, cloud, askForCode, redeem } = await withBoundEmail(t);
  // A function and not a constant, because asking and redeeming each need a statement of their
  // own.
  const byOwner = () => ({ userId, signed: signSessionRequest(dated(), owner.secretKey) });
  // Uses up the ten unsigned requests. The owner's signed one below must get through all the same.
  for (let count = 0; count < 10; count++) await askForCode();
  // A stranger's signature with the owner's public key written over its own: the signature no
  // longer fits the key it names.
  const forged = {
    ...signSessionRequest(dated(), newKeys().secretKey),
    publicKey: owner.publicKey,
  };
  await assert.rejects(
    cloud.call(calls.EMAIL_SESSION_START_CALL, { userId, signed: forged }),
    /not signed/,
  );
  await cloud.call(calls.EMAIL_SESSION_START_CALL, byOwner());
  for (let tries = 0; tries < 6; tries++) await assert.rejects(redeem('guess'));
  // Rewrites each digit as its Persian form, so 4 becomes ۴, as some keyboards would type it. The
  // service must read it as the same code, and the six wrong guesses before must not have spoiled
  // it.
  const typed = mail.codeFor(email).replace(/\d/g, (digit) => '۰۱۲۳۴۵۶۷۸۹'.charAt(Number(digit)));
  await cloud.call(calls.EMAIL_SESSION_FINISH_CALL, { ...byOwner(), code: typed });
});

test('the mailbox alone changes no anchors, and recovers only a few times a day', async (t) => {
  const { service, cloud, askForCode, redeem } = await withBoundEmail(t);
  const { token } = await redeem(await askForCode());
  const publishKey = (keys: KeySet, from?: KeySet) =>
    cloud.call(calls.PUBLISH_KEY_CALL, { userId, token, ...newKey(keys, from) });
  const [thief, next] = [newKeys(), newKeys()];
  // Three recoveries are accepted and the fourth is not. The thief's key has to come last, because
  // the refusal about the waiting time is given only to the current key.
  for (const keys of [newKeys(), newKeys(), thief]) await publishKey(keys);
  await assert.rejects(publishKey(newKeys()), /Too many requests/);

  const anchors: AnchorRef[] = [{ type: 'https', url: 'https://site.example/' }];
  // The list that is signed can differ from the list that is sent, which lets a test sign an empty
  // list and send a full one.
  const publishAnchors = ({ secretKey }: KeySet, signedList = anchors) => {
    const signed = signAnchorChange(dated(), signedList, secretKey);
    return cloud.call(calls.PUBLISH_ANCHORS_CALL, { userId, token, anchors, signed });
  };
  await assert.rejects(publishAnchors(thief), /only after the waiting time/);
  // The limit on recoveries is already reached, yet this passes because the owner's key signed it.
  // The next key is on record at once, without a wait.
  await publishKey(next, owner);
  await assert.rejects(publishAnchors(next, []), /not signed/);
  await publishAnchors(next);
  assert.deepEqual((await readRegistry(service.url, userId))?.document.anchors, anchors);
});

test('whoever took a user id first cannot slip the record under its true owner', async (t) => {
  const { service, cloud, askForCode, redeem } = await withBoundEmail(t);
  const { token } = await redeem(await askForCode());
  // The shared helper has registered the owner's key, so here that key plays the one who came
  // first.
  const [squatter, victim] = [owner, newKeys()];
  // Tries the victim's key with and without a hand-over, each time with a claim signed by the
  // squatter and with a real signature of the victim made for another purpose. Neither proves that
  // the victim claimed this record.
  for (const entry of [handedOver(squatter, victim), recovered(victim)]) {
    for (const signed of [newKey(squatter).signed, signEmailStatus(dated(), victim.secretKey)]) {
      const publishing = cloud.call(calls.PUBLISH_KEY_CALL, { userId, token, entry, signed });
      await assert.rejects(publishing, /not signed by the new key/);
    }
  }
  assert.equal(service.registry.keyOf(userId), squatter.publicKey);
  await assert.rejects(cloud.call(calls.EMAIL_BIND_START_CALL, bindRequest(victim)), /another key/);
});

test('a registration brings a new key only by hand-overs from the one that is known', async (t) => {
  captureConsole(t);
  const service = await startTestService(t);
  const register = registrarAt(t, service);
  const [second, third, thief] = [newKeys(), newKeys(), newKeys()];
  const chain = [handedOver(owner, second), handedOver(second, third)];
  await register(owner);
  // A thief's signature under the owner's name, to show that the name in an authorization counts
  // for nothing unless the signature fits it.
  const { authorizedBy } = handedOver(thief, second);
  const forged = { ...authorizedBy, publicKey: owner.publicKey };
  // Truly signed by the owner, but for another user id, so it must not carry over to this one.
  const ofAnother = { userId: newid(), ...recovered(second) };
  const refuseAll = async (attempts: [KeySet, AnchorKeyEntry[], RegExp?][]) => {
    for (const [keys, handOvers, refusal = /under another key/] of attempts) {
      await assert.rejects(register(keys, handOvers), refusal);
    }
  };
  // The thief's last attempt adds a hand-over from his key to itself, which no link of the chain
  // leads to. Seventeen entries are refused for their number, before the question of keys arises.
  await refuseAll([
    [second, []],
    [second, [recovered(second)]],
    [second, [{ ...recovered(second), authorizedBy: forged }]],
    [second, [handOverEntry(ofAnother, owner.secretKey)]],
    [thief, chain],
    [thief, [...chain, handedOver(thief, thief)]],
    [third, Array(17).fill(chain[0]), /malformed or too large/],
  ]);
  assert.equal(service.registry.keyOf(userId), owner.publicKey);

  // The result must not depend on the order. If the second key comes first, the chain still leads
  // on from it to the third; if the third comes first, the second is refused, since a chain leads
  // only forwards. Some of these may therefore fail, which is why they are settled and not simply
  // awaited.
  await Promise.allSettled([register(owner), register(third, chain), register(second, chain)]);
  assert.equal(service.registry.keyOf(userId), third.publicKey);
  // Keys that have been replaced can no longer hand over to anyone, even with a valid signature.
  await refuseAll([
    [owner, []],
    [second, chain],
    [thief, [handedOver(owner, thief)]],
    [thief, [...chain, handedOver(second, thief)]],
  ]);
  // The service has a saved record, but a reader gets nothing for a user who has only registered.
  assert.equal(await readRegistry(service.url, userId), undefined);
});

test('a registration moves the record along with its email, but undoes no recovery that waits', async (t) => {
  captureConsole(t);
  const { service, cloud, askForCode, redeem } = await withBoundEmail(t);
  const register = registrarAt(t, service);
  const [next, last, thief] = [newKeys(), newKeys(), newKeys()];
  // The code asked for next still arrives at the bound address, so the email has moved to the new
  // key.
  await register(next, [handedOver(owner, next)]);
  const { token } = await redeem(await askForCode());
  await cloud.call(calls.PUBLISH_KEY_CALL, { userId, token, ...newKey(thief) });
  // Tried twice with the same keys. It fails while the mailbox belongs to the recovered key and
  // not to the key on record, and succeeds once the contest has made them the same again.
  const rotate = () => register(last, [handedOver(next, last)]);
  await assert.rejects(rotate(), /under another key/);
  const readEmail = ({ secretKey }: KeySet) => {
    const signed = signEmailStatus(dated(), secretKey);
    return cloud.call(calls.EMAIL_STATUS_CALL, { userId, signed });
  };
  // A recovered key may read the address during the wait, because it has the mailbox. The contest
  // takes that away.
  assert.deepEqual(await readEmail(thief), { email });
  await cloud.call(calls.CONTEST_CALL, contest(next, thief));
  await assert.rejects(readEmail(thief), /only after the waiting time/);
  await rotate();
  assert.deepEqual(await readEmail(last), { email });
});

test('without a mail server that takes it, asking for a code fails', async (t) => {
  const logged = captureConsole(t);
  const { environment } = await startMailServer(t);
  // The server address is kept and only the password is wrong, so that the login fails and the log
  // can be searched for that password.
  const wrongLogin = {
    ...environment,
    SMTP_URL: environment.SMTP_URL.replace('secret', 'hunter2'),
  };
  for (const [settings, refusal] of [
    [{}, /SMTP_URL is not set/],
    [wrongLogin, /could not be sent/],
  ] as const) {
    const cloud = clientOf(await startTestService(t, settings));
    await assert.rejects(cloud.call(calls.EMAIL_BIND_START_CALL, bindRequest()), refusal);
  }
  assert.ok(!logged().includes('hunter2'));
});

test('a recovered key is on record only after a wait that nobody contested', (t) => {
  // The clock stands still until it is moved by hand, so the wait cannot end halfway through the
  // comparisons.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const [thief, second, next] = [newKeys(), newKeys(), newKeys()];
  const first = newRecord(userId, owner.publicKey);
  const waiting = withKey(first, recovered(thief));
  // A hand-over between his own keys does not make it a rotation.
  const laundered = withKey(waiting, handedOver(thief, second));
  // Built from the same waiting record as the laundered one. The record functions return a new
  // record and leave the given one as it was, so the four cases stay independent.
  const contested = withContest(waiting, contest(owner, thief));
  const takenBack = withKey(laundered, handedOver(owner, next));
  // Worked out anew at each call, because the key on record depends on the time as well as on the
  // record.
  const keysOnRecord = () => [waiting, laundered, contested, takenBack].map(keyOnRecord);
  assert.deepEqual(
    keysOnRecord(),
    [owner, owner, owner, next].map((keys) => keys.publicKey),
  );
  // Moves by exactly the waiting time, so the wait must count as over at that very moment.
  t.mock.timers.tick(DEFAULT_RECOVERY_DELAY_MS);
  assert.deepEqual(
    keysOnRecord(),
    [thief, second, owner, next].map((keys) => keys.publicKey),
  );

  // After the wait the contest is still listed, but it no longer changes the key. The owner's
  // hand-over, which ended the recovery in time above, is now refused too.
  const tooLate = withContest(waiting, contest(owner, thief));
  assert.deepEqual([keyOnRecord(tooLate), tooLate.contests.length], [thief.publicKey, 1]);
  assert.throws(() => withKey(waiting, handedOver(owner, next)), /hand-over is not signed/);
  // A key that was once replaced cannot come back, not even by a recovery.
  assert.throws(() => withKey(takenBack, recovered(owner)), /replaced before/);
  assert.throws(
    () => withKey(first, { publicKey: 'none', issuedAt: 'today' }),
    /not a signing key/,
  );
  // The next key came by the owner's own hand-over, so there is no recovery to contest, for the
  // owner or for a stranger.
  for (const signer of [owner, newKeys()]) {
    assert.throws(() => withContest(takenBack, contest(signer, next)), /not signed by/);
  }
});

test("a thief cannot push the owner's key or contest out of the record", () => {
  let thief = newKeys();
  const objection = contest(owner, thief);
  let record = withContest(
    withKey(newRecord(userId, owner.publicKey), recovered(thief)),
    objection,
  );
  // Each round replaces the current key and adds a contest by the thief, so both lists would grow
  // without end if nothing were dropped.
  for (let round = 0; round < 20; round++) {
    thief = newKeys();
    record = withContest(withKey(record, recovered(thief)), contest(thief, newKeys()));
  }
  for (let round = 0; round < 20; round++) record = withContest(record, contest(thief, newKeys()));
  assert.deepEqual([keyOnRecord(record), record.contests[0]], [owner.publicKey, objection]);
  // Of 21 replaced keys 17 are kept, and of 41 contests 25. What is dropped must never be the
  // owner's key or the owner's objection.
  assert.deepEqual([record.formerKeys.length, record.contests.length], [17, 1 + 16 + 8]);
});

test('a record shows the hand-overs that led to its key, also after a thief has come between', () => {
  const [second, third, fourth] = [newKeys(), newKeys(), newKeys()];
  let record = newRecord(userId, owner.publicKey);
  record = withKey(record, handedOver(owner, second));
  record = withKey(record, handedOver(second, third));
  // Signed a second time, and still equal to the stored ones: the same contents under the same key
  // give the same signature.
  const shown = [handedOver(owner, second), handedOver(second, third)];
  // The second hand-over belongs to the current key's own entry, so the list holds only the step
  // before it.
  assert.deepEqual(recordToView(record).document.handOvers, shown.slice(0, 1));

  for (let round = 0; round < 20; round++) {
    const thief = newKeys();
    record = withKey(record, recovered(thief));
    // During a recovery no chain of signatures leads to the current key, so none is shown. The
    // earlier hand-overs must still be kept, since the third key's hand-over below brings them
    // back.
    assert.equal(recordToView(record).document.handOvers, undefined);
    record = withKey(record, handedOver(thief, newKeys()));
  }
  record = withKey(record, handedOver(third, fourth));
  assert.deepEqual(recordToView(record).document.handOvers, shown);
  assert.throws(() => withContest(record, contest(owner, fourth)), /not signed by/);
});

test("a lying registry's long lists are refused without a look at each entry", () => {
  const view = recordToView(newRecord(userId, owner.publicKey));
  for (const list of ['keys', 'anchors']) {
    // An empty object is a valid entry in neither list, so checking each one would give at least
    // 5000 issues. Fewer show that the length alone ended the check.
    const document = { ...view.document, [list]: Array(5000).fill({}) };
    const { error } = calls.registryViewSchema.safeParse({ ...view, document });
    assert.ok(error && error.issues.length < 5000);
  }
});
