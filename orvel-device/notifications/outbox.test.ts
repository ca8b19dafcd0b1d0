/*
 * Checks what `Outbox` does with copies of notifications that a mailbox has already taken: how
 * many it keeps, and which it offers once the recipient comes under another key. The courier is a
 * fake that posts everything and refuses each direct hand-over, so copies leave the table only
 * through the limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../sdk/data/groups/members';
import { writeResolvedUserKey } from '../../sdk/data/users/users';
import { MAX_LETTERS_OF_SENDER } from '../../sdk/services/mail';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../../test/support/eventually';
import { addMember, foundGroup, newIdentity, openPerson } from '../../test/support/people';
import { NotificationOutbox, Outbox } from './outbox';
import { makeDelivery } from './records';

test('copies of what a mailbox has taken are as many as it keeps, and for nobody who comes under another key', async (t) => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const bob = newIdentity('Bob');
  const membership = await addMember(group, bob, GroupMemberRole.Reader);
  const handedOver = new Set<unknown>();
  let postCount = 0;
  const outbox = new Outbox(ann.userContext, {
    deliver: async () => {
      postCount++;
      return 'posted';
    },
    async handOver(record) {
      handedOver.add('title' in record && record.title);
      return false;
    },
    dial: async () => {},
  });
  t.after(() => outbox.dispose());
  const sender = { groupId: group.dataContextId, fromUserId: ann.userId };
  const send = (title: string) =>
    outbox.send([makeDelivery({ level: 'quiet', title }, sender, bob.userId)]);
  const most = MAX_LETTERS_OF_SENDER;
  // This sends one more than the limit: all are posted, and the last one pushes out the oldest
  // copy, which leaves `most`.
  for (let count = 0; count <= most; count++) await send('for Bob');
  await eventually(() => assert.equal(postCount, most + 1));
  await eventually(async () => assert.equal(await NotificationOutbox(ann.personal).count(), most));

  const other = newIdentity('Bob', bob.userId);
  await writeResolvedUserKey(group, { ...other.user });
  await GroupMembers(group).signAndSave({ ...membership, publicKey: other.keys.publicKey });
  // Hand-over goes oldest first and ends at the first refusal, so if a copy for the old key still
  // qualified, it would turn up here instead of the new one.
  handedOver.clear();
  await send('for the other');
  await eventually(() => assert.deepEqual([...handedOver], ['for the other']));
});
