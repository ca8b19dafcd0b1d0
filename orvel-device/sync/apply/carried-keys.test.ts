/*
 * Plays one story five times to see which of a member's two keys gives access once the Admin who
 * named the second has been removed. Ann and Ben have stores, while Mo and Dan are mere identities
 * whose signed words are handed in. Ben's change of role signs for whatever key stands in the row,
 * so his store has to put the first key back later, unless the anchors or a new admission speak
 * for the second. The clock moves only when hour is raised.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getUserAccessLevel } from '../../../sdk/data/authority/authority';
import { type GroupMember, GroupMembers } from '../../../sdk/data/groups/members';
import { Users } from '../../../sdk/data/users/users';
import { setAnchorFetcher } from '../../../sdk/identity/anchor-hooks';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { anchorAt, anchored, listing } from '../../../test/support/anchors';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
} from '../../../test/support/people';
import { converge, membershipChange } from '../../../test/support/synced-stores';

const { None, Reader, Writer, Admin } = GroupMemberRole;
const HOUR_MS = 3_600_000;

// Mo names another key for Dan, and takes that back before Ann hears of it. Meanwhile Ben has made Dan a Reader.
for (const [about, { isDansKey = false, ...given }] of Object.entries<{
  /**
   * Whether the second key is the one that reads in the end; if left out, it is Dan's first.
   */
  isDansKey?: boolean;
  endsProgram?: boolean;
  isListed?: boolean;
  isReplaced?: boolean;
  isLetIn?: boolean;
}>({
  'goes once that Admin does': {},
  'goes once that Admin does, if only when the program starts again': { endsProgram: true },
  "stays if the member's anchors list it": { isListed: true, isDansKey: true },
  'stays if they list the next one': { isListed: true, isReplaced: true, isDansKey: true },
  'stays if somebody has let the member in under it since': { isLetIn: true, isDansKey: true },
})) {
  test(`a key that one Admin has given a member, and another has left when changing the role, ${about}`, async (t) => {
    const startedAt = Date.now();
    let hour = 0;
    t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
    // The fetcher is set for the whole module, so it would otherwise answer in the next test too.
    t.after(() => setAnchorFetcher(undefined));
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const mo = newIdentity('Mo');
    const dan = anchored(newIdentity('Dan'), anchorAt('dan'));
    // The same userId with keys of its own, so that both keys belong to one member.
    const other = anchored(newIdentity('Dan', dan.userId), anchorAt('dan'));
    const listed = given.isReplaced ? rotated(other) : other;
    setAnchorFetcher(async () => listing(given.isListed ? listed : dan));
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const admin = await addMember(group, mo, Admin);
    await addMember(group, dan, Writer);
    await Users(group).save({ ...dan.user });
    await joinGroup(group, ben, Admin);
    const a = await openGroupStore(ann, groupId);
    let b = await openGroupStore(ben, groupId);
    await converge(a, b);
    const rowOf = async ({ dataContext }: typeof a) =>
      (await GroupMembers(dataContext).findOne({ userId: dan.userId })) as GroupMember;

    hour++;
    const tellBen = (member: typeof dan, signedAt: number) =>
      b.receive(
        [membershipChange(signedMembership(groupId, mo, member, Writer, { signedAt }))],
        mo.user,
      );
    await tellBen(other, Date.now());
    hour++;
    // The spread keeps the second key in what Ben signs, though he changes nothing but the role.
    const changed = { ...(await rowOf(b)), role: Reader };
    const { signedAt = 0 } = await GroupMembers(b.dataContext).signAndSave(changed);
    // Arrives after Ben's change but is dated one millisecond before it, so Ben's row stays the
    // latest and still names the second key.
    await tellBen(dan, signedAt - 1);
    await converge(a, b);

    hour++;
    const members = GroupMembers(a.dataContext);
    await members.signAndSave({ ...admin, role: None, deleted: true });
    if (given.isLetIn) {
      await members.delete(await rowOf(a));
      hour++;
      // Without the deletion mark and dated an hour after the removal, this is Ann's own decision
      // on the key, not one carried on.
      const { deleted: _, ...row } = await rowOf(a);
      await members.signAndSave({ ...row, role: Reader, publicKey: other.keys.publicKey });
    }
    if (given.endsProgram) {
      // Ben's correction fails just as it is to be signed, so the second key is still there when
      // the store closes.
      const { mock } = t.mock.method(GroupMembers(b.dataContext), 'signAndSave', async () => {
        throw new Error('The program ends');
      });
      t.mock.method(console, 'warn', () => {});
      await converge(a, b);
      assert.equal(mock.callCount(), 1);
      await b.close();
      // The last look is remembered by store object, so a store opened anew looks again although
      // no day has passed.
      b = await openGroupStore(await openPerson(ben), groupId, b.deviceId);
    }
    await converge(a, b);
    for (const { dataContext } of [a, b]) {
      const levels = [dan, other].map(({ keys, userId }) =>
        getUserAccessLevel(dataContext, userId, keys.publicKey),
      );
      // Dan's first key comes first in each pair. [Reader, None] shows that Ben's role survives
      // while the key goes back.
      assert.deepEqual(await Promise.all(levels), isDansKey ? [None, Reader] : [Reader, None]);
    }
  });
}
