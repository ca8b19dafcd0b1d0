// What tests of invites ask of a peer process.
import { getUserContext } from '../../sdk/context/current';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { GroupMembers, membershipFilter } from '../../sdk/data/groups/members';
import { setUserTrustLevel, UserTrustLevels } from '../../sdk/data/users/trust-levels';
import { type User, Users } from '../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { shiftClock } from './process-clock';

export const inviteCommands = {
  shiftClock,
  removeGroup: async (groupId: string) => removeGroup(await getUserContext(), groupId),
  restoreGroup: async (groupId: string) => restoreGroup(await getUserContext(), groupId),
  /** The names on the user's own list, of the groups that they have removed or of the others. */
  async groupNames({ removed = false } = {}): Promise<string[]> {
    const groups = await Groups((await getUserContext()).userDataContext).list(
      {},
      { sortBy: ['name'] },
    );
    return groups.filter(({ disabled = false }) => disabled === removed).map(({ name }) => name);
  },
  /** The role that counts in the group; nothing for one who is no member. */
  async roleOf(groupId: string, userId: string) {
    return (await getGroupAuthority(await getUserContext(), groupId)).roles.get(userId);
  },
  async block(groupId: string, userId: string): Promise<void> {
    const members = GroupMembers((await getUserContext()).getDataContext(groupId));
    const member = await members.findOne(membershipFilter({ groupId, userId }));
    await members.signAndSave({ ...member!, role: GroupMemberRole.None });
  },
  async contact(userId: string) {
    const personal = (await getUserContext()).userDataContext;
    const name = (await Users(personal).get(userId))?.name;
    return { name, trustLevel: (await UserTrustLevels(personal).get(userId))?.trustLevel };
  },
  async takeAsContact(userId: string): Promise<void> {
    await setUserTrustLevel(userId, TrustLevel.Known, (await getUserContext()).userDataContext);
  },
  /** As one who holds the group's store may write it, whomever the profile claims to be of. */
  async saveProfile(groupId: string, profile: User): Promise<void> {
    await Users((await getUserContext()).getDataContext(groupId)).save(profile);
  },
  async deletePerson(userId: string): Promise<void> {
    await Users((await getUserContext()).userDataContext).delete(userId);
  },
};
