/*
 * Checks how a device learns that somebody it knows only through a group has a new key. A helper
 * puts Bob into a group that Carl joins, so Carl has a membership to go by but no row for Bob
 * among his own users. A fake anchor fetcher then lists a chosen identity and counts its calls,
 * `learnPresentKey` runs, and the key found at Carl's afterwards decides the test.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  rotated,
} from '../../test/support/people';
import { GroupMembers } from '../data/groups/members';
import { findUserOnRecord } from '../data/users/on-record';
import { Users } from '../data/users/users';
import { setAnchorFetcher } from '../identity/anchor-hooks';
import { GroupMemberRole } from '../system/levels';
import { acceptRecovery } from './accept-recovery';
import { learnPresentKey } from './present-key';
import { recoveryNoticesOf } from './recovery-notices';

afterEach(() => {
  setAnchorFetcher(undefined);
  delete process.env.ORVEL_RECOVERY_DELAY_MS;
});

/** Brings Carl into a new group that shows him this person as a member. */
async function showIn(groupOf: string, member: Identity, carl: Person): Promise<void> {
  const group = await foundGroup(await openPerson(groupOf));
  const membership = await addMember(group, member, GroupMemberRole.Writer);
  const atCarl = await joinGroup(group, carl, GroupMemberRole.Writer);
  await GroupMembers(atCarl).save(membership);
}

/** Carl knows Bob through a group alone. */
async function knownThroughGroup() {
  const carl = await openPerson('Carl');
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  await showIn('Ann', bob, carl);
  const keyAtCarl = async () => (await Users(carl.personal).get(bob.userId))?.publicKey;
  // The tests rest on this: with a row of Carl's own, a new key would be adopted directly and the
  // group path never tried.
  assert.equal(await keyAtCarl(), undefined);
  return { carl, bob, keyAtCarl };
}

function answerWith(identity: Identity): () => number {
  let count = 0;
  setAnchorFetcher(async () => {
    count++;
    return listing(identity);
  });
  return () => count;
}

test("a fellow member's new key is taken over, and their anchors are spared from then on", async () => {
  const { carl, bob, keyAtCarl } = await knownThroughGroup();
  const next = rotated(bob);
  const asked = answerWith(next);
  await learnPresentKey(carl.personal, newIdentity().userId);
  assert.equal(asked(), 0, 'a stranger');
  // The first call stores its question before it waits, so the other 19 share its answer. Bob has
  // one anchor, so a count of 1 below means one round, and the later call is still within the
  // minute.
  await Promise.all(Array.from({ length: 20 }, () => learnPresentKey(carl.personal, bob.userId)));
  assert.equal(await keyAtCarl(), next.keys.publicKey);
  await learnPresentKey(carl.personal, bob.userId);
  assert.equal(asked(), 1);
});

test('somebody whom two groups know under different keys is noted under neither', async () => {
  const { carl, bob, keyAtCarl } = await knownThroughGroup();
  const rival = anchored(newIdentity('Bob', bob.userId), anchorAt('rival'));
  await showIn('Mallory', rival, carl);
  // Against the rival's row this hand-over would be confirmed, so it takes the check for a dispute
  // between the groups to keep it out.
  answerWith(rotated(rival));
  await learnPresentKey(carl.personal, bob.userId);
  assert.equal(await keyAtCarl(), undefined);
});

test('a key without a hand-over is not noted for somebody whom only a group knows', async () => {
  const { carl, bob, keyAtCarl } = await knownThroughGroup();
  // Without a delay the recovery is accepted at once, so what still stops it is the condition that
  // the state be `confirmed-rotation`.
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  answerWith(newIdentity('Bob', bob.userId));
  await learnPresentKey(carl.personal, bob.userId);
  assert.equal(await keyAtCarl(), undefined);
});

test("a fellow member's recovery is announced, and the key counts once a person accepts it", async () => {
  const { carl, bob } = await knownThroughGroup();
  const recovered = newIdentity('Bob', bob.userId);
  answerWith(recovered);
  // Announcing needs a row that can take the new key, so Bob is noted with the key the group
  // knows.
  await learnPresentKey(carl.personal, bob.userId);
  const notices = await recoveryNoticesOf(carl.userContext).loadingPromise;
  assert.equal(notices()[0]?.pendingPublicKey, recovered.keys.publicKey);
  const keyOnRecord = async () => (await findUserOnRecord(carl.personal, bob.userId))?.publicKey;
  assert.equal(await keyOnRecord(), bob.keys.publicKey);
  await acceptRecovery(carl.personal, bob.userId, recovered.keys.publicKey);
  assert.equal(await keyOnRecord(), recovered.keys.publicKey);
});
