/*
 * Puts changed profiles before `resolveUserRowChange`, and once before the `Users` table itself,
 * while stubbed anchors confirm, contradict or stay silent. A test opens a person with a personal
 * store, usually saves the profile known there, sets the anchor fetcher and then compares the
 * decision with what the anchors said. An `apply` decision returns a row without saving it, so
 * repeated offers are judged against the same record. The fetcher is set without a context and so
 * outlives a test: set it before offering anything. Importing the guard also registers it for the
 * table, which the test that saves a rotated profile depends on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { newIdentity, openPerson, rotated } from '../../test/support/people';
import { KeyResolutions } from '../data/key-resolutions';
import { withoutAnchors } from '../data/users/signing';
import { type User, Users } from '../data/users/users';
import { type AnchorOutcome, setAnchorFetcher } from '../identity/anchor-hooks';
import type { AnchorRef } from '../identity/anchors';
import { nextTurn } from '../util/timers';
import { rotatedAwayNoticeOf } from './rotated-away';
import { resolveUserRowChange } from './user-row-guard';

const [OLD, NEW] = [anchorAt('old'), anchorAt('new')];
const KEY_TEXT = 'Key change is not confirmed by the anchors on record';
const ANCHOR_TEXT = 'Anchor list change is not confirmed by the anchors on record';

test('a key or an anchor list changes only with the word of the anchors on record', async () => {
  const plain = newIdentity('Bob');
  const bob = anchored(plain, OLD);
  const moved = anchored(plain, NEW);
  // Changes the key and the anchor list in one step. A confirmed key brings only itself: the row
  // keeps the anchors on record, hence [OLD] and not [NEW] in the confirmed case.
  const next = anchored(rotated(bob), NEW);
  // The list is added without a signature over it, as anybody relaying the profile could do, so
  // the guard strips it and the applied row has no anchors.
  const planted = { ...plain.user, anchors: [NEW] };
  const silence = { outcome: 'abstain' } as const;
  // The third item is what OLD answers. The last is the anchor list of the applied row, or else
  // the action and its reason as text.
  type Case = [known: User | undefined, incoming: User, AnchorOutcome, AnchorRef[] | string];
  const cases: Record<string, Case> = {
    'a stranger with signed anchors': [undefined, bob.user, silence, [OLD]],
    'a stranger with planted anchors': [undefined, planted, silence, []],
    'first anchors, signed': [plain.user, moved.user, silence, [NEW]],
    'first anchors, planted': [plain.user, planted, silence, []],
    'anchors left out': [bob.user, withoutAnchors(bob.user), silence, [OLD]],
    'anchors moved, confirmed': [bob.user, moved.user, listing(moved), [NEW]],
    'anchors moved, vetoed': [bob.user, moved.user, listing(bob), [OLD]],
    'anchors moved, unanswered': [bob.user, moved.user, silence, `defer: ${ANCHOR_TEXT}`],
    'a new key, confirmed': [bob.user, next.user, listing(next), [OLD]],
    'a new key, vetoed': [bob.user, next.user, listing(bob), `refuse: ${KEY_TEXT}`],
    'a new key, unanswered': [bob.user, next.user, silence, `defer: ${KEY_TEXT}`],
  };
  for (const [name, [known, incoming, answer, expected]] of Object.entries(cases)) {
    const { personal: personalContext, close } = await openPerson();
    if (known) await Users(personalContext).save({ ...known });
    // NEW lists the moved profile in every case, so the unanswered move shows that an anchor
    // cannot vouch for its own addition.
    setAnchorFetcher(async ({ url }) => (url === OLD.url ? answer : listing(moved)));
    // What the group's store holds must not outweigh what we know ourselves.
    const existing = known && incoming;
    // For a known user `existing` equals `incoming`. A guard that compared with it first would see
    // no change and apply everything, even the vetoed key.
    const decision = await resolveUserRowChange({ existing, incoming, personalContext });
    const outcome =
      decision.action === 'apply'
        ? (decision.row.anchors ?? [])
        : `${decision.action}: ${decision.reason}`;
    assert.deepEqual(outcome, expected, name);
    close();
  }
});

test('anchors that are gone for good give way after three days to a list that the key on record signed', async (t) => {
  // The clock is mocked along with the timers, because the wait is measured by dates as well as by
  // timeouts.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() });
  const { personal: personalContext } = await openPerson();
  const bob = anchored(newIdentity('Bob'), OLD);
  const moved = anchored(bob, NEW);
  await Users(personalContext).save({ ...bob.user });
  const answers: Record<string, AnchorOutcome> = {};
  setAnchorFetcher(async ({ url }) => answers[url] ?? { outcome: 'abstain' });
  const offer = async (incoming: User) => {
    const decision = await resolveUserRowChange({ incoming, personalContext });
    return decision.action === 'apply' ? decision.row.anchors?.[0]?.url : decision.action;
  };
  const passDays = (days: number) => t.mock.timers.tick(days * 86_400_000);

  // Bob's earlier signature covers the list with OLD, not this one, so the list counts as
  // unsigned.
  const planted = { ...moved.user, anchorsSignature: bob.user.anchorsSignature };
  // Days are counted from the row before. OLD answers on day 6, which starts the wait anew: day 8
  // and day 10 still defer, and day 12 applies. Counted from day 4, the wait would already be over
  // on day 8.
  for (const [days, old, next, expected] of [
    [0, undefined, undefined, 'defer'], // perhaps we are offline
    [4, undefined, moved, 'defer'],
    [2, bob, moved, OLD.url],
    [2, undefined, moved, 'defer'],
    [2, undefined, moved, 'defer'],
    [2, undefined, moved, NEW.url],
  ] as const) {
    passDays(days);
    if (old) answers[OLD.url] = listing(old);
    else delete answers[OLD.url];
    if (next) answers[NEW.url] = listing(next);
    // Even when the wait is over, a list without the signature of the key on record gets no
    // further than a deferral.
    if (expected === NEW.url) assert.equal(await offer(planted), 'defer');
    assert.equal(await offer(moved.user), expected);
  }
});

test('an anchor that answers only between two outages is not gone', async (t) => {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() });
  const { personal: personalContext } = await openPerson();
  const bob = anchored(newIdentity('Bob'), OLD);
  const moved = anchored(bob, NEW);
  await Users(personalContext).save({ ...bob.user });
  let isDown = true;
  setAnchorFetcher(async ({ url }) => {
    if (url === NEW.url) return listing(moved);
    return isDown ? { outcome: 'abstain' } : listing(bob);
  });
  const offer = () => resolveUserRowChange({ incoming: moved.user, personalContext });
  assert.equal((await offer()).action, 'defer');
  // The deferred change is kept as a row here, and its disappearance is the sign that the wait was
  // called off.
  const waits = KeyResolutions(personalContext);
  assert.equal(await waits.count(), 1);
  isDown = false;
  t.mock.timers.tick(2 * 3_600_000);
  // Ticking starts the check but does not await its asynchronous work, so turns are yielded until
  // the row is gone. The bound keeps a failure from hanging the test.
  for (let turn = 0; turn < 1000 && (await waits.count()) > 0; turn++) await nextTurn();
  isDown = true;
  // Four days would be enough had the first wait gone on. The offer still defers because it has to
  // begin a new one.
  t.mock.timers.tick(4 * 86_400_000);
  assert.equal((await offer()).action, 'defer');
});

test('an anchor that names a stranger cannot keep the user from dropping it, while another names them', async () => {
  const bob = anchored(newIdentity('Bob'), OLD, NEW);
  const left = anchored(bob, OLD);
  // Has Bob's user id but keys of its own, so an anchor listing it names somebody else under his
  // id.
  const thief = anchored(newIdentity('Bob', bob.userId), OLD, NEW);
  const listsAfter = async (old: typeof bob, taken: typeof bob, incoming: User) => {
    const { personal: personalContext } = await openPerson();
    await Users(personalContext).save({ ...bob.user });
    setAnchorFetcher(async ({ url }) => listing(url === OLD.url ? old : taken));
    const decision = await resolveUserRowChange({ incoming, personalContext });
    // A vetoed list still gives `apply`, but with the anchors on record. So 1 means that the drop
    // was taken, 2 that it was not, and false that the decision was put off or refused.
    return decision.action === 'apply' && decision.row.anchors?.length;
  };
  assert.equal(await listsAfter(left, thief, left.user), 1);
  assert.equal(await listsAfter(left, bob, left.user), 2, 'the other one still names the user');
  assert.equal(
    await listsAfter(bob, thief, left.user),
    2,
    'the faithful one does not show the list',
  );
  const planted = { ...left.user, anchorsSignature: bob.user.anchorsSignature };
  assert.equal(await listsAfter(left, thief, planted), 2, 'unsigned');
});

test("what one group's false record leads to counts for no other record of the user", async () => {
  const { personal: personalContext } = await openPerson();
  const bob = anchored(newIdentity('Bob'), OLD);
  const impostor = anchored(newIdentity('Bob', bob.userId), NEW);
  const stolen = rotated(impostor);
  setAnchorFetcher(async ({ url }) => listing(url === NEW.url ? stolen : bob));
  const presentAgainst = async ({ user: existing }: typeof bob) =>
    (await resolveUserRowChange({ existing, incoming: stolen.user, personalContext })).action;
  // The false record comes first on purpose: its confirmation is then already stored in the same
  // personal context when the true record is tried. Nothing is saved to `Users`, so `existing` is
  // the base both times.
  assert.equal(await presentAgainst(impostor), 'apply');
  assert.equal(await presentAgainst(bob), 'refuse');
});

test('the Users table takes a rotated profile once the anchors confirm it', async () => {
  const { personal } = await openPerson();
  const bob = anchored(newIdentity('Bob'), OLD);
  const next = rotated(bob);
  await Users(personal).save({ ...bob.user });
  setAnchorFetcher(async () => listing(bob, 0));
  await assert.rejects(Users(personal).save({ ...next.user }), { message: KEY_TEXT });
  setAnchorFetcher(async () => listing(next));
  await Users(personal).save({ ...next.user });
  const stored = await Users(personal).get(bob.userId);
  // The new key arrives, but the anchors and their signature are copied from the stored row.
  assert.deepEqual(stored, { ...next.user, anchorsSignature: bob.user.anchorsSignature });
});

test('a device that learns of its own new key from a group asks to be paired again', async (t) => {
  t.mock.method(console, 'error', () => {});
  const me = await openPerson(anchored(newIdentity('Ann'), OLD));
  const next = rotated(me);
  // This is a getter for the current value, so it can be read again after each decision without
  // loading anew.
  const notice = await rotatedAwayNoticeOf(me.userContext).loadingPromise;
  const change = { existing: me.user, incoming: next.user, personalContext: me.personal };
  setAnchorFetcher(async () => listing(me, 0));
  assert.equal((await resolveUserRowChange(change)).action, 'refuse');
  assert.equal(notice(), null);

  setAnchorFetcher(async () => listing(next));
  // The notice is written while the anchors are being asked, before the decision returns. It does
  // not depend on the caller saving the row.
  assert.equal((await resolveUserRowChange(change)).action, 'apply');
  assert.deepEqual(
    [notice()?.oldPublicKey, notice()?.newPublicKey],
    [me.keys.publicKey, next.keys.publicKey],
  );
});

test('the own key that was just replaced does not come back by a group, though an anchor still lists it', async (t) => {
  t.mock.method(console, 'error', () => {});
  const former = anchored(newIdentity('Ann'), OLD);
  const me = await openPerson(rotated(former));
  setAnchorFetcher(async () => listing(former, 0));
  // The group knows only the former key, so by its own store nothing changes. The personal row,
  // which holds the successor, shows this to be a step back.
  const change = { existing: former.user, incoming: former.user, personalContext: me.personal };
  // The refusal comes before any anchor is asked; otherwise the listing of the former key could
  // speak for its return.
  assert.equal((await resolveUserRowChange(change)).action, 'refuse');
  assert.equal((await Users(me.personal).get(me.userId))?.publicKey, me.keys.publicKey);
});
