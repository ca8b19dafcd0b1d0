import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../../sdk/context/data-context';
import { addSignatureToObject } from '../../../sdk/crypto/signatures';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
} from '../../../test/support/people';
import { converge, forgeChange } from '../../../test/support/synced-stores';

const { Admin, Writer } = GroupMemberRole;

const closings = {
  'by removing the Admin who had opened it': (group: DataContext, openersMemberId: string) =>
    GroupMembers(group).delete(openersMemberId),
  'and keeps everybody': async (group: DataContext) => {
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

    const terms = { publicRole: Writer, signedAt: Date.now() };
    const value = addSignatureToObject({ ...(await rowOf(group)), ...terms }, mo.keys.secretKey);
    const about = { tableName: 'Groups', recordId: group.dataContextId };
    await a.receive([forgeChange({ ...about, value, createdAt: value.signedAt })], mo.user);
    await converge(a, b, c);
    assert.deepEqual(await openTo(), [Writer, Writer, Writer]);

    await close(group, groupMemberId);
    for (const { dataContext } of [b, c]) {
      await Groups(dataContext).signAndSave({ ...(await rowOf(dataContext)), name: 'Choir' });
    }
    await converge(a, b, c);
    await converge(a, b, c);
    assert.deepEqual(await openTo(), [undefined, undefined, undefined]);
    assert.equal((await rowOf(group)).name, 'Choir');

    // Who knows that it is closed decides anew.
    await Groups(b.dataContext).signAndSave({
      ...(await rowOf(b.dataContext)),
      publicRole: Writer,
    });
    await converge(a, b, c);
    assert.deepEqual(await openTo(), [Writer, Writer, Writer]);
  });
}

async function rowOf(group: DataContext): Promise<Group> {
  const row = await Groups(group).get(group.dataContextId);
  assert.ok(row);
  return row;
}
