import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../sdk/data/groups/members';
import { Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { MAX_LETTERS_OF_SENDER } from '../../sdk/services/mail';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../../test/support/eventually';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  rotated,
} from '../../test/support/people';
import { NotificationOutbox, Outbox } from './outbox';
import { makeDelivery } from './records';

test('what a mailbox has taken goes again when its key is lost, not when it was handed over', async (t) => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const bob = newIdentity('Bob');
  const membership = await addMember(group, bob, GroupMemberRole.Reader);
  const posts: string[] = [];
  const keys = new Map<string | undefined, string>([[bob.keys.publicKey, 'first']]);
  const outbox = new Outbox(ann.userContext, {
    async deliver(record, { publicKey }) {
      posts.push(`${'title' in record && record.title} to the ${keys.get(publicKey)} key`);
      return 'posted';
    },
    handOver: async () => false,
    dial: async () => {},
  });
  t.after(() => outbox.dispose());
  const sender = { groupId: group.dataContextId, fromUserId: ann.userId };
  const send = (title: string) =>
    outbox.send([makeDelivery({ level: 'quiet', title }, sender, bob.userId)]);
  const use = async (next: Identity, name: string) => {
    keys.set(next.keys.publicKey, name);
    await writeResolvedUserKey(group, { ...next.user });
  };
  const untilPosted = async (...expected: string[]) => {
    await eventually(() => assert.deepEqual(posts, expected));
    posts.length = 0;
  };

  await send('A');
  await untilPosted('A to the first key');
  await use(rotated(bob), 'second');
  await send('B');
  await untilPosted('B to the second key');

  const recovered = newIdentity('Bob', bob.userId);
  await GroupMembers(group).delete(membership);
  await use(recovered, 'recovered');
  await send('C'); // waits, since he is no member now
  await addMember(group, recovered, GroupMemberRole.Reader);
  outbox.retry(bob.userId);
  await untilPosted(...['A', 'B', 'C'].map((title) => `${title} to the recovered key`));

  // The sender's own new key, after two starts.
  await writeResolvedUserKey(ann.personal, rotated(ann).user);
  for (const expected of [['A', 'B', 'C'], []]) {
    await outbox.resume();
    await untilPosted(...expected.map((title) => `${title} to the recovered key`));
  }

  for (let count = 0; count < MAX_LETTERS_OF_SENDER; count++) await send('D');
  await eventually(() => assert.equal(posts.length, MAX_LETTERS_OF_SENDER));
  await eventually(async () =>
    assert.equal(await NotificationOutbox(ann.personal).count(), MAX_LETTERS_OF_SENDER),
  );
});

test('whom an Admin lets in under the id of somebody known gets nothing that was posted before', async (t) => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const bob = newIdentity('Bob');
  await Users(ann.personal).save({ ...bob.user });
  const membership = await addMember(group, bob, GroupMemberRole.Reader);
  const posts: string[] = [];
  const outbox = new Outbox(ann.userContext, {
    async deliver(record, { publicKey }) {
      posts.push(`${'title' in record && record.title} to ${publicKey}`);
      return 'posted';
    },
    handOver: async () => false,
    dial: async () => {},
  });
  t.after(() => outbox.dispose());
  const sender = { groupId: group.dataContextId, fromUserId: ann.userId };
  const send = async (title: string, { keys: { publicKey } }: Identity) => {
    await outbox.send([makeDelivery({ level: 'quiet', title }, sender, bob.userId)]);
    await eventually(() => assert.equal(posts.at(-1), `${title} to ${publicKey}`));
  };
  await send('A', bob);

  const other = newIdentity('Bob', bob.userId);
  await writeResolvedUserKey(group, { ...other.user });
  await GroupMembers(group).signAndSave({ ...membership, publicKey: other.keys.publicKey });
  await send('B', other);
  assert.equal(posts.length, 2);
  await writeResolvedUserKey(ann.personal, { ...other.user });
  await send('C', other);
  assert.equal(posts.length, 4, 'it was Bob, who has recovered');
});
