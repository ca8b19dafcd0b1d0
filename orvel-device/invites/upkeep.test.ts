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
import { KeyResolutions } from '../../sdk/data/key-resolutions';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { confirmJoiner } from '../../sdk/group-approval/build-approval';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import { openInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import type { GroupInviteMode } from '../../sdk/invites/shapes';
import { encodeInviteToken, newInviteNonce } from '../../sdk/invites/tokens';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { approveJoiner } from '../../test/support/approve-joiner';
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
import { acceptLink, approveRequest, declineRow, denyRequest } from './answering';
import { InviteRows, inviteIdOf } from './invite-rows';
import { inviteDirectly, issueGroupLink, revoke } from './issuing';
import { admit } from './membership';
import { applyMessage, openMessage } from './receiving';
import { renewInvites } from './renewing';
import { takeEarlyApprovals, tidyInvites } from './upkeep';

test('an invite for a lost key takes its grant with it, but not that of an Admin for the next key', async () => {
  const ann = await openPerson('Ann');
  const lost = newIdentity('Bob');
  const { userId } = lost;
  const next = newIdentity('Bob', userId);
  await Users(ann.personal).save({ ...next.user });
  const now = new Date().toISOString();
  await KeyResolutions(ann.personal).save({
    resolutionId: newid(),
    userId,
    presentedKey: next.keys.publicKey,
    recordKey: lost.keys.publicKey,
    firstSeenAt: now,
    lastCheckedAt: now,
    state: 'confirmed-recovery',
    successionByRecordKey: false,
    contested: false,
    cacheSeconds: 0,
  });
  const rows = new InviteRows(ann.userContext);
  const { publicKey, publicBoxKey } = lost.keys;
  const role = GroupMemberRole.Reader;
  for (const [grantedKey, isKept] of [
    [publicKey, false],
    [next.keys.publicKey, true],
  ] as const) {
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    const grant = { groupMemberId, groupId, userId, role, publicKey: grantedKey };
    await GroupMembers(group).signAndSave(grant);
    const nonce = newInviteNonce();
    const inviteId = inviteIdOf.issued(nonce);
    const about = { nonce, groupId, role, epoch: 0, expiresAt: new Date(Date.now() + 60_000) };
    const counterpart = { userId, publicKey, publicBoxKey };
    const form = { direction: 'out', type: 'group', mode: 'direct' } as const;
    await rows.add({ inviteId, ...about, ...form, counterpart });
    await tidyInvites(inviteContextOf(ann));
    assert.equal((await rows.table.get(inviteId))?.status, 'expired');
    const member = await GroupMembers(group).findOne(membershipFilter({ groupId, userId }));
    assert.equal(member !== undefined && !isOver(member), isKept);
  }
});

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
    await addMember(group, bob, GroupMemberRole.Reader);
    const next = { ...rotated(bob).user };
    await writeResolvedUserKey(heardBy === 'this group' ? group : other, next);

    const rows = new InviteRows(ann.userContext);
    const nonce = newInviteNonce();
    const inviteId = inviteIdOf.issued(nonce);
    const groupId = group.dataContextId;
    const { publicKey, publicBoxKey } = bob.keys;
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
    const bob = newIdentity('Bob');
    await Users(ann.personal).save({ ...bob.user });
    await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
    const { publicKey, publicBoxKey } = bob.keys;
    const sender = { userId: bob.userId, publicKey, publicBoxKey };
    const box = { contents: 'a', nonce: 'a', fromPublicKey: before.keys.publicBoxKey };

    const about = { groupId: group.dataContextId, role: Reader };
    const { token } = await issueGroupLink(context, { ...about, mode: 'open', uses: 'unlimited' });
    const isLowered = event === 'lowered and renewed';
    const offer = { ...about, userId: bob.userId, ...(isLowered && { role: Writer }) };
    const invite = await inviteDirectly(context, offer);
    const groupMemberId = deterministicGroupMemberId(about.groupId, bob.userId);
    const lowered = { ...about, groupMemberId, userId: bob.userId, publicKey };
    if (isLowered) await GroupMembers(group).signAndSave(lowered, ASKED);
    await rows.change(invite, { payload: box }, ASKED);
    const signedAt = Date.now() + 10;
    await delay(20);
    const take = (message: InviteMessage) => applyMessage(context, { message, sender, box });
    await {
      renewed: () => renewInvites(context),
      'lowered and renewed': () => renewInvites(context),
      declined: () => take({ kind: 'invite-decline', inviteNonce: invite.nonce!, by: sender }),
      'asked by an open link': () =>
        take({ kind: 'group-join-request', token, requester: sender, requesterDeviceId: newid() }),
    }[event]();
    const members = GroupMembers(group);
    assert.equal(await members.roleOf(bob.userId), roleMeanwhile);
    await members.save(signedMembership(about.groupId, ann, bob, decidedRole, { signedAt }));
    assert.equal(await members.roleOf(bob.userId), decidedRole, event);
  }
});

test('whoever was invited again after a removal stays without an answer if they have worked on in the group', async () => {
  const { None, Writer } = GroupMemberRole;
  for (const hasWorkedOn of [true, false]) {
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
    if (hasWorkedOn) await converge(a, d);
    await context.rows.change(invite, { expiresAt: new Date() }, ASKED);
    await tidyInvites(context);
    const role = await GroupMembers(group).roleOf(dan.userId);
    assert.equal(role, hasWorkedOn ? Writer : None);

    const { publicKey, publicBoxKey } = dan.keys;
    const sender = { userId: dan.userId, publicKey, publicBoxKey };
    const box = { contents: 'a', nonce: 'a', fromPublicKey: publicBoxKey };
    const late = { kind: 'invite-decline', inviteNonce: invite.nonce!, by: sender } as const;
    await applyMessage(context, { message: late, sender, box }); // it was on its way
    assert.equal(await GroupMembers(group).roleOf(dan.userId), None);
    assert.equal((await context.rows.get(invite.inviteId))?.status, 'declined');
  }
});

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
  await tidyInvites(context);
  assert.equal(await GroupMembers(group).roleOf(bob.userId), Writer);
});

test('whoever has an invite hears that it is revoked, also while it waits to be sent again under a new key', async () => {
  const before = newIdentity('Ann');
  const ann = await openPerson(rotated(before));
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann);
  const bob = newIdentity('Bob');
  await Users(ann.personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
  const about = { groupId: group.dataContextId, role: GroupMemberRole.Reader };
  const { inviteId, ...invite } = await inviteDirectly(context, { ...about, userId: bob.userId });
  // By this the user's other devices know what it gave, however long it took to write.
  assert.equal((await membershipOf(group, bob.userId))?.signedAt, +invite.createdAt);
  const payload = { contents: 'a', nonce: 'a', fromPublicKey: before.keys.publicBoxKey };
  const sent = { createdAt: new Date(0), deliveryState: 'sent', payload } as const;
  await context.rows.change({ inviteId, ...invite }, sent, ASKED);
  await renewInvites(context);
  const renewed = await context.rows.pending(inviteId);
  assert.equal(renewed.deliveryState, 'queued');
  assert.ok((await revoke(context, renewed)).payload);
});

test('whom the user removes before they have answered an invite hears that it is revoked', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  const { rows } = context;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const members = GroupMembers(group);
  const { None, Reader, Admin } = GroupMemberRole;
  await joinGroup(group, ben, Admin);
  for (const [event, status] of [
    ['removed', 'revoked'],
    ['removed by another Admin', 'pending'], // who may be none any more
    ['blocked', 'pending'],
    ['removed, and invited again on another device', 'pending'],
  ] as const) {
    const bob = newIdentity('Bob');
    const { userId, keys } = bob;
    await Users(ann.personal).save({ ...bob.user });
    await setUserTrustLevel(userId, TrustLevel.Known, ann.personal);
    const invite = await inviteDirectly(context, { groupId, userId, role: Reader });
    const { inviteId, nonce: inviteNonce } = invite;
    await delay(5);
    const grant = (await membershipOf(group, userId))!;
    if (event === 'blocked') await members.signAndSave({ ...grant, role: None });
    else if (event === 'removed by another Admin') {
      const end = { deleted: true, signedAt: Date.now() };
      await members.save(signedMembership(groupId, ben, bob, None, end));
    } else await members.delete(grant.groupMemberId);
    const isOfOther = event === 'removed, and invited again on another device';
    const createdAt = isOfOther ? new Date(Date.now() + 60_000) : invite.createdAt;
    await rows.change(invite, { createdAt, deliveryState: 'sent' }, UNASKED);

    await tidyInvites(context);
    assert.equal((await rows.get(inviteId))?.status, status, event);
    if (status === 'pending') continue;
    // Their yes may have been on its way.
    const { publicKey, publicBoxKey } = keys;
    const by = { userId, publicKey, publicBoxKey };
    const message = { kind: 'invite-accepted', inviteNonce: inviteNonce!, by, byDeviceId: newid() };
    const yes = { message, sender: by, box: { nonce: newid() } } as never;
    for (const box of [
      (await rows.get(inviteId))?.payload,
      (await applyMessage(context, yes)).reply,
    ]) {
      const envelope = { v: 1, to: userId, box: box! } as const;
      const answer = openInviteEnvelope(envelope, { userId, secretKey: keys.secretKey }).message;
      assert.equal(answer.kind, 'invite-decline');
      assert.equal('inviteNonce' in answer && answer.inviteNonce, inviteNonce);
    }
  }
});

test('whom an Admin has invited who leaves before they have answered hears that it is revoked, unless others have let them in', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const { Reader, Writer, Admin, None } = GroupMemberRole;
  const { dataContextId: groupId } = await foundGroup(ann);
  const approval = await approveJoiner(ann.userContext, {
    ...{ groupId, role: Admin, joiner: { userId: ben.userId, ...ben.keys } },
    ...{ approverKeys: ann.keys, approverDeviceId: newid() },
  });
  await withSecretsOf(ben, () => importGroupApproval(ben.userContext, approval, ben.keys));
  const bens = ben.userContext.getDataContext(groupId);
  const members = GroupMembers(bens);
  const context = inviteContextOf(ben);
  const inviteIds: string[] = [];
  for (const isLetInByAnn of [false, true]) {
    const bob = newIdentity('Bob');
    const { userId } = bob;
    await Users(ben.personal).save({ ...bob.user });
    await setUserTrustLevel(userId, TrustLevel.Known, ben.personal);
    inviteIds.push((await inviteDirectly(context, { groupId, userId, role: Reader })).inviteId);
    await delay(5);
    if (isLetInByAnn) await members.save(signedMembership(groupId, ann, bob, Writer));
  }
  const own = (await membershipOf(bens, ben.userId))!;
  await members.signAndSave({ ...own, role: None, deleted: true }, { endsApprovals: true });
  await tidyInvites(context);
  const invites = await Promise.all(inviteIds.map((inviteId) => context.rows.get(inviteId)));
  assert.deepEqual(
    invites.map((invite) => invite?.status),
    ['revoked', 'pending'],
  );
});

test('a link gives nobody back by itself what an Admin has taken away, here or on another device', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  const { rows } = context;
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const senderOf = ({ userId, keys: { publicKey, publicBoxKey } }: Identity) => {
    return { userId, publicKey, publicBoxKey };
  };
  const bob = newIdentity('Bob');
  const grant = await addMember(group, bob, Admin);
  await delay(20);
  const joiner = await confirmJoiner(ann.userContext, group.dataContextId, senderOf(bob));
  const about = { groupId: group.dataContextId, role: Reader, inviteNonce: newInviteNonce() };
  await admit(context, { ...about, joiner });
  assert.equal(await members.roleOf(bob.userId), Admin);

  const signedAt = grant.signedAt! + 10;
  await members.save(signedMembership(about.groupId, ann, bob, Reader, { signedAt }));
  assert.equal(await members.roleOf(bob.userId), Reader);

  // An open link for Writers raises whoever has been a Reader only, and asks the user about the others.
  const cat = newIdentity('Cat');
  await addMember(group, cat, Reader);
  const dan = newIdentity('Dan');
  await addMember(group, dan, Writer);
  await delay(20);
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
  await members.save(signedMembership(about.groupId, ann, dan, None, { signedAt: removedAt }));
  assert.equal(await members.roleOf(dan.userId), None);
});

test('an open link raises no member of whose lower role another device of its maker has heard, and not of the higher', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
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

test('a link signs for no higher role than it gives, which may be the word of a removed Admin', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * 3_600_000);
  const { Reader, Admin } = GroupMemberRole;
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann, { hasFromAdmin: async () => true });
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
  assert.equal((await roles())[0], Admin);
  await converge(a, b);
  assert.deepEqual(await roles(), [Reader, Reader]);
});

test('to take back an invite ends only what it gave, and a grant without its invite bars no way', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  const { rows } = context;
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const members = GroupMembers(group);
  const ben = newIdentity('Ben');
  await addMember(group, ben, Admin);

  async function admitted(
    form: Pick<Invite, 'direction' | 'mode' | 'parentInviteId'>,
    before?: string,
    role: GroupMemberRole = Writer,
  ) {
    const bob = newIdentity('Bob');
    await Users(ann.personal).save({ ...bob.user });
    await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
    const isLetInBefore = before && before !== 'changed by another Admin';
    if (isLetInBefore) {
      if (before !== 'invited by another Admin') await Users(group).save({ ...bob.user });
      const signedAt = Date.now() - 1000;
      await members.save(signedMembership(groupId, ben, bob, Writer, { signedAt }));
    }
    if (before === 'removed') await members.delete(deterministicGroupMemberId(groupId, bob.userId));
    const { publicKey, publicBoxKey } = bob.keys;
    const counterpart = { userId: bob.userId, publicKey, publicBoxKey };
    const nonce = newInviteNonce();
    const about = { groupId, role };
    const joiner = await confirmJoiner(ann.userContext, groupId, counterpart);
    await admit(context, { ...about, joiner, inviteNonce: nonce });
    if (before === 'changed by another Admin') {
      const { signedAt = 0 } = (await members.findOne(membershipFilter({ groupId, ...bob })))!;
      const changedAt = { signedAt: signedAt + 1000 };
      await members.save(signedMembership(groupId, ben, bob, Reader, changedAt));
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
    ['let in by another Admin', 'revoked', Writer],
    ['let in by another Admin', 'declined', Writer],
    ['invited by another Admin', 'expired', Writer],
    ['invited by another Admin', 'revoked', Writer],
    ['changed by another Admin', 'revoked', None],
    ['removed', 'revoked', None],
    ['removed', 'declined', None],
  ] as const) {
    const invite = await admitted({ direction: 'out', mode: 'direct' }, before, Admin);
    const { counterpart: sender, nonce: inviteNonce } = invite;
    const row = await rows.add({ ...invite, inviteId: inviteIdOf.issued(inviteNonce) });
    const message = { kind: 'invite-decline', inviteNonce, by: sender } as const;
    await {
      revoked: () => revoke(context, row),
      declined: () => applyMessage(context, { message, sender, box }),
      expired: async () => {
        await rows.change(row, { expiresAt: new Date(Date.now() - 1) }, UNASKED);
        await tidyInvites(context);
      },
    }[event]();
    assert.equal(await members.roleOf(sender.userId), roleLeft, `${before}, ${event}`);
  }

  const cutShort = await admitted({ direction: 'out', mode: 'direct' });
  const again = { groupId, userId: cutShort.counterpart.userId, role: Writer };
  assert.equal((await inviteDirectly(context, again)).status, 'pending');
  const form = { direction: 'in', mode: 'approve', parentInviteId: newid() } as const;
  const grantedAt = new Date();
  const request = await rows.add({ ...(await admitted(form)), grantedAt });
  await denyRequest(context, request);
  assert.equal(await members.roleOf(request.counterpart!.userId), None);

  for (const role of [Writer, Admin]) {
    const held = await admitted(form); // in the list of members, say
    await denyRequest(context, await rows.add({ ...held, role }));
    assert.equal(await members.roleOf(held.counterpart.userId), Writer);
  }
});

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
    assert.equal(await members.roleOf(bob.userId), None);
    await tidyInvites(context);
    assert.equal(await members.roleOf(bob.userId), roleLeft, `removed by hand: ${isRemoved}`);

    // Ben had given him another role before he heard of the invite.
    const value = signedMembership(groupId, ben, bob, Reader, { signedAt: signedAt + 1000 });
    const about = { tableName: groupMembersTableName, recordId: value.groupMemberId };
    await a.receive([forgeChange({ ...about, value, createdAt: value.signedAt })], ben.user);
    await tidyInvites(context);
    const roleChanged = roleLeft === None ? None : Reader;
    assert.equal(
      await members.roleOf(bob.userId),
      roleChanged,
      `changed, removed by hand: ${isRemoved}`,
    );
  }
});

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
    const removedAt = (await members.get(groupMemberId))!.signedAt!;
    await passOn(signedMembership(groupId, formerAdmin, bob, Reader, { signedAt: removedAt - 1 }));
    await tidyInvites(inviteContextOf(ann));
    assert.equal(await members.roleOf(bob.userId), None, `${isInvitedByUs}, ${aheadMs}`);
  }
});

test('whoever was removed by another Admin comes back by no earlier request, and under no other name', async () => {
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
  await assert.rejects(approveRequest(context, request), /has removed this person\. Approve again/);
  assert.equal(await members.roleOf(bob.userId), None);
  await approveRequest(context, await ask());
  assert.equal(await members.roleOf(bob.userId), Reader);
});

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

test('an open link lets in at once whatever others may have decided unheard, and asks only after a removal', async () => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann, {
    ...{ awakeMs: 0, has: async () => false, hasFromAdmin: async () => false },
  });
  const { rows } = context;
  const group = await foundGroup(ann);
  await addMember(group, newIdentity('Ben'), GroupMemberRole.Admin);
  const about = { groupId: group.dataContextId, role: GroupMemberRole.Reader } as const;
  const { token } = await issueGroupLink(context, { ...about, mode: 'open', uses: 'unlimited' });
  const ask = async (guest: ReturnType<typeof newIdentity>) =>
    rows.get(await askByLink(context, token, guest));
  const eve = newIdentity('Eve');
  assert.equal((await ask(eve))?.status, 'accepted');
  assert.equal(await GroupMembers(group).roleOf(eve.userId), GroupMemberRole.Reader);

  await GroupMembers(group).delete((await GroupMembers(group).findOne({ userId: eve.userId }))!);
  assert.match((await ask(eve))?.note ?? '', /has been in the group before/);
  assert.match((await ask(newIdentity('Guest')))?.note ?? '', /removed after this link was made/);

  await rows.resolve((await rows.get(inviteIdOf.issued(token.nonce)))!, 'revoked', {}, ASKED);
  assert.equal(await ask(newIdentity('Late')), undefined);
});

test('an approval finds a request of which only another device knew, and goes again while its reader is away', async (t) => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  let isHeard = true;
  const anns = inviteContextOf(ann, { has: async () => isHeard });
  const bobs = inviteContextOf(bob);
  const group = await foundGroup(ann);
  const terms = { groupId: group.dataContextId, role: GroupMemberRole.Reader } as const;
  const { token } = await issueGroupLink(anns, { ...terms, mode: 'approve', uses: 'unlimited' });
  const { publicKey, publicBoxKey } = bob.keys;
  const counterpart = { userId: bob.userId, publicKey, publicBoxKey };
  const joiner = await confirmJoiner(ann.userContext, terms.groupId, counterpart);
  const { payload } = await admit(anns, { ...terms, joiner, inviteNonce: token.nonce });

  const envelope = { v: 1, to: bob.userId, box: payload };
  await applyMessage(bobs, await openMessage(bobs, envelope));
  assert.deepEqual(
    (await bobs.rows.table.list()).map(({ mode, status }) => [mode, status]),
    [['direct', 'pending']],
  );
  await acceptLink(bobs, encodeInviteToken(token)); // as the other device has
  await withSecretsOf(bob, () => takeEarlyApprovals(bobs));
  assert.deepEqual(
    (await bobs.rows.table.list()).map(({ mode, status }) => [mode, status]),
    [['approve', 'accepted']],
  );

  const days = (count: number) => new Date(Date.now() + count * 86_400_000);
  const request = await anns.rows.add({
    inviteId: inviteIdOf.request(token.nonce, joiner),
    parentInviteId: inviteIdOf.issued(token.nonce),
    ...{ direction: 'in', type: 'group', mode: 'approve', epoch: 0, ...terms },
    ...{ counterpart, nonce: token.nonce, expiresAt: days(7) },
  });
  await anns.rows.resolve(request, 'accepted', { payload, deliveryState: 'sent' }, ASKED);
  const stateAfter = async (count: number) => {
    t.mock.timers.enable({ apis: ['Date'], now: days(count).getTime() });
    await tidyInvites(anns);
    const row = await anns.rows.table.get(request.inviteId);
    if (row?.deliveryState === 'queued')
      await anns.rows.change(row, { deliveryState: 'sent' }, ASKED);
    t.mock.timers.reset();
    return row?.deliveryState;
  };
  assert.deepEqual(
    [await stateAfter(29), await stateAfter(31), await stateAfter(32), await stateAfter(62)],
    ['sent', 'queued', 'sent', 'queued'],
  );
  isHeard = false; // another device may have removed him, and this one's clock may be ahead
  assert.equal(await stateAfter(93), 'sent');
  await addMember(group, bob, GroupMemberRole.Reader); // with his profile
  assert.equal(await stateAfter(93), 'sent');
  isHeard = true;
  assert.equal(await stateAfter(93), undefined);
});

test('whoever has said yes but not come stays when another invite runs out a month later', async (t) => {
  const ann = await openPerson('Ann');
  let isHeard = true;
  const context = inviteContextOf(ann, { has: async () => isHeard });
  const group = await foundGroup(ann);
  const bob = newIdentity('Bob');
  await Users(ann.personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
  const about = { groupId: group.dataContextId, role: GroupMemberRole.Reader };
  const accepted = await inviteDirectly(context, { ...about, userId: bob.userId });
  const { publicKey, publicBoxKey } = bob.keys;
  const sender = { userId: bob.userId, publicKey, publicBoxKey };
  const answer = { inviteNonce: accepted.nonce!, by: sender, byDeviceId: newid() };
  const message = { kind: 'invite-accepted', ...answer } as const;
  await applyMessage(context, { message, sender, box: { nonce: newid() } as never });
  // Another of her devices had invited him too, before it heard of that.
  const nonce = newInviteNonce();
  const { inviteId: _first, status: _accepted, ...terms } = accepted;
  await context.rows.add({ ...terms, nonce, inviteId: inviteIdOf.issued(nonce) });
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 31 * 86_400_000 });
  for (isHeard of [false, true]) {
    await tidyInvites(context);
    const status = isHeard ? 'expired' : 'pending'; // for they may have answered another device
    assert.equal((await context.rows.get(inviteIdOf.issued(nonce)))?.status, status);
  }
  assert.equal(await GroupMembers(group).roleOf(bob.userId), about.role);
});

test('whoever is in a group declines an invite so that no version takes it for the end of their membership', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const [anns, bobs] = [inviteContextOf(ann), inviteContextOf(bob)];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, bob, GroupMemberRole.Writer);
  const { publicKey, publicBoxKey } = bob.keys;
  const sender = { userId: bob.userId, publicKey, publicBoxKey };
  const joiner = await confirmJoiner(ann.userContext, groupId, sender);
  const { userId, keys } = ann;
  const offer = async () => {
    const about = { groupId, role: GroupMemberRole.Reader };
    const nonce = newInviteNonce();
    const { payload } = await admit(anns, { ...about, joiner, inviteNonce: nonce });
    const terms = { direction: 'in', type: 'group', mode: 'direct', epoch: 0 } as const;
    return bobs.rows.add({
      ...{ ...about, ...terms, payload, nonce, inviteId: newid() },
      counterpart: { userId, publicKey: keys.publicKey, publicBoxKey: keys.publicBoxKey },
      expiresAt: new Date(Date.now() + 60_000),
    });
  };
  const answerTo = async (row: Invite) => {
    const { payload } = await declineRow(bobs, row);
    const envelope = { v: 1, to: userId, box: payload! } as const;
    const { message } = openInviteEnvelope(envelope, { userId, secretKey: keys.secretKey });
    return [message.kind, 'groupId' in message && message.groupId];
  };
  const [first, second] = [await offer(), await offer()];
  await delay(5);
  await bobs.rows.resolve(first, 'accepted', {}, ASKED);
  assert.deepEqual(await answerTo(second), ['invite-accepted', groupId]);
  await delay(5);
  // He may have been removed before this one, though his device still has the group. Only earlier versions take it for
  // a yes.
  assert.deepEqual(await answerTo(await offer()), ['invite-accepted', bob.userId]);
});
