import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { eventually } from '../../test/support/eventually';
import { newIdentity, openPerson } from '../../test/support/people';
import { announceKeyNews } from './key-news';

test('somebody whose anchor lists key after key hides nobody else from the user', async () => {
  const { userContext, keys } = await openPerson('Carl');
  const toldTitles: string[] = [];
  const stop = announceKeyNews(userContext, keys.publicKey, {
    notify: async ({ title }) => toldTitles.push(title),
    retract: async () => 0,
  });
  const now = new Date().toISOString();
  const noticeOf = (userId: string, pendingPublicKey: string) => ({
    ...{ userId, pendingPublicKey, recordPublicKey: 'known', firstSeenAt: now, readyAt: now },
    ...{ contested: false, own: false },
  });
  const [mallory, bob] = [newIdentity(), newIdentity()];
  const many = Array.from({ length: 50 }, (_, index) => noticeOf(mallory.userId, `key ${index}`));
  recoveryNoticesOf(userContext)([...many, noticeOf(bob.userId, "Bob's key")]);
  await eventually(() => assert.ok(toldTitles.includes(`${bob.userId} has a new key`)));
  await stop();
  assert.ok(toldTitles.length < 10);
});
