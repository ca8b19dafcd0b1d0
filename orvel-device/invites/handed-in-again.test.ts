/*
 * Hands signed membership rows to a group a second time and checks that the repeat changes no
 * outcome. Ann's and Bob's stores hold the same group, and Mo, a plain Writer, sends Ann's store a
 * copy of a row that somebody else signed. First it is a removal whose signer lacked the right to
 * it, then a grant that is revoked afterwards. The whole course runs once with the signature text
 * as it was and once with two characters added.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type GroupMember, GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { openGroupStore } from '../../test/support/group-store';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
} from '../../test/support/people';
import { converge, membershipChange } from '../../test/support/synced-stores';
import { inviteDirectly } from './direct-invite';
import { revoke } from './revoking';

const { None, Reader, Writer, Admin } = GroupMemberRole;

for (const [how, padding] of [
  ['as it was', ''],
  ['with its signature written in another way', '=='],
])
  test(`whoever hands in again what others have signed decides nothing by that: ${how}`, async () => {
    const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
    const [dan, eve, mo] = ['Dan', 'Eve', 'Mo'].map((name) => newIdentity(name));
    const group = await foundGroup(ann, 'Team');
    const groupId = group.dataContextId;
    const atBob = await joinGroup(group, bob, Admin);
    await addMember(group, mo!, Writer);
    const grant = await addMember(group, dan!, Writer);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(bob, groupId)];
    await converge(a, b);
    const { log } = a.sync.store;
    const handInAgain = (row: GroupMember) =>
      a.receive([membershipChange({ ...row, signature: row.signature + padding })], mo!.user);

    // Somebody who has removed a member without the right to it is an Admin again, and the member is kept.
    await addMember(group, bob, Reader);
    // Ann has just made Bob a Reader, but in her own store. The removal is written in his before
    // the two converge.
    await GroupMembers(atBob).delete(grant, ASKED);
    const removal = (await GroupMembers(atBob).get(grant.groupMemberId))!;
    await converge(a, b);
    await addMember(group, bob, Admin);
    // Bob is an Admin again by now, so a removal judged by his present role would take Dan out.
    await handInAgain(removal);
    await a.sync.settle();
    assert.equal(await GroupMembers(group).roleOf(dan!.userId), Writer);

    await Users(ann.personal).save({ ...eve!.user });
    await setUserTrustLevel(eve!.userId, TrustLevel.Known, ann.personal);
    const terms = { groupId, userId: eve!.userId, role: Writer };
    const invite = await inviteDirectly(inviteContextOf(ann), terms);
    const given = (await membershipOf(group, eve!.userId))!;
    const cameAt = () => {
      const { active } = log.liveChangesOf('GroupMembers', given.groupMemberId);
      return active.map(({ changeId }) => log.signedRowCameAt(changeId));
    };
    // A copy taken in as a further active change would lengthen this list, and one that moved the
    // time of arrival would alter a value in it.
    const before = cameAt();
    await handInAgain(given);
    assert.deepEqual(cameAt(), before);
    // The revocation follows the repeated grant and must still win over it, leaving Eve at None
    // and not at Writer.
    await revoke(inviteContextOf(ann), invite);
    assert.equal(await GroupMembers(group).roleOf(eve!.userId), None);
  });
