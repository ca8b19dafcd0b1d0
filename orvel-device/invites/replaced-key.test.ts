/*
 * Plays through what becomes of roles, and of a contact, when somebody uses a new key or a device
 * has yet to hear what another Admin decided. Most tests open Ann's and Ben's stores of one group
 * and let them drift apart by holding back a sync. Only then is a link or an invite used, after
 * which the stores are synced and the roles compared. What the anchors answer is set by one hook
 * that outlives a test, so each test clears it when it ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { GroupMembers } from '../../sdk/data/groups/members';
import { resignGroupAuthority } from '../../sdk/data/groups/re-sign';
import { isContact } from '../../sdk/data/users/contacts';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { eventually } from '../../test/support/eventually';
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
} from '../../test/support/people';
import { converge } from '../../test/support/synced-stores';
import { acceptRow } from './accepting';
import { approveRequest } from './approving';
import { inviteDirectly } from './direct-invite';
import { issueGroupLink, issueProfileLink } from './links';
import { revoke } from './revoking';
import { tidyInvites } from './upkeep';

test('whom an Admin had removed and let in again stays in when an unheard invite comes to nothing, also once that Admin has a new key', async (t) => {
  const ben = anchored(newIdentity('Ben'), anchorAt('ben'));
  const next = rotated(ben);
  t.after(() => setAnchorFetcher(undefined));
  // Whoever is asked about Ben names his new key from the start, though his device goes on signing
  // with the earlier one until the keys are changed below.
  setAnchorFetcher(async () => listing(next, 0));
  const [ann, bens] = [await openPerson('Ann'), await openPerson(ben)];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, bens, GroupMemberRole.Admin);
  const dan = newIdentity('Dan');
  await addMember(group, dan, GroupMemberRole.Reader);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(bens, groupId)];
  await converge(a, b);
  const atBen = GroupMembers(b.dataContext);
  await atBen.delete(deterministicGroupMemberId(groupId, dan.userId));
  // Ann gets the removal and nothing later. Ben's second grant, as a Writer, stays in his store,
  // so her invite is made by a device that takes Dan for removed.
  await a.pullFrom(b);
  await delay(20); // so that no word seems to be signed by the program after another
  await addMember(b.dataContext, dan, GroupMemberRole.Writer);
  await delay(20);

  const anns = inviteContextOf(ann);
  await Users(ann.personal).save({ ...dan.user });
  await setUserTrustLevel(dan.userId, TrustLevel.Known, ann.personal);
  const terms = { groupId, userId: dan.userId, role: GroupMemberRole.Reader };
  // The invite offers Reader and is revoked at once. It is newer than Ben's grant of Writer, so
  // taking it back must neither leave Reader behind nor count as a removal that outdoes his grant.
  await revoke(anns, await inviteDirectly(anns, terms));
  await writeResolvedUserKey(b.dataContext, { ...next.user });
  // The earlier public key tells whose signatures are meant, and the new secret key signs them
  // anew. Ben's removal of Dan and his later grant both have to survive this.
  const change = { signedByKey: ben.keys.publicKey, secretKey: next.keys.secretKey };
  await resignGroupAuthority(b.dataContext, change);
  // The new key has to come after the spread, or the one that the peer already carries would win.
  const peer = { ...b.asPeerOf(a), publicKey: next.keys.publicKey };
  // Ann's device first asks Ben's anchors about his new key.
  await eventually(async () => {
    // Fetching, settling and tidying are repeated together with the assertion, so that each
    // attempt works on what has arrived by then and not on one early look.
    await a.sync.fetchRekeyedProfile(peer);
    await a.sync.fetchLostGrants(peer);
    await a.sync.settle();
    await tidyInvites(anns.rows);
    assert.equal(await GroupMembers(group).roleOf(dan.userId), GroupMemberRole.Writer);
  });
});

/** Of Ann's, in which Ben is an Admin. */
async function openGroupWithReader(reader: Identity) {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, ben, GroupMemberRole.Admin);
  await addMember(group, reader, GroupMemberRole.Reader);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  // Both stores know the Reader before a test goes on. Whatever Ben does afterwards is known to
  // him alone until the test syncs again.
  await converge(a, b);
  return { a, ann, b, group, groupId };
}

test('a Reader who was removed is not back by the link of an Admin who has yet to hear of it, under whatever key they ask', async (t) => {
  // Only Date is mocked, so real timers still run and the clock moves just when passHour sets it.
  // With an hour between steps, no order depends on milliseconds.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  t.after(() => setAnchorFetcher(undefined));
  const passHour = () => t.mock.timers.setTime(Date.now() + 3_600_000);
  const eve = anchored(newIdentity('Eve'), anchorAt('eve'));
  // The first round asks with the key that the group knows, the second with the one that replaced
  // it. A removal goes by the person, so both must end alike.
  for (const asking of [eve, rotated(eve)]) {
    setAnchorFetcher(async () => listing(asking, 0));
    // Each round has a group of its own, since the one before leaves Eve removed in both stores.
    const { a, ann, b, group, groupId } = await openGroupWithReader(eve);
    passHour();
    await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, eve.userId));
    passHour();
    const anns = inviteContextOf(ann);
    const terms = { groupId, role: GroupMemberRole.Writer, mode: 'approve', uses: 1 } as const;
    // The link is made an hour after the removal, and Ann's approval is later still. The later
    // date alone must not make her decision win, as she had not heard of Ben's.
    const { token } = await issueGroupLink(anns, terms);
    await approveRequest(anns, await anns.rows.pending(await askByLink(anns, token, asking)));
    // This shows that Eve did get in at Ann's. Without it, the None below would also come out if
    // the approval had done nothing.
    assert.equal(await GroupMembers(group).roleOf(eve.userId), GroupMemberRole.Writer);
    await converge(a, b);
    for (const { dataContext } of [a, b])
      assert.equal(await GroupMembers(dataContext).roleOf(eve.userId), GroupMemberRole.None);
  }
});

test('a removed Reader is not back by an open link either if her own site fails one question and answers the next once the removal is heard', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  t.mock.method(console, 'warn', () => {});
  t.after(() => setAnchorFetcher(undefined));
  const passHour = () => t.mock.timers.setTime(Date.now() + 3_600_000);
  // The number says how many questions are answered before one fails. With 1, the first is
  // answered, the second throws, and from the third on Ann's store pulls the removal before the
  // answer is given.
  for (const answeredBefore of [0, 1, 2, 3]) {
    const eve = anchored(newIdentity('Eve'), anchorAt('eve'));
    const next = rotated(eve);
    const { a, ann, b, groupId } = await openGroupWithReader(eve);
    passHour();
    const anns = inviteContextOf(ann);
    const terms = { groupId, role: GroupMemberRole.Writer, mode: 'open', uses: 1 } as const;
    const { token } = await issueGroupLink(anns, terms);
    passHour();
    // Here the link is older than the removal, unlike in the test before, and being open it asks
    // Ann for no approval.
    await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, eve.userId));
    passHour();

    let asked = 0;
    setAnchorFetcher(async () => {
      asked++;
      if (asked === answeredBefore + 1) throw new Error('The site is down');
      if (asked > answeredBefore) await a.pullFrom(b);
      return listing(next, 0);
    });
    // How the request itself ends is left open, as it may differ with the question that failed.
    // What counts is that no store has Eve in the group once they have met.
    await askByLink(anns, token, next);
    await converge(a, b);
    for (const { dataContext } of [a, b])
      assert.equal(await GroupMembers(dataContext).roleOf(eve.userId), GroupMemberRole.None);
  }
});

test('what an Admin has decided stands when they use a link under a new key before their device has brought what they signed anew', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  t.after(() => setAnchorFetcher(undefined));
  const passHour = () => t.mock.timers.setTime(Date.now() + 3_600_000);
  const { None, Reader, Writer, Admin } = GroupMemberRole;
  // One link offers less than Ben has, the other just as much. Neither may lower him, nor cut off
  // what he signed as an Admin.
  for (const role of [Reader, Admin]) {
    const ben = anchored(newIdentity('Ben'), anchorAt('ben'));
    const next = rotated(ben);
    setAnchorFetcher(async () => listing(next, 0));
    const [ann, bens] = [await openPerson('Ann'), await openPerson(ben)];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    await joinGroup(group, bens, Admin);
    const [dan, fay] = [newIdentity('Dan'), newIdentity('Fay')];
    await addMember(group, dan, Reader);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(bens, groupId)];
    await converge(a, b);
    passHour();
    await GroupMembers(b.dataContext).delete(deterministicGroupMemberId(groupId, dan.userId));
    await addMember(b.dataContext, fay, Writer);
    // Ann has both of Ben's decisions before he changes his key, signed with the earlier one. They
    // are what could fall once she takes the new key for his.
    await converge(a, b);
    passHour();
    const assertAllStands = async () => {
      await a.sync.settle();
      const roles = [ben, dan, fay].map(({ userId }) => GroupMembers(group).roleOf(userId));
      // In the order of the list above: Ben is still an Admin, Dan is still out by Ben's removal,
      // and Fay is still a Writer by his grant.
      assert.deepEqual(await Promise.all(roles), [Admin, None, Writer]);
    };

    const anns = inviteContextOf(ann);
    const { token } = await issueGroupLink(anns, { groupId, role, mode: 'approve', uses: 1 });
    // Ben asks with the new key while his own store still holds the earlier one, so nothing signed
    // anew can have reached Ann yet.
    await approveRequest(anns, await anns.rows.pending(await askByLink(anns, token, next)));
    await assertAllStands();

    await writeResolvedUserKey(b.dataContext, { ...next.user });
    const change = { signedByKey: ben.keys.publicKey, secretKey: next.keys.secretKey };
    await resignGroupAuthority(b.dataContext, change);
    await a.sync.pull({ ...b.asPeerOf(a), publicKey: next.keys.publicKey });
    // Makes sure that the new key has arrived, so that the second look at the roles is not just a
    // repetition of the first.
    assert.equal((await Users(group).get(ben.userId))?.publicKey, next.keys.publicKey);
    await assertAllStands();
  }
});

test('nobody becomes a contact by a link that is revoked on another device while their site is asked about their new key', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  const ann = await openPerson('Ann');
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  // Through this group Ann knows Bob by his earlier key. His request below comes with the new one,
  // which is why his anchors have to be asked.
  await addMember(await foundGroup(ann), bob, GroupMemberRole.Reader);
  const anns = inviteContextOf(ann);
  const { token } = await issueProfileLink(anns);
  const [link] = await anns.rows.table.list();
  const { userId, keys, user } = rotated(bob);
  const { publicKey, publicBoxKey } = keys;
  // The request is written as a row by hand, tied to the link by parentInviteId, nonce and epoch.
  // That leaves acceptRow as the one step during which the link can be revoked.
  const request = await anns.rows.add({
    ...{ inviteId: newid(), parentInviteId: link!.inviteId, direction: 'in', type: 'contact' },
    ...{ mode: 'profile', counterpart: { userId, publicKey, publicBoxKey }, nonce: token.nonce },
    ...{ epoch: token.epoch, expiresAt: new Date(token.expiresAt) },
  });
  // The link is revoked inside the answer, after acceptRow has begun and before it learns the key.
  // Checking the link only at the start would miss this.
  setAnchorFetcher(async () => {
    await anns.rows.resolve(link!, 'revoked', {}, ASKED);
    return listing({ userId, keys, user });
  });
  await assert.rejects(acceptRow(anns, request), /revoked/);
  // Asked for the new key, the one that the request carried: the refusal must have come before the
  // contact was written.
  assert.equal(await isContact(ann.personal, { userId, publicKey }), false);
});
