/*
 * These tests cover a member's profile that brings a new key while the anchors who could confirm
 * it stay silent. Each of them plays the anchors through setAnchorFetcher, delivers the profile
 * from a device that still has the old key, and looks at what the store holds and which key Users
 * shows. The change is held at first and takes effect only after a listing has named the new key.
 * Along the way they bound how often the anchors are asked and check that other people's changes
 * keep flowing.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { KeyResolutions } from '../../sdk/data/key-resolutions';
import { Users } from '../../sdk/data/users/users';
import { type AnchorOutcome, setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { eventually } from '../../test/support/eventually';
import { openGroupStore } from '../../test/support/group-store';
import { notesMetaData } from '../../test/support/notes-table';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
} from '../../test/support/people';
import { converge, forgeChange } from '../../test/support/synced-stores';

const { Reader, Writer } = GroupMemberRole;

// The fetcher is shared by the whole module, so one left behind would answer for the next test.
afterEach(() => setAnchorFetcher(undefined));

const profileOf = ({ userId, user }: Identity, madeAt?: number) =>
  forgeChange({ tableName: 'Users', recordId: userId, value: user }, madeAt);

test('a profile that is held for the anchors outlives a restart, and counts once they answer', async (t) => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  await addMember(group, bob, Writer);
  const next = rotated(bob);
  const store = await openGroupStore(ann, group.dataContextId);
  await store.receive([profileOf(next)], { userId: bob.userId, publicKey: bob.keys.publicKey });
  assert.equal(store.changes('held', 'Users').length, 1);
  const [waiting] = await store.sync.recovery.list();
  assert.equal(waiting?.status, 'retrying');

  // The answer that none of them gave counts for a minute.
  const resolutions = KeyResolutions(ann.personal);
  // The record is written in the background, so it may not be there yet; assert.fail throws, which
  // makes eventually try again.
  const unanswered = await eventually(async () => (await resolutions.findOne()) ?? assert.fail());
  await resolutions.save({ ...unanswered, cacheSeconds: 0 });
  // The original is bound before the mock replaces it, or the mock would call itself without end.
  const now = performance.now.bind(performance);
  t.mock.method(performance, 'now', () => now() + 60_000);
  // The first store lets go before the fetcher can answer, so only the restarted one can take the
  // profile, and only from what was kept on disk.
  await store.sync.dispose();
  setAnchorFetcher(async () => listing(next));
  const restarted = await openGroupStore(ann, group.dataContextId);
  await eventually(async () => {
    assert.equal((await Users(group).get(bob.userId))?.publicKey, next.keys.publicKey);
    assert.deepEqual(await restarted.sync.recovery.list(), []);
  });
});

test('silent anchors are asked about each list that is held, not again at every arrival', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  await addMember(group, bob, Writer);
  const store = await openGroupStore(ann, group.dataContextId);
  const startedAt = Date.now();
  let questionCount = 0;
  setAnchorFetcher(async () => {
    questionCount++;
    return { outcome: 'abstain' };
  });
  for (let index = 1; index <= 10; index++) {
    const sender = { userId: bob.userId, publicKey: bob.keys.publicKey, deviceId: newid() };
    const next = anchored(bob, anchorAt(`next-${index}`));
    await store.receive([profileOf(next, startedAt + 100 * index)], sender); // later than the last, on a fast computer too
    // Each round waits for its own two questions, so after the third arrival at least 6 have been
    // asked before the fourth is sent.
    await eventually(() => assert.ok(questionCount >= 2 * index)); // the old anchor, and the next
  }
  // The loop only sets a lower bound. The exact total, 10 lists with 2 questions each, fails if a
  // later arrival asks again about an earlier list.
  assert.equal(questionCount, 20);
});

for (const [name, role] of Object.entries({ Reader, Writer })) {
  test(`a ${name} whose anchors never answer holds up nobody, and counts under a new key once they do`, async () => {
    const ann = await openPerson('Ann');
    const group = await foundGroup(ann);
    const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
    await addMember(group, bob, role);
    const carol = await openPerson('Carol');
    const [a, c] = [
      await openGroupStore(ann, group.dataContextId),
      await openGroupStore(carol, (await joinGroup(group, carol, Writer)).dataContextId),
    ];
    await converge(a, c);

    // Questions stay open until the test calls the collected functions, which stands for anchors
    // that never answer.
    const answers: ((answer: AnchorOutcome) => void)[] = [];
    setAnchorFetcher(() => new Promise((answer) => answers.push(answer)));
    const next = rotated(bob);
    const sender = { userId: bob.userId, publicKey: bob.keys.publicKey, deviceId: newid() };
    // Fifty other keys for the same user id compete with the real one, so the single delivery
    // below carries 51 profiles.
    const madeUp = Array.from({ length: 50 }, () => newIdentity('Bob', bob.userId));
    await a.receive(
      [next, ...madeUp].map((profile) => profileOf(profile)),
      sender,
    );
    await (await c.table(notesMetaData())).save({ noteId: newid(), title: 'on time' });
    // This pull has to complete while every question is still open; a pull that waited for the
    // anchors would hang here.
    await a.pullFrom(c);
    assert.equal(await (await a.table(notesMetaData())).count(), 1);
    assert.ok(answers.length > 0 && answers.length <= 10, `${answers.length} were asked at once`);
    assert.equal((await Users(group).get(bob.userId))?.publicKey, bob.keys.publicKey);

    setAnchorFetcher(async () => listing(next, 0));
    // The new fetcher serves later questions only, so those already waiting are answered one by
    // one.
    for (const answer of answers) answer(listing(next, 0));
    await eventually(async () => {
      // A Reader's profile is delivered again at each attempt, whereas a Writer's has to count
      // from the one delivery above.
      if (role === Reader) await a.receive([profileOf(next)], sender);
      assert.equal((await Users(group).get(bob.userId))?.publicKey, next.keys.publicKey);
    });
  });
}
