import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { signObjectWithSecretKey } from '../../sdk/crypto/signatures';
import { Devices, deviceOwnerStatement } from '../../sdk/data/devices/devices';
import { removeGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMembers } from '../../sdk/data/groups/members';
import { setUserTrustLevel, UserTrustLevels } from '../../sdk/data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { approveJoiner } from '../../test/support/approve-joiner';
import { eventually } from '../../test/support/eventually';
import { askByLink, inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { StoreDirectory } from '../net/store-directory';
import { approveRequest } from './approving';
import { inviteIdOf } from './invite-rows';
import { issueGroupLink } from './links';
import { applyMessage } from './receiving';

const { None, Reader, Writer, Admin, Founder } = GroupMemberRole;

/** Ben, an Admin, has invited Dan to Ann's group. */
async function inviteByBen() {
  const [ann, ben, dan] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Dan')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const bens = await joinGroup(group, ben, Admin);
  await addMember(bens, dan, Writer);
  const context = inviteContextOf(ben);
  const nonce = newInviteNonce();
  const { userId, keys } = dan;
  const by = { userId, publicKey: keys.publicKey, publicBoxKey: keys.publicBoxKey };
  const invite = await context.rows.add({
    ...{ inviteId: inviteIdOf.issued(nonce), nonce, groupId, role: Writer, epoch: 0 },
    ...{ direction: 'out', type: 'group', mode: 'direct', counterpart: by },
    expiresAt: new Date(Date.now() + 60_000),
  });
  const accepted = {
    kind: 'invite-accepted',
    inviteNonce: nonce,
    by,
  } as const;
  const box = { contents: 'a', nonce: 'a', fromPublicKey: '' };
  /** Ann says so, and Ben's device hears it. */
  const say = async (about: typeof dan, store: DataContext, role: GroupMemberRole) => {
    const { groupMemberId } = (await GroupMembers(store).findOne({ userId: about.userId }))!;
    const signedAt = Date.now() + 5000;
    const said = signedMembership(groupId, ann, about, role, { groupMemberId, signedAt });
    await GroupMembers(store).save(said);
  };
  return {
    ...{ ann, ben, bens, context, dan, invite, say },
    accept: (byDeviceId = newid()) =>
      applyMessage(context, { message: { ...accepted, byDeviceId }, sender: by, box }),
    statusOf: async () => (await context.rows.get(invite.inviteId))?.status,
  };
}

test('whoever lets somebody in dials the device from which they have written, unless another member has signed for it', async (t) => {
  const { accept, ann, ben, bens, context, dan } = await inviteByBen();
  const directory = new StoreDirectory(ben.userContext, context.localDevice);
  t.after(() => directory.dispose());
  const ownersOf = async (deviceId: string) => {
    const devices = (await directory.listStores()).flatMap((store) => store.devices);
    return devices.filter((device) => device.deviceId === deviceId).map(({ userId }) => userId);
  };
  const [annsDevice, dansDevice, evesDevice] = [newid(), newid(), newid()];
  const claim = { deviceId: annsDevice, userId: ann.userId };
  const { signature } = signObjectWithSecretKey(deviceOwnerStatement(claim), ann.keys.secretKey);
  const seen = { firstSeen: new Date(), lastSeen: new Date(), trustLevel: TrustLevel.NewDevice };
  await Devices(bens).save({ ...claim, ...seen, ownerSignature: signature });
  await accept(annsDevice);
  assert.deepEqual(await ownersOf(annsDevice), [ann.userId]);
  await accept(dansDevice);
  await eventually(async () => assert.deepEqual(await ownersOf(dansDevice), [dan.userId]));

  const { dataContextId: groupId } = await foundGroup(ben);
  const terms = { groupId, role: Reader, mode: 'open', uses: 1 } as const;
  const { token } = await issueGroupLink(context, terms);
  const eve = newIdentity('Eve');
  await askByLink(context, token, eve, evesDevice);
  await eventually(async () => assert.deepEqual(await ownersOf(evesDevice), [eve.userId]));
});

test('nobody reads that their invite was revoked because its sender hears no more of the group', async () => {
  for (const event of [
    'has put it away',
    'is out',
    'has yet to hear that they are invited back',
    'has removed them',
  ] as const) {
    const { accept, ben, bens, context, dan, invite, say, statusOf } = await inviteByBen();
    if (event === 'has put it away') await removeGroup(ben.userContext, bens.dataContextId);
    else await say(event === 'is out' ? ben : dan, bens, None);
    if (event === 'has yet to hear that they are invited back') {
      await context.rows.change(invite, { createdAt: new Date(Date.now() + 10_000) }, ASKED);
    }
    const isRemoved = event === 'has removed them';
    assert.equal((await accept()).reply !== undefined, isRemoved, event);
    assert.equal(await statusOf(), isRemoved ? 'revoked' : 'accepted', event);
  }
});

test('a request to join a group that the user has put away says how to approve it', async () => {
  const ann = await openPerson('Ann');
  const { dataContextId: groupId } = await foundGroup(ann, 'Club');
  const context = inviteContextOf(ann);
  const terms = { groupId, role: Reader, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  await removeGroup(ann.userContext, groupId);
  const request = await context.rows.get(await askByLink(context, token, newIdentity('Eve')));
  assert.match(request?.note ?? '', /^You have removed Club from your groups\. Restore it/);
});

test('an open link lets nobody in as the founder under a recovered key, which may be a thief, until an Admin says so', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const { dataContextId: groupId } = await foundGroup(ann);
  const approval = await approveJoiner(ann.userContext, {
    ...{ groupId, role: Admin, joiner: { userId: ben.userId, ...ben.keys } },
    ...{ approverKeys: ann.keys, approverDeviceId: newid() },
  });
  await withSecretsOf(ben, () => importGroupApproval(ben.userContext, approval, ben.keys));
  const members = GroupMembers(ben.userContext.getDataContext(groupId));
  const context = inviteContextOf(ben);
  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  const recovered = newIdentity('Ann', ann.userId);
  await writeResolvedUserKey(ben.personal, recovered.user); // as once the anchors have confirmed it
  const requestId = await askByLink(context, token, recovered);
  const request = (await context.rows.get(requestId))!;
  assert.match(request.note ?? '', /^Ann has another key now/);
  assert.equal(await members.roleOf(ann.userId), Founder);

  await approveRequest(context, request);
  assert.equal(await members.roleOf(ann.userId), Writer);
});

test('whoever asks under a user id that a contact has taken since is approved once the user does what they read', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const context = inviteContextOf(ann);
  const terms = { groupId: group.dataContextId, role: Reader, mode: 'approve', uses: 1 } as const;
  const { token } = await issueGroupLink(context, terms);
  const ben = newIdentity('Ben');
  const request = (await context.rows.get(await askByLink(context, token, ben)))!;
  const eve = newIdentity('Eve', ben.userId);
  await Users(ann.personal).save({ ...eve.user });
  await setUserTrustLevel(eve.userId, TrustLevel.Known, ann.personal);
  const advice = /another key than the one on record for "Eve".*, delete that person under People/;
  await assert.rejects(approveRequest(context, request), advice);

  await UserTrustLevels(ann.personal).delete(eve.userId);
  await Users(ann.personal).delete(eve.userId);
  await approveRequest(context, request);
  assert.equal(await GroupMembers(group).roleOf(ben.userId), Reader);
});

test('an invite is put to the user unless they distrust its sender', async () => {
  const [ann, tom] = [await openPerson('Ann'), await openPerson('Tom')];
  const approval = await approveJoiner(tom.userContext, {
    ...{ groupId: (await foundGroup(tom)).dataContextId, role: Reader },
    ...{ joiner: { userId: ann.userId, ...ann.keys } },
    ...{ approverKeys: tom.keys, approverDeviceId: newid() },
  });
  const context = inviteContextOf(ann);
  const { publicKey, publicBoxKey } = tom.keys;
  const sender = { userId: tom.userId, publicKey, publicBoxKey };
  const box = { contents: 'a', nonce: 'a', fromPublicKey: publicBoxKey };
  for (const level of [TrustLevel.Untrusted, TrustLevel.Unknown]) {
    await setUserTrustLevel(tom.userId, level, ann.personal);
    const message = { ...approval, inviteNonce: newInviteNonce() };
    await applyMessage(context, { message, sender, box });
    assert.equal(await context.rows.table.count(), level === TrustLevel.Unknown ? 1 : 0);
  }
});
