/*
 * Checks which notifications a user has open after invites, requests and their own role in a group
 * change, with `announceMembershipNews` running on in-test stores. News reaches it in two ways: as
 * an event while it is subscribed, or through the search that it makes at each start. Several
 * tests therefore write rows first and then start and stop it at once, which stands for one run of
 * the program. Stopping waits for the search and for the queued steps, so titles read after it are
 * final. Where it goes on running, the titles are polled with `eventually`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers, membershipFilter } from '../../sdk/data/groups/members';
import { type Invite, Invites } from '../../sdk/data/invites';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { damageStore } from '../../test/support/database';
import { eventually } from '../../test/support/eventually';
import { openGroupStore } from '../../test/support/group-store';
import { ownNotifications } from '../../test/support/inbox';
import { askByLink, inviteContextOf } from '../../test/support/invite-context';
import {
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { converge } from '../../test/support/synced-stores';
import { Inbox } from '../notifications/inbox';
import { makeDelivery } from '../notifications/records';
import { approveRequest } from './approving';
import { issueGroupLink } from './links';
import { announceMembershipNews } from './membership-news';

// Both people get the same kind of signed removal, so the differing counts come from
// `followOwnRole` asking the group's authority for the role before it looks at the row.
test('a removal is news to a member, but not to a founder, whose role outlives the row', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const annsStore = await foundGroup(ann);
  const bobsStore = await joinGroup(annsStore, bob, GroupMemberRole.Writer);
  const groupId = annsStore.dataContextId;
  for (const [person, store, expected] of [
    [ann, annsStore, 0],
    [bob, bobsStore, 1],
  ] as const) {
    const notifications = ownNotifications(person.userContext);
    const stop = announceMembershipNews(person.userContext, notifications);
    const members = GroupMembers(store);
    const { userId } = person;
    const stored = await members.findOne(membershipFilter({ groupId, userId }));
    // The removal is signed one millisecond after the stored row, so it is the later of the two
    // even if the clock has not moved on. Without a stored row there is nothing to outdate, and
    // the present time will do.
    const signedAt = stored ? stored.signedAt! + 1 : Date.now();
    const removal = {
      ...signedMembership(groupId, ann, person, GroupMemberRole.None, { signedAt }),
      ...(stored && { groupMemberId: stored.groupMemberId }),
    };
    await members.save(removal);
    // The start's search and this event can both come upon the removal. Both build their key from
    // the same decision, so Bob still ends with one title, not two.
    await members.dataChangedEmitter.emit({ op: 'update', source: 'remote', dataObject: removal });
    // Completes only once the queued steps are done. Counting earlier could find 0 for Bob because
    // nothing had been written yet.
    await stop();
    assert.equal((await notifications.openTitles()).length, expected);
  }
});

test('whoever is let in again, or may write again, no longer reads that it is not so', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const store = await joinGroup(await foundGroup(ann), bob, GroupMemberRole.Writer);
  const groupId = store.dataContextId;
  const members = GroupMembers(store);
  const notifications = ownNotifications(bob.userContext);
  const stop = announceMembershipNews(bob.userContext, notifications);
  // Each round builds on the row that the last one left. The first and third add a title, the
  // second and fourth must take it back through `retractLosses`. The second comes as a local
  // change, so the origin of a membership row must make no difference.
  for (const [role, source, titles] of [
    [GroupMemberRole.None, 'remote', ['You are no longer a member of Group']],
    [GroupMemberRole.Writer, 'local', []],
    [GroupMemberRole.Reader, 'remote', ['You can now only read in Group']],
    [GroupMemberRole.Writer, 'remote', []],
  ] as const) {
    const stored = (await members.findOne(membershipFilter({ groupId, userId: bob.userId })))!;
    const signedAt = stored.signedAt! + 1;
    // A change above 0 is what makes `followOwnRole` speak of a Reader. With 0 the third round
    // would count as an ordinary role and leave no title. The time rises with each round, so no
    // two losses share a key.
    const decision = { change: 1, at: signedAt };
    const change = signedMembership(groupId, ann, bob, role, { signedAt, decision });
    const dataObject = { ...change, groupMemberId: stored.groupMemberId };
    await members.save(dataObject);
    await members.dataChangedEmitter.emit({ op: 'update', source, dataObject });
    // Emitting only queues the step. Waiting here for the titles keeps the next round from
    // changing the row before this one has been told.
    await eventually(async () => assert.deepEqual(await notifications.openTitles(), titles));
  }
  await stop();
});

/** Ann's group with the Admin Ben, and with Dan, who hears of his removal and is invited back by Ben. */
async function groupWithDan() {
  // Each person gets a store of their own for the group, and the three are brought level first.
  // After that, news travels only by the pulls and fetches that a test makes, so a test decides
  // who has heard what.
  const people = [await openPerson('Ann'), await openPerson('Ben'), await openPerson('Dan')];
  const [ann, ben, dan] = people as [Person, Person, Person];
  const group = await foundGroup(ann);
  await joinGroup(group, ben, GroupMemberRole.Admin);
  await joinGroup(group, dan, GroupMemberRole.Writer);
  const open = (person: Person) => openGroupStore(person, group.dataContextId);
  const [a, b, d] = [await open(ann), await open(ben), await open(dan)];
  await converge(a, b, d);
  const notifications = ownNotifications(dan.userContext);
  const loss = ['You are no longer a member of Group'];
  // Ends a membership with a signed row that stays behind, marked as deleted and with the role
  // `None`, instead of dropping it. The others can then learn of the end from it.
  const remove = async ({ userId }: Person) => {
    const member = await GroupMembers(group).findOne({ userId });
    const removal = { ...member!, role: GroupMemberRole.None, deleted: true };
    await GroupMembers(group).signAndSave(removal);
  };
  // Starts a fresh announcer for every step, so each call also repeats the search for earlier
  // news. The order counts: hear the news, let Dan's store settle, then stop, which drains the
  // queue, and only then compare.
  const isToldAfter = async (hear: () => Promise<unknown>, titles: string[]) => {
    const stop = announceMembershipNews(dan.userContext, notifications);
    await hear();
    await d.sync.settle();
    await stop();
    assert.deepEqual(await notifications.openTitles(), titles);
  };
  const hearOfEnd = () => d.sync.fetchEndOfOwnRole(a.asPeerOf(d));
  // Ben signs Dan in again as Writer, and Dan's open loss must vanish once he pulls that row. The
  // grant is returned so that a test can end it later by the invite id `back`.
  const inviteBack = async (status: Invite['status']) => {
    // Ben has to hold the removal before he signs, as he builds the new row from the one that he
    // finds.
    await b.pullFrom(a);
    const member = (await GroupMembers(b.dataContext).findOne({ userId: dan.userId }))!;
    const { deleted: _, ...row } = { ...member, role: GroupMemberRole.Writer };
    const grant = await GroupMembers(b.dataContext).signAndSave(row, { invite: { id: 'back' } });
    await isToldAfter(() => d.pullFrom(b), []);
    const dates = { createdAt: new Date(), expiresAt: new Date() };
    const about = { groupId: group.dataContextId, groupName: 'Group', epoch: 0, ...dates };
    const invite = { inviteId: newid(), direction: 'in', type: 'group', mode: 'direct' } as const;
    // Written while no announcer runs, and with a status other than `pending`, so the next start
    // does not pick the invite up and its title cannot mix with the expected ones.
    await Invites(dan.personal).save({ ...invite, ...about, status });
    return grant;
  };
  const dismissAll = () => new Inbox(dan.userContext).act({ action: 'dismiss', all: true });
  // Each test begins from here: Dan is out, has been told so, and has not dismissed it.
  await remove(dan);
  await isToldAfter(hearOfEnd, loss);
  return { a, b, ben, dan, dismissAll, hearOfEnd, inviteBack, isToldAfter, loss, remove };
}

// The two ends differ in what changes: in the first the grant itself is ended, in the second Ben
// loses the role on which his grant rested, while Dan's row is left alone.
for (const end of ['is revoked', 'was by somebody who is no Admin any more'] as const) {
  test(`whoever has not read that they are out reads it again, once, when an invite back ${end}`, async () => {
    const { a, b, ben, loss, ...rest } = await groupWithDan();
    const { dismissAll, hearOfEnd, inviteBack, isToldAfter, remove } = rest;
    const grant = await inviteBack('revoked');
    if (end === 'is revoked') {
      await GroupMembers(b.dataContext).endInvite(grant, 'back');
      await a.pullFrom(b);
    } else await remove(ben);
    await isToldAfter(hearOfEnd, loss);
    await dismissAll();
    // Nothing new is heard, but the start's search meets the same loss again. Its key has been
    // told before, so it stays silent.
    await isToldAfter(async () => {}, []);
  });
}

test('whoever has read that they are out, and works on by an invite back without answering it, is told when they are removed again', async () => {
  const { a, dan, loss, ...rest } = await groupWithDan();
  const { dismissAll, hearOfEnd, inviteBack, isToldAfter, remove } = rest;
  // Dismissed before the invite back, unlike in the test above, so the second removal has to be
  // told as news of its own.
  await dismissAll();
  await inviteBack('expired');
  // Ann needs Ben's grant before she removes Dan again, or she would be ending the membership that
  // had ended already.
  await a.pullFrom(rest.b);
  await remove(dan);
  await isToldAfter(hearOfEnd, loss);
  await dismissAll();
  await isToldAfter(hearOfEnd, []);
});

test('nobody keeps the user from being told by a notification under the key that the program would take', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const store = await joinGroup(await foundGroup(ann), bob, GroupMemberRole.Writer);
  const groupId = store.dataContextId;
  const dates = { createdAt: new Date(), expiresAt: new Date(Date.now() + 60_000) };
  const about = { type: 'group', mode: 'direct', groupId: newid(), groupName: 'Choir' } as const;
  const invite = { inviteId: newid(), direction: 'in', status: 'pending', epoch: 0 } as const;
  await Invites(bob.personal).save({ ...invite, ...about, ...dates });
  // The invite's key is exactly the one that `followInvite` builds. The other shares the prefix
  // and link by which `retractLosses` finds earlier losses.
  const expected = [
    { key: `removal:${groupId}:9999999999999`, link: `identity/groups/${groupId}` },
    { key: `invite:${invite.inviteId}`, link: 'identity/activity' },
  ];
  // None of these is the source under which the program itself writes, which is the user's own id
  // as group and no package. The first two name the group, and the third has the right group but a
  // package id.
  for (const source of [
    { groupId, fromUserId: newid() },
    { groupId, fromUserId: bob.userId },
    { groupId: bob.userId, fromUserId: bob.userId, sourcePackageId: newid() },
  ]) {
    for (const content of expected) {
      const delivery = makeDelivery({ ...content, level: 'quiet', title: '-' }, source, bob.userId);
      await new Inbox(bob.userContext).add(delivery, {});
    }
  }
  const { groupMemberId } = (await GroupMembers(store).findOne({ userId: bob.userId }))!;
  const removal = signedMembership(groupId, ann, bob, GroupMemberRole.None);
  await GroupMembers(store).save({ ...removal, groupMemberId });
  const notifications = ownNotifications(bob.userContext);
  await announceMembershipNews(bob.userContext, notifications)();
  // The planted notifications all bear the title `-`, so what remains is what the program told:
  // the invite and the removal.
  const told = (await notifications.openTitles()).filter((title) => title !== '-');
  assert.equal(told.length, 2, told.join());
  assert.match(told.join(), /Choir.*no longer a member of Group/);
});

test('an invite that arrived just before the program ended is told at the next start, once, also while a group is damaged', async () => {
  const ann = await openPerson('Ann');
  // The search queues the groups before the invites. A step that fails is caught and logged in
  // `inTurn`, so the invite behind it still gets its turn.
  damageStore(ann, (await foundGroup(ann, 'Damaged')).dataContextId);
  const { userId, keys } = newIdentity('Bob');
  const terms = { type: 'group', mode: 'direct', nonce: newInviteNonce(), epoch: 0 } as const;
  const dates = { createdAt: new Date(), expiresAt: new Date(Date.now() + 60_000) };
  const { publicKey, publicBoxKey } = keys;
  const counterpart = { userId, publicKey, publicBoxKey, displayName: 'Bob' };
  const about = { ...terms, ...dates, counterpart, groupId: newid(), groupName: 'Choir' };
  const invite = { inviteId: newid(), direction: 'in', status: 'pending', ...about } as const;
  await Invites(ann.personal).save(invite);
  const notifications = ownNotifications(ann.userContext);
  // Both starts find the same pending row and build the same `invite:` key, so the second adds
  // nothing and one title remains.
  for (const _start of ['first', 'second']) {
    await announceMembershipNews(ann.userContext, notifications)();
  }
  const titles = await notifications.openTitles();
  assert.equal(titles.length, 1);
  assert.match(titles[0]!, /Bob|Choir/);
});

test('whoever has asked to join is told the answer, once', async () => {
  const bob = await openPerson('Bob');
  const notifications = ownNotifications(bob.userContext);
  const stop = announceMembershipNews(bob.userContext, notifications);
  const dates = { createdAt: new Date(), expiresAt: new Date(Date.now() + 60_000) };
  const about = { type: 'group', direction: 'in', groupName: 'Choir', epoch: 0, ...dates } as const;
  // The `recipientUserId` marks the row as the user's own request. Only such a row gets an
  // `answer:` notification from `followInvite`.
  const request = { inviteId: newid(), recipientUserId: newid(), ...about } as const;
  const told = ['Request to join Choir'];
  for (const [status, titles] of [
    ['pending', []],
    ['declined', told],
    ['declined', []],
  ] as const) {
    await new Inbox(bob.userContext).act({ action: 'dismiss', all: true });
    // Both declined rounds have the same time of resolution, and so the same `answer:` key. That
    // is why the third round, after the dismissal, expects no title.
    const resolvedAt = status === 'pending' ? undefined : dates.createdAt;
    await Invites(bob.personal).save({ ...request, mode: 'approve', status, resolvedAt });
    await eventually(async () => assert.deepEqual(await notifications.openTitles(), titles));
  }
  await stop();
  // An empty list can match in the last round before its step has run. Looking again after the
  // stop shows that nothing came late.
  assert.deepEqual(await notifications.openTitles(), []);
});

test('whoever asks to join again after they were removed is announced again, once', async () => {
  const [ann, bob] = [await openPerson('Ann'), newIdentity('Bob')];
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann);
  const terms = { groupId: group.dataContextId, role: GroupMemberRole.Writer } as const;
  // The link is used twice below, so it must not be spent by the first request.
  const { token } = await issueGroupLink(context, { ...terms, mode: 'approve', uses: 'unlimited' });
  const notifications = ownNotifications(ann.userContext);
  const isTold = async (titles: string[]) => {
    await announceMembershipNews(ann.userContext, notifications)();
    assert.deepEqual(await notifications.openTitles(), titles);
  };
  const request = ['Bob wants to join Group'];

  const inviteId = await askByLink(context, token, bob);
  await isTold(request);
  await withSecretsOf(ann, async () =>
    approveRequest(context, await context.rows.pending(inviteId)),
  );
  // No announcer runs between the calls of `isTold`, so the test takes the notification back
  // itself, as `followInvite` does once a request no longer waits. The source must be the same,
  // Ann's own id.
  await notifications.retract({ key: `invite:${inviteId}` }, { groupId: ann.userId });
  await GroupMembers(group).delete((await GroupMembers(group).findOne({ userId: bob.userId }))!);
  await isTold([]);
  await askByLink(context, token, bob);
  await isTold(request);
  await new Inbox(ann.userContext).act({ action: 'dismiss', all: true });
  // The second request is still pending here, so the search finds it again, and only the key told
  // before keeps it silent.
  await isTold([]);
});
