/*
 * Puts keys before `evaluatePresentedKey` and checks the verdict, the key stored afterwards and
 * the notices shown. `knowingBob` opens a person whose users include Bob, and the tests then
 * choose what the anchors, the contests or the registry answer. Those hooks and the delay are
 * shared by the whole process, so they are reset after each test. Where waiting matters, the clock
 * is mocked and moved by hand, while the evaluation, its timers and its stored resolutions run as
 * they are.
 */
import assert from 'node:assert/strict';
import { afterEach, type TestContext, test } from 'node:test';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { type Identity, newIdentity, openPerson, rotated } from '../../test/support/people';
import { KeyResolutions } from '../data/key-resolutions';
import { keySucceeds } from '../data/users/signing';
import { Users, writeResolvedUserKey } from '../data/users/users';
import {
  type AnchorOutcome,
  setAnchorFetcher,
  setContestFetcher,
  setRegistryAnchor,
} from '../identity/anchor-hooks';
import { signKeyContest } from '../identity/key-contest';
import { nextTurn } from '../util/timers';
import { acceptRecovery } from './accept-recovery';
import { applyKeyContest } from './contests';
import { evaluatePresentedKey, type PresentedKey } from './presented-key';
import { recoveryNoticesOf } from './recovery-notices';
import { recoveryDelayMs } from './recovery-wait';
import { reviewAnnouncedRecoveries } from './review-recoveries';
import {
  clearRotatedAwayNotice,
  detectIdentityRotatedAway,
  identityRotatedAwayEvent,
  rotatedAwayNoticeOf,
} from './rotated-away';
import { fetchSuccessionTo } from './succession';

const DAY_MS = 86_400_000;
const ANCHORS = [anchorAt('one'), anchorAt('two')];
const ABSTAIN = { outcome: 'abstain' } as const;

afterEach(() => {
  for (const setHook of [setAnchorFetcher, setContestFetcher, setRegistryAnchor])
    setHook(undefined);
  delete process.env.ORVEL_RECOVERY_DELAY_MS;
});

/** A device that knows Bob, who has two anchors unless others are given. */
async function knowingBob(anchors = ANCHORS) {
  const { personal, userContext } = await openPerson();
  const bob = anchored(newIdentity('Bob'), ...anchors);
  await Users(personal).save({ ...bob.user });
  // `recovered` has Bob's id but fresh keys that his old key never signed, so anchors that list it
  // can show a recovery, not a rotation.
  return {
    bob,
    personal,
    recovered: newIdentity('Bob', bob.userId),
    notices: await recoveryNoticesOf(userContext).loadingPromise,
    storedKey: async () => (await Users(personal).get(bob.userId))?.publicKey,
    async present({ userId, keys }: Identity, more?: Partial<PresentedKey>) {
      const presented = { presentedKey: keys.publicKey, presentedBoxKey: keys.publicBoxKey };
      const request = { dataContext: personal, userId, ...presented, ...more };
      return (await evaluatePresentedKey(request)).state;
    },
  };
}

function contestOf({ userId, keys }: Identity, pending: Identity) {
  const about = { userId, publicKey: keys.publicKey, pendingKey: pending.keys.publicKey };
  return signKeyContest({ purpose: 'orvel-key-contest', ...about, at: 'now' }, keys.secretKey);
}

/**
 * Node undoes these mocks when the test ends. A `tick` moves the date and fires the timers that
 * fall due; `setTime` moves the date alone.
 */
function stopTime(t: TestContext): void {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() });
}

/**
 * Counts turns instead of time, for the clock may be stopped. Work begun by a mocked timer gives
 * the test no promise to await, so it looks for the effect instead.
 */
async function until(isDone: () => boolean | Promise<boolean>): Promise<void> {
  for (let turn = 0; !(await isDone()); turn++) {
    assert.ok(turn < 10_000, 'it never happened');
    await nextTurn();
  }
}

test('a new key is adopted only when no anchor dissents and one shows the hand-over', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const { bob, present, storedKey } = await knowingBob();
  // One answer for each of Bob's two anchors. A failed call weighs as little as an abstention,
  // while listing another key, or answering about another user id, counts as dissent and vetoes.
  const cases: [string, (next: Identity) => (AnchorOutcome | Error)[]][] = [
    ['pending', () => [ABSTAIN, new Error('offline')]],
    ['vetoed', (next) => [listing(next), { outcome: 'veto' }]],
    ['vetoed', (next) => [listing(next), listing(bob)]],
    ['vetoed', (next) => [listing({ ...next, userId: newIdentity().userId }), ABSTAIN]],
    ['confirmed-rotation', (next) => [ABSTAIN, listing(next)]],
  ];
  // Each round rotates Bob afresh, so no earlier verdict is reused. The confirmed case must come
  // last, since it replaces the key that the others are judged against.
  for (const [expected, answersFor] of cases) {
    const next = rotated(bob);
    const answers = answersFor(next);
    setAnchorFetcher(async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    });
    assert.equal(await present(next), expected);
    const holder = expected === 'confirmed-rotation' ? next : bob;
    assert.equal(await storedKey(), holder.keys.publicKey);
  }
  assert.equal(
    warn.mock.calls[0]?.arguments[0],
    `Anchor ${ANCHORS[1]?.url} failed for ${bob.userId}`,
  );
});

test('whoever missed several rotations follows them link by link, and a forged link leads nowhere', async () => {
  const { bob, present, personal } = await knowingBob();
  const latest = rotated(rotated(rotated(bob)));
  setAnchorFetcher(async () => listing(latest));
  assert.equal(await present(latest, { adopt: false }), 'confirmed-rotation');
  const succession = await fetchSuccessionTo(latest.keys.publicKey, bob.user);
  assert.deepEqual(succession, latest.user.keySuccession);

  const thief = rotated(newIdentity('Bob', bob.userId));
  // The thief's own link with Bob's key written in. Bob's key never signed it, so the chain proves
  // nothing and the listed key has to wait as a recovery.
  const forged = { ...thief.user.keySuccession![0]!, publicKey: bob.keys.publicKey };
  thief.user.keySuccession!.unshift(forged);
  setAnchorFetcher(async () => listing(thief));
  assert.equal(await present(thief), 'recovery-pending');
  assert.equal((await Users(personal).get(bob.userId))?.publicKey, bob.keys.publicKey);
});

test('whoever missed a recovery and a rotation since knows the key between, by which a group may go', async () => {
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  const { bob, recovered, present, personal } = await knowingBob();
  // The chain in the listing starts at the recovered key and has no link from Bob's old one. So it
  // is judged a recovery, yet the adopted row still shows the hand-over from the key between.
  const latest = rotated(recovered);
  setAnchorFetcher(async () => listing(latest));
  assert.equal(await present(latest), 'confirmed-recovery');
  const known = await Users(personal).get(bob.userId);
  assert.ok(known && keySucceeds(known, recovered.keys.publicKey));
});

test('a key that has handed over never comes back, whatever the anchors list', async () => {
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  const { bob, personal, present } = await knowingBob();
  const latest = rotated(rotated(bob));
  await writeResolvedUserKey(personal, { ...latest.user });
  setAnchorFetcher(async () => listing(bob));
  // With no delay, a listing alone could bring a key back as a recovery. The check for earlier
  // keys comes first and vetoes it without asking.
  assert.equal(await present(bob), 'vetoed');
  assert.equal(await present(latest), 'current');
});

test('keys are told apart before any anchor is asked', async () => {
  const { bob, present, personal } = await knowingBob();
  const presentedBoxKey = newIdentity().keys.publicBoxKey;
  assert.equal(await present(newIdentity()), 'no-record');
  assert.equal(await present(bob), 'current');
  assert.equal(await present(bob, { presentedBoxKey }), 'box-mismatch');
  // A current key is compared with the box key on record, a new one with the box key derived from
  // it. Neither mismatch gets as far as saving a resolution, hence the count of 0.
  assert.equal(await present(rotated(bob), { presentedBoxKey }), 'box-mismatch');
  assert.equal(await KeyResolutions(personal).count(), 0);
});

test('a verdict is reused for as long as the anchors allow, also by callers at one time', async (t) => {
  stopTime(t);
  const { bob, present, storedKey } = await knowingBob([anchorAt('one')]);
  const next = rotated(bob);
  // The 10 is in seconds: at 9,999 ms the verdict is still reused, at 10,000 ms it is not. With a
  // single anchor, each fetcher call is one round.
  const fetcher = t.mock.fn(async () => listing(next, 10));
  setAnchorFetcher(fetcher);
  // Adoption would make `next` the current key, and later calls would return before they reach the
  // stored verdict.
  const ask = () => present(next, { adopt: false });
  await Promise.all([ask(), ask(), ask()]);
  t.mock.timers.tick(9999);
  assert.equal(await ask(), 'confirmed-rotation');
  assert.equal(fetcher.mock.callCount(), 1);
  t.mock.timers.tick(1);
  await ask();
  assert.equal(fetcher.mock.callCount(), 2);
  assert.equal(await storedKey(), bob.keys.publicKey);
});

test('the registry alone confirms a rotation, but neither a recovery nor a veto', async () => {
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  const { bob, recovered, present } = await knowingBob([]);
  const next = rotated(bob);
  setRegistryAnchor(() => anchorAt('registry'));
  setAnchorFetcher(async () => listing(recovered));
  // A recovery and a veto both shrink to `pending` here, as Bob has chosen no anchor himself. The
  // second key would be vetoed because the registry lists `recovered` instead.
  assert.deepEqual([await present(recovered), await present(rotated(bob))], ['pending', 'pending']);
  setAnchorFetcher(async () => listing(next));
  assert.equal(await present(next), 'confirmed-rotation');
});

test('a recovery waits out its delay under one notice, and is then adopted by itself', async (t) => {
  stopTime(t);
  // Longer than one timer can run.
  process.env.ORVEL_RECOVERY_DELAY_MS = String(30 * DAY_MS);
  const { recovered, present, notices, storedKey } = await knowingBob();
  const fetcher = t.mock.fn(async () => listing(recovered));
  setAnchorFetcher(fetcher);
  // Counted from the first listing. The second call, a day later, keeps that start and must not
  // move this date.
  const readyAt = new Date(Date.now() + 30 * DAY_MS).toISOString();
  assert.equal(await present(recovered), 'recovery-pending');
  t.mock.timers.tick(DAY_MS);
  assert.equal(await present(recovered), 'recovery-pending');
  assert.deepEqual(
    notices().map((notice) => [notice.readyAt, notice.contested, notice.own]),
    [[readyAt, false, false]],
  );
  t.mock.timers.tick(28 * DAY_MS);
  // Each round asks two anchors, so six calls mean a third round. It comes from the timer, which
  // wakes before the 30 days are over because `setTimeout` holds at most 2,147,483,647 ms, just
  // under 25 days.
  await until(() => fetcher.mock.callCount() === 3 * ANCHORS.length);
  // This call queues behind the review and leaves a timer set, so the last tick has something to
  // fire.
  assert.equal(await present(recovered), 'recovery-pending');
  t.mock.timers.tick(DAY_MS);
  await until(() => notices().length === 0);
  assert.equal(await storedKey(), recovered.keys.publicKey);
});

test('the wait begins when the anchors list the key, however long ago it was first shown', async (t) => {
  stopTime(t);
  for (const [history, expected] of [
    [['silent'], 'recovery-pending'],
    [['dissenting'], 'recovery-pending'],
    [['listing', 'dissenting'], 'recovery-pending'],
    [['listing', 'silent'], 'confirmed-recovery'],
  ] as const) {
    const { bob, recovered, present } = await knowingBob();
    const answers = { silent: ABSTAIN, dissenting: listing(bob), listing: listing(recovered) };
    const presentWhile = (anchorsAre: keyof typeof answers) => {
      setAnchorFetcher(async () => answers[anchorsAre]);
      return present(recovered);
    };
    // Each state lasts a day and three more days follow. After `listing`, `silent` the key was
    // first listed five days ago, and three are enough. A dissent clears the start, so the last
    // listing begins at zero, as it does where no anchor had listed the key before.
    for (const anchorsAre of history) {
      await presentWhile(anchorsAre);
      t.mock.timers.setTime(Date.now() + DAY_MS);
    }
    t.mock.timers.setTime(Date.now() + 3 * DAY_MS);
    assert.equal(await presentWhile('listing'), expected, history.join());
  }
});

test('a contest stops a recovery, however it comes, until a person accepts it', async (t) => {
  stopTime(t);
  for (const road of ['before', 'meanwhile', 'after', 'fetched']) {
    const { bob, recovered, personal, present, notices, storedKey } = await knowingBob();
    const contest = contestOf(bob, recovered);
    const apply = async () => assert.equal(await applyKeyContest(personal, contest), true);
    setAnchorFetcher(async () => listing(recovered));
    // Signed with the very key it is about, not the one on record, so it is turned down.
    assert.equal(await applyKeyContest(personal, contestOf(recovered, recovered)), false);
    if (road === 'before') await apply();
    await Promise.all([present(recovered), road === 'meanwhile' && apply()]);
    if (road === 'after') await apply();
    // On this road no contest is applied, so no notice shows it yet. It has to be found by the
    // last look, when the recovery falls due.
    if (road === 'fetched') setContestFetcher(async () => [contest]);
    else assert.equal(notices()[0]?.contested, true, road);

    t.mock.timers.tick(4 * DAY_MS);
    assert.equal(await present(recovered), 'recovery-pending', road);
    assert.equal(await storedKey(), bob.keys.publicKey);
    await acceptRecovery(personal, bob.userId, recovered.keys.publicKey);
    // A group may go by the earlier key for long, and asks again.
    await present(recovered, { record: bob.user });
    // The recovered key is already stored, so judging it against the old row once more must not
    // put up a notice with nothing left to accept.
    assert.deepEqual([await storedKey(), notices()], [recovered.keys.publicKey, []]);
  }
});

test('only a recovery that the anchors confirm can be accepted', async () => {
  const { recovered, personal, present } = await knowingBob();
  assert.equal(await present(recovered), 'pending');
  await assert.rejects(
    acceptRecovery(personal, recovered.userId, recovered.keys.publicKey),
    /No recovery is waiting for that key/,
  );
});

test('a notice stands while the anchors are silent, and goes once they list another key', async () => {
  const { bob, recovered, personal, present, notices } = await knowingBob();
  const anchorsShow = async (answer: AnchorOutcome) => {
    setAnchorFetcher(async () => answer);
    const [resolution] = await KeyResolutions(personal).list();
    // Makes the saved verdict stale, else the review would reuse it and not hear the new answer.
    if (resolution) await KeyResolutions(personal).save({ ...resolution, cacheSeconds: 0 });
    await reviewAnnouncedRecoveries(personal.userContext);
  };
  setAnchorFetcher(async () => listing(recovered));
  await present(recovered);
  await anchorsShow(ABSTAIN);
  assert.equal(notices().length, 1);
  await anchorsShow(listing(bob));
  assert.deepEqual(notices(), []);
});

test('a recovery is announced only where it can be accepted', async () => {
  const { present, notices } = await knowingBob();
  const cat = anchored(newIdentity('Cat'), ...ANCHORS);
  const recovered = newIdentity('Cat', cat.userId);
  setAnchorFetcher(async () => listing(recovered));
  // Cat is judged by the row handed in, but neither our users nor a group holds her, so there is
  // no row on which her new key could be accepted.
  assert.equal(await present(recovered, { record: cat.user }), 'recovery-pending');
  assert.deepEqual(notices(), []);
});

test('made-up keys push each other out, but no key that the anchors have listed', async () => {
  const { bob, recovered, personal, present } = await knowingBob();
  setAnchorFetcher(async () => listing(recovered));
  assert.equal(await present(recovered), 'recovery-pending');
  for (let count = 0; count < 70; count++) {
    assert.equal(await present(newIdentity('Bob', bob.userId)), 'vetoed');
  }
  const kept = await KeyResolutions(personal).list();
  // Of 71 keys 65 are kept. The listed one is the oldest and would be the first to go if age alone
  // decided.
  assert.equal(kept.length, 65);
  assert.ok(kept.some(({ presentedKey }) => presentedKey === recovered.keys.publicKey));
});

test('whose anchors list one new key after another fills neither the store nor the notices', async () => {
  const { bob, recovered, personal, present, notices } = await knowingBob();
  setAnchorFetcher(async () => listing(recovered));
  assert.equal(await present(recovered), 'recovery-pending');
  await applyKeyContest(personal, contestOf(bob, recovered));
  for (let count = 0; count < 70; count++) {
    const another = newIdentity('Bob', bob.userId);
    setAnchorFetcher(async () => listing(another));
    assert.equal(await present(another), 'recovery-pending');
  }
  assert.equal(await KeyResolutions(personal).count(), 65);
  assert.equal(notices().length, 65);
  // The anchors now list only the last key. Resolved anew, this one would be vetoed, so the answer
  // shows that the contested recovery was kept.
  assert.equal(await present(recovered), 'recovery-pending');
  assert.ok(notices().some(({ contested }) => contested));
});

test('a delay that is no usable number leaves the three days', () => {
  const delays = ['', 'soon', '-1', 'Infinity', '0'].map((setting) => {
    process.env.ORVEL_RECOVERY_DELAY_MS = setting;
    return recoveryDelayMs() / DAY_MS;
  });
  assert.deepEqual(delays, [3, 3, 3, 3, 0]);
});

test('a device notices that its own key was replaced, and keeps that key on record', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { userContext, personal, ...me } = await openPerson(anchored(newIdentity(), ...ANCHORS));
  const next = rotated(me);
  setAnchorFetcher(async () => listing(next));
  // Has the same user id, but the anchors list `next`, so merely claiming a new key raises no
  // notice.
  const impostor = newIdentity('Me', me.userId);
  assert.equal(await detectIdentityRotatedAway(me.user, impostor.user, userContext), undefined);

  const heard = identityRotatedAwayEvent.event.next();
  const notice = await detectIdentityRotatedAway(me.user, next.user, userContext);
  assert.equal(notice?.newPublicKey, next.keys.publicKey);
  assert.deepEqual(await heard, notice);
  assert.deepEqual(await Users(personal).get(me.userId), me.user);

  const stored = rotatedAwayNoticeOf(userContext);
  // While the device still holds the replaced key the notice stays; it goes once the device has
  // the new one.
  await clearRotatedAwayNotice({ userId: me.userId, deviceKey: me.keys.publicKey }, userContext);
  assert.deepEqual(stored(), notice);
  await clearRotatedAwayNotice({ userId: me.userId, deviceKey: next.keys.publicKey }, userContext);
  assert.equal(stored(), null);
});
