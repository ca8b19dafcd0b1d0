/*
 * Checks that a group's openness to strangers does not outlive the decision behind it when other
 * Admins sign the group's row without having heard the news. Admins without a store open the group
 * through openAs, Admins with one then close it or remove whoever opened it, and converge lets the
 * stores exchange what they hold. What counts is which stores have converged before a row is
 * signed: a role repeated in ignorance has to go, while one set in full knowledge stays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { DataContext } from '../../../sdk/context/data-context';
import { addSignatureToObject } from '../../../sdk/crypto/signatures';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
} from '../../../test/support/people';
import { converge, forgeChange, type SyncedStore } from '../../../test/support/synced-stores';

const { Admin, Reader, Writer } = GroupMemberRole;

const closings = {
  'by removing the Admin who had opened it': (group: DataContext, openersMemberId: string) =>
    GroupMembers(group).delete(openersMemberId),
  'and keeps everybody': async (group: DataContext) => {
    // Signs the whole row again without publicRole, as a group is closed when that field is
    // absent.
    const { publicRole: _, ...closed } = await rowOf(group);
    await Groups(group).signAndSave(closed);
  },
};

for (const [how, close] of Object.entries(closings)) {
  test(`a group stays closed to strangers that somebody closes ${how}, though others change its name before they hear of that`, async () => {
    const [ann, bob, cat] = [
      await openPerson('Ann'),
      await openPerson('Bob'),
      await openPerson('Cat'),
    ];
    const group = await foundGroup(ann);
    const mo = newIdentity('Mo');
    const { groupMemberId } = await addMember(group, mo, Admin);
    for (const admin of [bob, cat]) await joinGroup(group, admin, Admin);
    const stores = await Promise.all(
      [ann, bob, cat].map((person) => openGroupStore(person, group.dataContextId)),
    );
    const [a, b, c] = stores as [(typeof stores)[0], (typeof stores)[0], (typeof stores)[0]];
    const openTo = () =>
      Promise.all(stores.map(async (s) => (await rowOf(s.dataContext)).publicRole));

    // Mo's opening reaches the others only through Ann's store, so they must converge before
    // anybody can carry it on.
    await openAs(mo, a, Writer);
    await converge(a, b, c);
    assert.deepEqual(await openTo(), [Writer, Writer, Writer]);

    await delay(2);
    await close(group, groupMemberId);
    // Bob and Cat have not heard of the closing, so the rows they sign for the new name still say
    // Writer and are dated after it.
    for (const { dataContext } of [b, c]) {
      await delay(2); // nobody decides in the very millisecond in which another has
      await Groups(dataContext).signAndSave({ ...(await rowOf(dataContext)), name: 'Choir' });
    }
    await converge(a, b, c);
    // A second exchange, so that what a store signs on hearing of the closing can reach the others
    // too.
    await converge(a, b, c);
    assert.deepEqual(await openTo(), [undefined, undefined, undefined]);
    // Only the opening is taken back; the name signed in the same row has to survive.
    assert.equal((await rowOf(group)).name, 'Choir');

    // Who knows that it is closed decides anew.
    await Groups(b.dataContext).signAndSave({
      ...(await rowOf(b.dataContext)),
      publicRole: Writer,
    });
    // The latest row that Bob's store knew had no publicRole, so his Writer repeats nothing and
    // counts as a decision.
    await converge(a, b, c);
    assert.deepEqual(await openTo(), [Writer, Writer, Writer]);
  });
}

test('a group is left open by no Admin whom another device has removed, when this one removes one who had opened it further', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann);
  const [mo, eve] = [newIdentity('Mo'), newIdentity('Eve')];
  const [ofMo, ofEve] = [await addMember(group, mo, Admin), await addMember(group, eve, Admin)];
  await joinGroup(group, bob, Admin);
  const a = await openGroupStore(ann, group.dataContextId);
  const b = await openGroupStore(bob, group.dataContextId);
  await openAs(mo, a, Reader);
  await openAs(eve, a, Writer);
  await converge(a, b);

  await GroupMembers(group).delete(ofMo);
  await GroupMembers(b.dataContext).delete(ofEve);
  // Without Eve's Writer, Bob's store falls back on Mo's Reader, since it has yet to hear that Ann
  // has removed Mo.
  assert.equal((await rowOf(b.dataContext)).publicRole, Reader);
  await converge(a, b);
  await converge(a, b);
  // Both openings came from Admins who are out by now, so not even Reader may remain.
  assert.equal((await rowOf(group)).publicRole, undefined);
});

/** As the device of somebody else does it, from whom this store hears of it. */
async function openAs(admin: Identity, store: SyncedStore, publicRole: GroupMemberRole) {
  const before = await rowOf(store.dataContext);
  // At least 100 ms after the row it replaces, even within the same moment: with a row signed at
  // 1000 and the clock at 1030, this gives 1100. So Eve's opening is later than Mo's.
  const signedAt = Math.max(Date.now(), (before.signedAt ?? 0) + 100);
  // Signed with the Admin's own key over the whole row, so the opening counts as theirs and not as
  // that of the store's user.
  const value = addSignatureToObject({ ...before, publicRole, signedAt }, admin.keys.secretKey);
  const about = { tableName: 'Groups', recordId: value.groupId, createdAt: signedAt };
  await store.receive([forgeChange({ ...about, value })], admin.user);
}

async function rowOf(group: DataContext): Promise<Group> {
  const row = await Groups(group).get(group.dataContextId);
  assert.ok(row);
  return row;
}
