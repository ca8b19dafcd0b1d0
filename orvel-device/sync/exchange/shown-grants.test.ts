/*
 * Checks how a member proves a role to a device that has never heard of whoever granted it, and
 * how one whose granter had lost that right learns that the role is over. Both tests build small
 * groups whose stores converge early and then drift apart, so that each device knows a different
 * part of the membership history. The member's device then asks through `fetchEndOfOwnRole`. The
 * first test also sends forged requests straight to `answer`, to show grants that an honest device
 * would not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers, groupMembersTableName } from '../../../sdk/data/groups/members';
import { signUserObject } from '../../../sdk/data/users/signing';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { openGroupStore } from '../../../test/support/group-store';
import { ownNotifications } from '../../../test/support/inbox';
import {
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  rotated,
  signedMembership,
} from '../../../test/support/people';
import { converge, forgeChange, membershipChange } from '../../../test/support/synced-stores';
import { announceMembershipNews } from '../../invites/membership-news';
import { changesToBytes } from './protocol';

const { None, Writer, Admin } = GroupMemberRole;

test('whoever was let in by an Admin who is gone since shows the grant to others', async () => {
  const [ann, ben, cat] = [
    await openPerson('Ann'),
    await openPerson('Ben'),
    await openPerson('Cat'),
  ];
  const wim = await openPerson('Wim');
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  await joinGroup(group, ben, Admin);
  await joinGroup(group, wim, Writer);
  const [b, w] = [await openGroupStore(ben, groupId), await openGroupStore(wim, groupId)];
  await converge(a, b, w);

  // Nobody hears of the new Admin who lets Cat in. Then that Admin's device is lost.
  const fays = await joinGroup(group, await openPerson('Fay'), Admin);
  await joinGroup(fays, cat, Writer);
  const c = await openGroupStore(cat, groupId);
  // It does not count, but waits in case he comes to have a say.
  await b.receive([membershipChange(signedMembership(groupId, wim, cat, None))], wim.user);
  // Cat shows her own grant, signed by Fay, and Fay's, signed by Ann. Ben's store knows Ann, so
  // the chain holds there although it never heard of Fay.
  await c.sync.fetchEndOfOwnRole(b.asPeerOf(c));
  assert.equal(await GroupMembers(b.dataContext).roleOf(cat.userId), Writer);
  assert.equal(await b.sync.mayRead(c), true);

  // Same key, newer name: `show` goes on sending the old profile, which must not overwrite this
  // one.
  const eve = newIdentity('Eve');
  const renamed = signUserObject({ ...wim.user, name: 'Wim the Second' }, wim.keys.secretKey);
  await Users(b.dataContext).save(renamed);
  // Each call also carries a removal of Wim by the same signer, to prove that showing grants
  // cannot lower another member. `present` differs from `newcomer` only where the key has been
  // replaced since the grant.
  const show = (signer: Identity, newcomer = eve, signedAt = Date.now(), present = newcomer) => {
    const rows = [
      signedMembership(groupId, signer, newcomer, Writer, { signedAt }),
      signedMembership(groupId, signer, wim, None),
    ];
    const tableName = groupMembersTableName;
    const changes = rows.map((value) =>
      forgeChange({ tableName, recordId: value.groupMemberId, value, createdAt: value.signedAt }),
    );
    // The newcomer's own membership has to stay first in `rows`, as its id is the one asked for.
    const { recordId } = changes[0]!;
    const shown = present.userId === wim.userId ? [present] : [wim, present];
    for (const { userId, user } of shown) {
      changes.push(forgeChange({ tableName: 'Users', recordId: userId, value: { ...user } }));
    }
    const request = { tableName, recordId, store: groupId, grants: changesToBytes(changes) };
    return b.sync.answer({ ...c.asPeerOf(b), ...present.user }, 'sync.record', request);
  };
  const held = b.changes('held').length;
  await assert.rejects(show(eve), /not shared with you/);
  for (const signer of [eve, wim]) {
    await show(signer).catch(() => {});
    assert.equal(await GroupMembers(b.dataContext).roleOf(eve.userId), None);
    assert.equal(b.changes('held').length, held);
    assert.equal((await Users(b.dataContext).get(wim.userId))?.name, renamed.name);
  }
  // Kept so that the very same signing time can be shown again after the removal, which must then
  // win over it.
  const letInAt = Date.now();
  await show(ann, eve, letInAt);
  assert.equal(await GroupMembers(b.dataContext).roleOf(wim.userId), Writer);
  await GroupMembers(b.dataContext).delete(
    (await GroupMembers(b.dataContext).findOne({ userId: eve.userId }))!,
  );
  await show(ann, eve, letInAt); // she may read of her removal
  assert.equal(await GroupMembers(b.dataContext).roleOf(eve.userId), None);
  await show(ann); // who has let her in again since, of which nobody else has heard
  assert.equal(await GroupMembers(b.dataContext).roleOf(eve.userId), Writer);

  const isLetIn = ({ user }: Identity) => b.sync.mayRead({ ...c, ...user });
  const wimAnew = newIdentity('Wim', wim.userId); // he has lost his key, and an Admin has let him in again
  assert.equal(await isLetIn(wimAnew), false);
  await show(ann, wimAnew);
  assert.equal(await isLetIn(wimAnew), true);
  const granted = newIdentity('Wim', wim.userId); // and again, and he has replaced that key since
  const wimLatest = rotated(granted);
  // The grant names the earlier key, while the caller presents the later one. Only the shown
  // profile links the two.
  await show(ann, granted, Date.now(), wimLatest);
  assert.equal(await isLetIn(wimLatest), true);
});

// With `true` Ben signs Dan's grant himself. With `false` Ben makes a third person an Admin, who
// signs it, so Ann's device knows neither Dan nor his granter and must trace the chain back to
// Ben.
for (const [granter, isByBen] of Object.entries({
  'an Admin who had been removed by then': true,
  'somebody whom such an Admin had made one': false,
})) {
  test(`whoever was let in by ${granter} hears of it from those who never heard of them`, async () => {
    const people = [await openPerson('Ann'), await openPerson('Ben'), await openPerson('Dan')];
    const [ann, ben, dan] = people as [Person, Person, Person];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const a = await openGroupStore(ann, groupId);
    await joinGroup(group, ben, Admin);
    const b = await openGroupStore(ben, groupId);
    await converge(a, b);
    const { groupMemberId } = (await GroupMembers(group).findOne({ userId: ben.userId }))!;
    await GroupMembers(group).delete(groupMemberId);
    // Ben's device is lost before it hears of that.
    const next = isByBen
      ? b.dataContext
      : await joinGroup(b.dataContext, await openPerson(), Admin);
    await joinGroup(next, dan, Writer);
    const d = await openGroupStore(dan, groupId);
    const inbox = ownNotifications(dan.userContext);
    const stop = announceMembershipNews(dan.userContext, inbox);
    // Ann's store finds that a signer in the shown chain, Ben, may no longer grant, and answers
    // with the versions of his membership. These end Dan's role in his own store.
    await d.sync.fetchEndOfOwnRole(a.asPeerOf(d));
    await d.sync.settle();
    assert.equal(await a.sync.mayRead(d), false);
    assert.equal(await GroupMembers(d.dataContext).roleOf(dan.userId), None);
    await stop();
    assert.deepEqual(await inbox.openTitles(), ['You are no longer a member of Group']);
  });
}
