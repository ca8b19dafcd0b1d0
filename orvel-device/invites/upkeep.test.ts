/*
 * Checks which role a person ends up with in a group when invites, links, removals and role
 * changes are signed, answered and heard of in different orders. The tests act through the invite
 * context of one person and then read the outcome with roleOf or from the invite's row. Late news
 * is made by handing a store a membership that was signed earlier, or by letting two stores
 * converge only afterwards. The dates in what is signed therefore matter as much as the order of
 * the calls, and short delays or a mocked clock keep them apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { IssuedInvite } from '../../sdk/contracts/system/invites-shape';
import { Devices } from '../../sdk/data/devices/devices';
import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
  membershipOf,
} from '../../sdk/data/groups/members';
import { isOver } from '../../sdk/data/groups/membership';
import type { Invite } from '../../sdk/data/invites';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { confirmJoiner } from '../../sdk/group-approval/confirm-joiner';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import type { GroupInviteMode } from '../../sdk/invites/shapes';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { openGroupStore } from '../../test/support/group-store';
import { askByLink, inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import {
  converge,
  forgeChange,
  membershipChange,
  SyncedStore,
} from '../../test/support/synced-stores';
import { approveRequest } from './approving';
import { inviteDirectly } from './direct-invite';
import { InviteRows, inviteIdOf } from './invite-rows';
import { issueGroupLink } from './links';
import { admit } from './membership';
import { applyMessage } from './receiving';
import { renewInvites } from './renewing';
import { revoke } from './revoking';
import { tidyInvites } from './upkeep';

// Bob's key changes after the role was given. The row still holds his old publicKey while one of
// Ann's stores already has the rotated one, and revoke has to end the membership although the two
// differ.
test('a revoked invite takes its role back, whichever of our stores has heard of a new key since', async () => {
  for (const heardBy of ['this group', 'another group'] as const) {
    const ann = await openPerson('Ann');
    const bob = newIdentity('Bob');
    const { userId } = bob;
    const [group, other] = [await foundGroup(ann), await foundGroup(ann)];
    if (heardBy === 'another group') await addMember(other, bob, GroupMemberRole.Reader);
    else {
      await Users(ann.personal).save({ ...bob.user });
      await setUserTrustLevel(userId, TrustLevel.Known, ann.personal);
    }
    const rows = new InviteRows(ann.userContext);
    const nonce = newInviteNonce();
    const inviteId = inviteIdOf.issued(nonce);
    const groupId = group.dataContextId;
    const { publicKey, publicBoxKey } = bob.keys;
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    const grant = { groupMemberId, groupId, userId, role: GroupMemberRole.Reader, publicKey };
    await Users(group).save({ ...bob.user });
    // The membership is signed with the same nonce that the row below holds, and the row's id is
    // derived from it too. This ties the role to the invite that is revoked.
    await GroupMembers(group).signAndSave(grant, { invite: { id: nonce } });
    const next = { ...rotated(bob).user };
    await writeResolvedUserKey(heardBy === 'this group' ? group : other, next);

    await rows.add({
      inviteId,
      direction: 'out',
      type: 'group',
      mode: 'direct',
      counterpart: { userId, publicKey, publicBoxKey },
      nonce,
      groupId,
      role: GroupMemberRole.Reader,
      epoch: 0,
      expiresAt: new Date(Date.now() + 60_000),
    });
    const context = inviteContextOf(ann);
    await revoke(context, await rows.pending(inviteId));
    const member = await GroupMembers(group).findOne(membershipFilter({ groupId, userId }));
    assert.ok(!member || isOver(member), heardBy);
  }
});

// The decision is signed before the event and arrives after it. Though the event comes later, the
// decision has to win. With 'declined', for instance, Bob has no role once his answer is in, and
// then becomes a Writer by a decision that is older than the answer.
test('what an invite does by itself undoes no decision about the person that has yet to arrive', async () => {
  const before = newIdentity('Ann');
  const ann = await openPerson(rotated(before));
  const context = inviteContextOf(ann);
  const { rows } = context;
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  for (const [event, roleMeanwhile, decidedRole] of [
    ['renewed', Reader, Admin],
    ['renewed', Reader, None],
    ['lowered and renewed', Reader, None],
    ['declined', None, Writer],
    ['asked by an open link', Reader, None],
  ] as const) {
    const group = await foundGroup(ann);
    const a = await openGroupStore(ann, group.dataContextId);
    const bob = newIdentity('Bob');
    await Users(ann.personal).save({ ...bob.user });
    await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
    const { publicKey, publicBoxKey } = bob.keys;
    const sender = { userId: bob.userId, publicKey, publicBoxKey };
    const box = { contents: 'a', nonce: 'a', fromPublicKey: before.keys.publicBoxKey };

    const about = { groupId: group.dataContextId, role: Reader };
    const { token } = await issueGroupLink(context, { ...about, mode: 'open', uses: 'unlimited' });
    const isLowered = event === 'lowered and renewed';
    // In the lowered round the offer is for Writer, and the membership is then signed again as
    // Reader, so the renewal must not bring Writer back.
    const offer = { ...about, userId: bob.userId, ...(isLowered && { role: Writer }) };
    const invite = await inviteDirectly(context, offer);
    const groupMemberId = deterministicGroupMemberId(about.groupId, bob.userId);
    const lowered = { ...about, groupMemberId, userId: bob.userId, publicKey };
    if (isLowered) await GroupMembers(group).signAndSave(lowered, ASKED);
    // The payload names Ann's former box key as its sender, so that renewInvites meets an invite
    // written under a key she has since replaced.
    await rows.change(invite, { payload: box }, ASKED);
    // This date is still ahead when it is taken, and the delay carries the clock past it. If the
    // invite is made at 0 ms, the decision is dated about 10 and the event about 20.
    const signedAt = Date.now() + 10;
    await delay(20);
    const take = (message: InviteMessage) => applyMessage(context, { message, sender, box });
    // The entries are functions, so that only the one chosen by event runs.
    await {
      renewed: () => renewInvites(context),
      'lowered and renewed': () => renewInvites(context),
      declined: () => take({ kind: 'invite-decline', inviteNonce: invite.nonce!, by: sender }),
      'asked by an open link': () =>
        take({ kind: 'group-join-request', token, requester: sender, requesterDeviceId: newid() }),
    }[event]();
    const members = GroupMembers(group);
    assert.equal(await members.roleOf(bob.userId), roleMeanwhile);
    const decided = signedMembership(about.groupId, ann, bob, decidedRole, { signedAt });
    await a.receive([membershipChange(decided)], ann.user);
    assert.equal(await members.roleOf(bob.userId), decidedRole, event);
  }
});

// Running out of time takes no role by itself: the invite expires and Dan is still a Writer. A
// decline that arrives afterwards does count. It turns the expired row into a declined one and
// ends the role.
test('whoever was invited again after a removal stays without an answer if they have worked on in the group', async () => {
  const { None, Writer } = GroupMemberRole;
  const [ann, dan] = [await openPerson('Ann'), await openPerson('Dan')];
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, dan, Writer);
  const [a, d] = [await openGroupStore(ann, groupId), await openGroupStore(dan, groupId)];
  await Users(d.dataContext).save({ ...dan.user });
  await converge(a, d);
  await Users(ann.personal).save({ ...dan.user });
  await setUserTrustLevel(dan.userId, TrustLevel.Known, ann.personal);
  const seen = { firstSeen: new Date(), lastSeen: new Date(), trustLevel: TrustLevel.Known };
  await Devices(ann.personal).save({ deviceId: d.deviceId, userId: dan.userId, ...seen });
  await GroupMembers(group).delete((await GroupMembers(group).findOne({ userId: dan.userId }))!);
  const terms = { groupId, userId: dan.userId, role: Writer };
  const invite = await withSecretsOf(ann, () => inviteDirectly(context, terms));
  await converge(a, d);
  // tidyInvites compares with $lte, so an expiry of this very moment is due even if the clock has
  // not moved on by a millisecond.
  await context.rows.change(invite, { expiresAt: new Date() }, ASKED);
  await tidyInvites(context.rows);
  assert.equal(await GroupMembers(group).roleOf(dan.userId), Writer);

  const { publicKey, publicBoxKey } = dan.keys;
  const sender = { userId: dan.userId, publicKey, publicBoxKey };
  const box = { contents: 'a', nonce: 'a', fromPublicKey: publicBoxKey };
  const late = { kind: 'invite-decline', inviteNonce: invite.nonce!, by: sender } as const;
  await applyMessage(context, { message: late, sender, box }); // it was on its way
  assert.equal(await GroupMembers(group).roleOf(dan.userId), None);
  assert.equal((await context.rows.get(invite.inviteId))?.status, 'declined');
});

// Answers that are not queued go after the plain retention, queued ones after twelve times as
// long. The four cases hold only if the retention is more than 29 days and less than about 33,
// since 400 / 12 is 33.3.
test('an answer waits for somebody who is away for a summer, and other history is forgotten', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  const { rows } = context;
  const group = await foundGroup(ann);
  const about = { groupId: group.dataContextId, role: GroupMemberRole.Writer };
  const { token } = await issueGroupLink(context, { ...about, mode: 'approve', uses: 'unlimited' });
  // Approves a fresh request, dates its resolution back by the given days and tidies. A deleted
  // row gives undefined, so the result tells whether the answer is still there to be sent.
  const remaining = async (deliveryState: Invite['deliveryState'], days: number) => {
    const inviteId = await askByLink(context, token, newIdentity('Bob'));
    const answered = await withSecretsOf(ann, async () =>
      approveRequest(context, await rows.pending(inviteId)),
    );
    const resolvedAt = new Date(Date.now() - days * 86_400_000);
    await rows.change(answered, { deliveryState, resolvedAt }, ASKED);
    await tidyInvites(rows);
    return (await rows.get(inviteId))?.payload !== undefined;
  };
  assert.equal(await remaining('sent', 29), true);
  assert.equal(await remaining('sent', 45), false);
  assert.equal(await remaining('queued', 45), true);
  assert.equal(await remaining('queued', 400), false);
});

// Two offers to Bob are open at once. He takes the link for Writers and leaves the direct invite
// for a Reader unanswered, and neither that invite nor the tidying may pull him down to Reader.
test('whoever comes by an open link keeps its role, though an invite to a lower one waits for them', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann);
  const bob = newIdentity('Bob');
  await Users(ann.personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
  const { Reader, Writer } = GroupMemberRole;
  const about = { groupId: group.dataContextId, role: Writer };
  const { token } = await issueGroupLink(context, { ...about, mode: 'open', uses: 1 });
  await inviteDirectly(context, { ...about, userId: bob.userId, role: Reader });
  await askByLink(context, token, bob);
  await tidyInvites(context.rows);
  assert.equal(await GroupMembers(group).roleOf(bob.userId), Writer);
});

// Three members meet the same link for Writers. Bob was lowered from Admin by hand, so he stays a
// Reader and his request waits for approval. Cat has been a Reader only and is raised. Dan is a
// Writer already, until a removal dated before the link reaches Ann and outweighs his use of it.
test('a link gives nobody back by itself what an Admin has taken away, here or on another device', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  const { rows } = context;
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const a = await openGroupStore(ann, group.dataContextId);
  const members = GroupMembers(group);
  const senderOf = ({ userId, keys: { publicKey, publicBoxKey } }: Identity) => {
    return { userId, publicKey, publicBoxKey };
  };
  const bob = newIdentity('Bob');
  const grant = await addMember(group, bob, Admin);
  await delay(20);
  const joiner = await confirmJoiner(ann.userContext, group.dataContextId, senderOf(bob));
  const about = { groupId: group.dataContextId, role: Reader, inviteNonce: newInviteNonce() };
  // To be let in as a Reader does not lower somebody who is an Admin already.
  await admit(context, { ...about, joiner });
  assert.equal(await members.roleOf(bob.userId), Admin);

  await members.signAndSave({ ...grant, role: Reader });
  assert.equal(await members.roleOf(bob.userId), Reader);

  // An open link for Writers raises whoever has been a Reader only, and asks the user about the others.
  const cat = newIdentity('Cat');
  await addMember(group, cat, Reader);
  const dan = newIdentity('Dan');
  await addMember(group, dan, Writer);
  await delay(20);
  // The pauses on both sides put this date after Dan became a member and before the link was
  // issued, so the removal below is older than his request.
  const removedAt = Date.now();
  await delay(20);
  const terms = { ...about, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  for (const [person, role, mode] of [
    [bob, Reader, 'approve'],
    [cat, Writer, 'open'],
    [dan, Writer, 'open'],
  ] as const) {
    const requestId = await askByLink(context, token, person);
    assert.equal(await members.roleOf(person.userId), role);
    assert.equal((await rows.get(requestId))?.mode, mode);
  }
  // Whoever made the link had yet to hear that another Admin had removed this member.
  const removal = signedMembership(about.groupId, ann, dan, None, { signedAt: removedAt });
  await a.receive([membershipChange(removal)], ann.user);
  assert.equal(await members.roleOf(dan.userId), None);
});

// Links are issued at hours 1 and 2. Cat joins as a Reader at hour 3, and Ann lowers Bob from
// Writer to Reader within that hour. At hours 4 and 5 the laptop handles the link for Writers:
// Bob, who was lowered by hand, stays a Reader, and Cat, who came by a link, is raised.
test('an open link raises no member of whose lower role another device of its maker has heard, and not of the higher', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  // Only Date.now is replaced, so new Date() without arguments still gives the real time. The mock
  // reads hour at each call, and raising hour moves the clock at once.
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  const { Reader, Writer } = GroupMemberRole;
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [a, own] = [
    await openGroupStore(ann, groupId),
    await SyncedStore.open({ user: ann, groupId: null }),
  ];
  const context = inviteContextOf(ann);
  const issue = async (role: GroupMemberRole) => {
    hour++;
    return issueGroupLink(context, { groupId, role, mode: 'open', uses: 'unlimited' });
  };
  const ask = (at: typeof context, { token }: IssuedInvite, guest: Identity) => {
    hour++;
    return askByLink(at, token, guest);
  };
  const [bob, cat] = [newIdentity('Bob'), newIdentity('Cat')];
  const grant = await addMember(group, bob, Writer);
  const [forReaders, forWriters] = [await issue(Reader), await issue(Writer)];
  await ask(context, forReaders, cat);
  await GroupMembers(group).signAndSave({ ...grant, role: Reader });

  // The laptop is the same person with another store id. It issued neither link, and learns from
  // the first device through the store without a group and the store of this group.
  const laptop = await openPerson(ann, { storeId: newid() });
  await converge(own, await SyncedStore.open({ user: laptop, groupId: null }));
  const b = await openGroupStore(laptop, groupId);
  await b.pullFrom(a);
  const roles = () =>
    Promise.all([bob, cat].map(({ userId }) => GroupMembers(b.dataContext).roleOf(userId)));
  assert.deepEqual(await roles(), [Reader, Reader]);
  for (const one of [bob, cat]) await ask(inviteContextOf(laptop), forWriters, one);
  assert.deepEqual(await roles(), [Reader, Writer]);
});

// Ben removes Mo at hour 2, which Ann's store has yet to hear, and Mo signs Eve in as an Admin at
// hour 3. Eve then uses Ann's link for Readers. Once the stores converge, Mo's word falls away and
// what the link signed is left. Had the link confirmed the role it found, Eve would stay an Admin
// on Ann's word.
test('a link signs for no higher role than it gives, which may be the word of a removed Admin', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  const { Reader, Admin } = GroupMemberRole;
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const [mo, eve] = [newIdentity('Mo'), newIdentity('Eve')];
  await joinGroup(group, ben, Admin);
  hour++;
  const grant = await addMember(group, mo, Admin);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  await converge(a, b);
  const terms = { groupId, role: Reader, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  hour++;
  await GroupMembers(b.dataContext).delete(grant.groupMemberId);

  hour++;
  await a.receive([membershipChange(signedMembership(groupId, mo, eve, Admin))], mo.user);
  await askByLink(context, token, eve);
  const roles = () =>
    Promise.all([a, b].map(({ dataContext }) => GroupMembers(dataContext).roleOf(eve.userId)));
  // Shows that Ann's store did take Mo's word for now. Without this, the last check could pass
  // though Eve had never been an Admin.
  assert.equal((await roles())[0], Admin);
  await converge(a, b);
  assert.deepEqual(await roles(), [Reader, Reader]);
});

// What remains depends on the decision a role rests on. Ben's own invite of Bob as a Writer
// outlives the end of Ann's invite as an Admin. Ben's change to Reader carries the decision of
// Ann's invite, so it ends together with that and leaves no role.
test('to take back an invite ends only what it gave', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  const { rows } = context;
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  const members = GroupMembers(group);
  const ben = newIdentity('Ben');
  await addMember(group, ben, Admin);
  const sayByBen = async (...word: [Identity, GroupMemberRole, Partial<GroupMember>]) =>
    a.receive([membershipChange(signedMembership(groupId, ben, ...word))], ben.user);

  // Lets a new Bob in under a nonce of his own and returns the terms of an invite with that nonce.
  // An earlier removal is made before he is admitted. Ben's words come after it, because one needs
  // the decision that the admission made and the other has to arrive late.
  async function admitted(
    form: Pick<Invite, 'direction' | 'mode' | 'parentInviteId'>,
    before?: string,
    role: GroupMemberRole = Writer,
  ) {
    const bob = newIdentity('Bob');
    await Users(ann.personal).save({ ...bob.user });
    await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
    if (before === 'removed') {
      const { groupMemberId } = await addMember(group, bob, Writer);
      await members.delete(groupMemberId);
    }
    const { publicKey, publicBoxKey } = bob.keys;
    const counterpart = { userId: bob.userId, publicKey, publicBoxKey };
    const nonce = newInviteNonce();
    const about = { groupId, role };
    const joiner = await confirmJoiner(ann.userContext, groupId, counterpart);
    await admit(context, { ...about, joiner, inviteNonce: nonce });
    const { decision } = (await membershipOf(group, bob.userId))!;
    if (before === 'changed by another Admin') {
      // The spread keeps the decision of Ann's grant and sets its change to 1, which makes this a
      // change of that grant and no separate grant by Ben.
      await sayByBen(bob, Reader, { decision: { ...decision!, change: 1 } });
    } else if (before === 'invited by another Admin') {
      await sayByBen(bob, Writer, { signedAt: Date.now() - 1000 }); // of which we hear only now
    }
    const expiresAt = new Date(Date.now() + 60_000);
    const terms = {
      ...about,
      ...form,
      type: 'group',
      counterpart,
      nonce,
      epoch: 0,
      expiresAt,
    } as const;
    return { inviteId: newid(), ...terms };
  }
  const box = { contents: 'a', nonce: 'a', fromPublicKey: '' };
  for (const [before, event, roleLeft] of [
    ['invited by another Admin', 'declined', Writer],
    ['invited by another Admin', 'revoked', Writer],
    ['changed by another Admin', 'revoked', None],
    ['removed', 'revoked', None],
    ['removed', 'declined', None],
  ] as const) {
    const invite = await admitted({ direction: 'out', mode: 'direct' }, before, Admin);
    const { counterpart: sender, nonce: inviteNonce } = invite;
    // The random id gives way to the one derived from the nonce, as the decline names the invite
    // by its nonce alone.
    const row = await rows.add({ ...invite, inviteId: inviteIdOf.issued(inviteNonce) });
    const message = { kind: 'invite-decline', inviteNonce, by: sender } as const;
    await {
      revoked: () => revoke(context, row),
      declined: () => applyMessage(context, { message, sender, box }),
    }[event]();
    assert.equal(await members.roleOf(sender.userId), roleLeft, `${before}, ${event}`);
  }
});

// Ben let Bob in as a Writer five seconds before Ann's invite, and Ann hears of it only after Bob
// has declined. The decline ends just what Ann gave, so Writer remains. If Ann has also removed
// him by hand, that is a newer decision about the person, and he stays out.
test('a declined invite takes no role from whom another Admin had let in, of which we hear later', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  await joinGroup(group, ben, Admin);
  const b = await openGroupStore(ben, groupId);
  await converge(a, b);
  const members = GroupMembers(group);
  for (const [isRemoved, roleLeft] of [
    [false, Writer],
    [true, None],
  ] as const) {
    const bob = newIdentity('Bob');
    const signedAt = Date.now() - 5000;
    await GroupMembers(b.dataContext).save(
      signedMembership(groupId, ben, bob, Writer, { signedAt }),
    );
    await Users(ann.personal).save({ ...bob.user });
    await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
    const invite = await inviteDirectly(context, { groupId, userId: bob.userId, role: Reader });
    await delay(5);
    if (isRemoved) await members.delete(deterministicGroupMemberId(groupId, bob.userId), ASKED);
    const { publicKey, publicBoxKey } = bob.keys;
    const sender = { userId: bob.userId, publicKey, publicBoxKey };
    const message = { kind: 'invite-decline', inviteNonce: invite.nonce!, by: sender } as const;
    const box = { contents: 'a', nonce: 'a', fromPublicKey: '' };
    await applyMessage(context, { message, sender, box });
    await a.sync.compactDatabase(Number.POSITIVE_INFINITY); // as if we heard of it weeks later
    await converge(a, b);
    assert.equal(await members.roleOf(bob.userId), roleLeft, `removed by hand: ${isRemoved}`);

    // Ben had given him another role before he heard of the invite.
    const decision = { change: 1, at: signedAt };
    const word = signedMembership(groupId, ben, bob, Reader, { decision });
    await a.receive([membershipChange(word)], ben.user);
    const roleChanged = roleLeft === None ? None : Reader;
    assert.equal(
      await members.roleOf(bob.userId),
      roleChanged,
      `changed, removed by hand: ${isRemoved}`,
    );
  }
});

// Ann's removal must hold against a grant dated a minute ahead of her clock, against the same with
// a grant of her own on top, and against one dated a second ago. In each round a former Admin then
// vouches for Bob as well.
test('whoever is removed stays out, whatever dates others have given what they signed', async () => {
  const [ann, ben, wim] = [await openPerson('Ann'), await openPerson('Ben'), await openPerson()];
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  const members = GroupMembers(group);
  await joinGroup(group, ben, Admin);
  await joinGroup(group, wim, Writer);
  const formerAdmin = newIdentity('Eve');
  await addMember(group, formerAdmin, Admin);
  await members.delete(deterministicGroupMemberId(groupId, formerAdmin.userId));
  // The change comes from Wim, a mere Writer, while the membership in it is signed by somebody
  // else. It takes over the date of the membership, so a false date stands in both.
  const passOn = (value: GroupMember) => {
    const about = { tableName: groupMembersTableName, recordId: value.groupMemberId };
    return a.receive([forgeChange({ ...about, value, createdAt: value.signedAt })], wim.user);
  };
  for (const [isInvitedByUs, aheadMs] of [
    [false, 60_000],
    [true, 60_000],
    [false, -1000],
  ] as const) {
    const bob = newIdentity('Bob');
    const groupMemberId = deterministicGroupMemberId(groupId, bob.userId);
    const signedAt = Date.now() + aheadMs;
    await passOn(signedMembership(groupId, ben, bob, Writer, { signedAt }));
    if (isInvitedByUs) await addMember(group, bob, Writer);
    assert.equal(await members.roleOf(bob.userId), Writer);
    await members.delete(groupMemberId);
    // Taken from the record and not from the clock, so that the former Admin's word is exactly one
    // millisecond older than the removal, whatever date that bears.
    const removedAt = (await members.get(groupMemberId))!.signedAt!;
    await passOn(signedMembership(groupId, formerAdmin, bob, Reader, { signedAt: removedAt - 1 }));
    await tidyInvites(inviteContextOf(ann).rows);
    assert.equal(await members.roleOf(bob.userId), None, `${isInvitedByUs}, ${aheadMs}`);
  }
});

// Both links and Bob's request are older than the removal. After it, a stranger who comes by the
// open link has to wait for approval, since it could be Bob under another name. Ann's approval of
// Bob's own request does bring him back.
test('whoever was removed by another Admin comes back once an Admin approves of it, and under no other name', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  const { None, Reader, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await addMember(group, ben, Admin);
  const members = GroupMembers(group);
  const bob = newIdentity('Bob');
  await Users(ann.personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
  // Issues the link at once but leaves the asking to the returned function, so that a test can
  // place it before or after the removal.
  async function requestBy(guest: Identity, mode: GroupInviteMode) {
    const terms = { groupId, role: Reader, mode, uses: 'unlimited' } as const;
    const { token } = await issueGroupLink(context, terms);
    const deviceId = newid();
    return async () => (await context.rows.get(await askByLink(context, token, guest, deviceId)))!;
  }
  const [ask, askUnderOtherName] = [
    await requestBy(bob, 'approve'),
    await requestBy(newIdentity('Somebody else'), 'open'),
  ];
  // He never answers, and his device brings no profile.
  await inviteDirectly(context, { groupId, userId: bob.userId, role: Reader });
  const request = await ask();
  await delay(5);
  const end = { deleted: true, signedAt: Date.now() };
  await members.save(signedMembership(groupId, ben, bob, None, end));
  assert.equal((await askUnderOtherName()).mode, 'approve');
  assert.equal(await members.roleOf(bob.userId), None);
  await approveRequest(context, request);
  assert.equal(await members.roleOf(bob.userId), Reader);
});

// By the time Ben approves the request, Ann has removed both Bob and him. Only an Admin can bring
// back somebody who was removed, so approveRequest has to reject and advise him to deny the
// request.
test('a former Admin is asked for no second approval of somebody who was removed, as they can give none', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ben);
  const { None, Reader, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const members = GroupMembers(await joinGroup(group, ben, Admin));
  const { token } = await issueGroupLink(context, {
    groupId,
    role: Reader,
    mode: 'approve',
    uses: 'unlimited',
  });
  const bob = newIdentity('Bob');
  const request = (await context.rows.get(await askByLink(context, token, bob)))!;
  await delay(5);
  const end = { deleted: true, signedAt: Date.now() };
  for (const removed of [bob, ben]) {
    await members.save(signedMembership(groupId, ann, removed, None, end));
  }
  await assert.rejects(approveRequest(context, request), /Deny the request, so that they can ask/);
});
