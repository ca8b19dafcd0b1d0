import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NotifyInput } from '../../sdk/contracts/system/notifications-shape';
import { GroupMembers, membershipFilter } from '../../sdk/data/groups/members';
import { Invites } from '../../sdk/data/invites';
import { Notifications } from '../../sdk/data/notifications/notifications';
import { createInviteToken, newInviteNonce } from '../../sdk/invites/tokens';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../../test/support/eventually';
import {
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../test/support/people';
import { announceMembershipNews } from './membership-news';

test('a removal is news to a member, but not to a founder, whose role outlives the row', async (t) => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const annsStore = await foundGroup(ann);
  const bobsStore = await joinGroup(annsStore, bob, GroupMemberRole.Writer);
  const groupId = annsStore.dataContextId;
  for (const [person, store, expected] of [
    [ann, annsStore, 0],
    [bob, bobsStore, 1],
  ] as const) {
    const notify = t.mock.fn(async () => 1);
    const stop = announceMembershipNews(person.userContext, { notify, retract: async () => 0 });
    const members = GroupMembers(store);
    const { userId } = person;
    const stored = await members.findOne(membershipFilter({ groupId, userId }));
    const removal = {
      ...signedMembership(groupId, ann, person, GroupMemberRole.None),
      ...(stored && { groupMemberId: stored.groupMemberId }),
    };
    await members.save(removal);
    await members.dataChangedEmitter.emit({ op: 'update', source: 'remote', dataObject: removal });
    await stop();
    assert.equal(notify.mock.callCount(), expected);
    // The program may have been killed before it told of it.
    await announceMembershipNews(person.userContext, { notify, retract: async () => 0 })();
    assert.equal(notify.mock.callCount(), 2 * expected);
  }
});

test('whoever is a member under a lost key alone is told that they are out', async (t) => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const store = await joinGroup(await foundGroup(ann), bob, GroupMemberRole.Writer);
  const notify = t.mock.fn(async (_input: NotifyInput) => 1);
  const stop = announceMembershipNews(bob.userContext, { notify, retract: async () => 0 });
  const members = GroupMembers(store);
  const filter = membershipFilter({ groupId: store.dataContextId, userId: bob.userId });
  const { groupMemberId } = (await members.findOne(filter))!;
  // The Admin who had let in his new key has lost the right to, so that an earlier grant counts again.
  const lost = newIdentity('Bob', bob.userId);
  const grant = signedMembership(store.dataContextId, ann, lost, GroupMemberRole.Writer);
  const dataObject = { ...grant, groupMemberId };
  await members.save(dataObject);
  await members.dataChangedEmitter.emit({ op: 'update', source: 'remote', dataObject });
  await stop();
  assert.match(notify.mock.calls[0]?.arguments[0].title ?? '', /no longer a member/);
});

test('whoever is let in again no longer reads that they are out', async (t) => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const store = await joinGroup(await foundGroup(ann), bob, GroupMemberRole.Writer);
  const groupId = store.dataContextId;
  const members = GroupMembers(store);
  const stored = (await members.findOne(membershipFilter({ groupId, userId: bob.userId })))!;
  const notify = t.mock.fn(async ({ level, title, key, link }: NotifyInput) => {
    const about = { groupId: bob.userId, requestedLevel: level, createdAt: new Date() };
    const row = { notificationId: newid(), level, title, key, link, ...about };
    await Notifications(bob.personal).save(row);
    return 1;
  });
  const retract = t.mock.fn(async (_input: { key: string }) => 1);
  const stop = announceMembershipNews(bob.userContext, { notify, retract });
  for (const [role, source] of [
    [GroupMemberRole.None, 'remote'],
    [GroupMemberRole.Writer, 'local'],
  ] as const) {
    const change = signedMembership(groupId, ann, bob, role);
    const dataObject = { ...change, groupMemberId: stored.groupMemberId };
    await members.save(dataObject);
    await members.dataChangedEmitter.emit({ op: 'update', source, dataObject });
    await eventually(() => assert.equal(notify.mock.callCount(), 1));
  }
  await stop();
  const [told, retracted] = [notify, retract].map(({ mock }) => mock.calls[0]?.arguments[0].key);
  assert.match(told ?? '', /^removal:/);
  assert.equal(retracted, told);
});

test('an invite that arrived just before the program ended is told at the next start, once', async (t) => {
  const ann = await openPerson('Ann');
  const { userId, keys } = newIdentity('Bob');
  const terms = { type: 'group', mode: 'direct', nonce: newInviteNonce(), epoch: 0 } as const;
  const dates = { createdAt: new Date(), expiresAt: new Date(Date.now() + 60_000) };
  const { publicKey, publicBoxKey } = keys;
  const counterpart = { userId, publicKey, publicBoxKey, displayName: 'Bob' };
  const about = { ...terms, ...dates, counterpart, groupId: newid(), groupName: 'Choir' };
  const invite = { inviteId: newid(), direction: 'in', status: 'pending', ...about } as const;
  await Invites(ann.personal).save(invite);
  const notify = t.mock.fn(async ({ level, title, key, link }: NotifyInput) => {
    const row = { notificationId: newid(), level, title, key, link, requestedLevel: level };
    await Notifications(ann.personal).save({ ...row, groupId: ann.userId, createdAt: new Date() });
    return 1;
  });
  for (const _start of ['first', 'second']) {
    await announceMembershipNews(ann.userContext, { notify, retract: async () => 0 })();
  }
  const titles = notify.mock.calls.map(({ arguments: [{ title }] }) => title);
  assert.equal(titles.length, 1);
  assert.match(titles[0]!, /Bob|Choir/);
});

test('when two devices have each let in somebody by a link for one, or one by a revoked link, the user is told whom', async (t) => {
  const ann = await openPerson('Ann');
  const { dataContextId: groupId } = await foundGroup(ann, 'Team');
  const invites = Invites(ann.personal);
  const expiresAt = new Date(Date.now() + 60_000);
  const [nonce, linkId] = [newInviteNonce(), newid()];
  const { publicKey, publicBoxKey, secretKey } = ann.keys;
  const token = createInviteToken(
    {
      ...{ type: 'group', expiresAt: expiresAt.toISOString(), nonce, epoch: 0, uses: 1 },
      inviter: { userId: ann.userId, publicKey, publicBoxKey },
      group: { groupId, name: 'Team', publicKey, publicBoxKey, role: 20, mode: 'open' },
    },
    secretKey,
  );
  const terms = { type: 'group', mode: 'open', status: 'accepted', nonce, epoch: 0 } as const;
  const about = { ...terms, groupId, groupName: 'Team', createdAt: new Date(), expiresAt };
  await invites.save({ ...about, inviteId: linkId, direction: 'out', token });
  const notify = t.mock.fn(async (_input: NotifyInput) => 1);

  async function letIn(displayName: string, resolvedAt?: Date) {
    const stop = announceMembershipNews(ann.userContext, { notify, retract: async () => 0 });
    const { userId } = newIdentity();
    const counterpart = { userId, publicKey, publicBoxKey, displayName };
    const request = { inviteId: newid(), parentInviteId: linkId, counterpart, resolvedAt };
    const row = await invites.save({ ...about, ...request, direction: 'in' });
    await invites.dataChangedEmitter.emit({ op: 'insert', source: 'remote', dataObject: row });
    await stop();
  }
  for (const name of ['Cat', 'Bob']) {
    assert.equal(notify.mock.callCount(), 0);
    await letIn(name);
  }
  const resolvedAt = new Date();
  const link = { inviteId: linkId, direction: 'out', token } as const;
  await invites.save({ ...about, ...link, status: 'revoked', resolvedAt });
  await letIn('Dan', new Date(resolvedAt.getTime() + 1));
  const [input] = notify.mock.calls[0]!.arguments;
  assert.match(input.body ?? '', /^Bob and Cat joined Team/);
  assert.equal(input.link, `identity/groups/${groupId}`);
  assert.match(notify.mock.calls.at(-1)?.arguments[0].title ?? '', /^A revoked link let in Dan/);
});
