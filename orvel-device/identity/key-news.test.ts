/*
 * Runs `announceKeyNews` on notices written straight into the variable that it follows, and judges
 * it by the titles that come out. One test caps what a single person can cause, the other has a
 * warning withdrawn and raised again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { eventually } from '../../test/support/eventually';
import { ownNotifications } from '../../test/support/inbox';
import { newIdentity, openPerson } from '../../test/support/people';
import { announceKeyNews } from './key-news';

test('somebody whose anchor lists key after key hides nobody else from the user', async () => {
  const { userContext, keys } = await openPerson('Carl');
  const toldTitles: string[] = [];
  const stop = announceKeyNews(userContext, keys.publicKey, {
    notify: async ({ title }) => toldTitles.push(title),
    retract: async () => 0,
  });
  const [mallory, bob] = [newIdentity(), newIdentity()];
  const many = Array.from({ length: 50 }, (_, index) => noticeOf(mallory.userId, `key ${index}`));
  // Bob comes last: of Mallory's 50 notices the hourly allowance lets 3 through, so his is the
  // fourth title.
  recoveryNoticesOf(userContext)([...many, noticeOf(bob.userId, "Bob's key")]);
  await eventually(() => assert.ok(toldTitles.includes(`${bob.userId} has a new key`)));
  await stop();
  assert.ok(toldTitles.length < 10);
});

test('a warning comes back with a key that an anchor shows, drops and shows again', async () => {
  const { userContext, keys, userId } = await openPerson('Ada');
  const notifications = ownNotifications(userContext);
  const stop = announceKeyNews(userContext, keys.publicKey, notifications);
  await recoveryNoticesOf(userContext).loadingPromise;
  // The empty round has to be awaited: it retracts the notice and forgets the key, so that the
  // third round counts as news again. Own notices pass no `userId` on, so they use up no
  // allowance.
  for (const shown of [['key'], [], ['key']]) {
    recoveryNoticesOf(userContext)(shown.map((key) => ({ ...noticeOf(userId, key), own: true })));
    await eventually(async () =>
      assert.equal((await notifications.openTitles()).length, shown.length),
    );
  }
  await stop();
});

function noticeOf(userId: string, pendingPublicKey: string) {
  const now = new Date().toISOString();
  return {
    ...{ userId, pendingPublicKey, recordPublicKey: 'known', firstSeenAt: now, readyAt: now },
    ...{ contested: false, own: false },
  };
}
