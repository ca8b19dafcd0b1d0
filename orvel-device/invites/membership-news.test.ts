import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers, membershipFilter } from '../../sdk/data/groups/members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { foundGroup, joinGroup, openPerson, signedMembership } from '../../test/support/people';
import { announceMembershipNews } from './membership-news';

test('a removal is news to a member, but not to a founder, whose role outlives the row', async (t) => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const annsStore = await foundGroup(ann);
  const bobsStore = await joinGroup(annsStore, bob, GroupMemberRole.Writer);
  const groupId = annsStore.dataContextId;
  for (const [person, store, expected] of [
    [ann, annsStore, 0],
    [bob, bobsStore, 1],
  ] as const) {
    const notify = t.mock.fn(async () => 1);
    const stop = announceMembershipNews(person.userContext, { notify, retract: async () => 0 });
    const members = GroupMembers(store);
    const { userId } = person;
    const stored = await members.findOne(membershipFilter({ groupId, userId }));
    const removal = {
      ...signedMembership(groupId, ann, person, GroupMemberRole.None),
      ...(stored && { groupMemberId: stored.groupMemberId }),
    };
    await members.save(removal);
    await members.dataChangedEmitter.emit({ op: 'update', source: 'remote', dataObject: removal });
    await stop();
    assert.equal(notify.mock.callCount(), expected);
  }
});
