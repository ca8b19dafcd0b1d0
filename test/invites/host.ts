// The whole application, with what the tests of invites and people need of it.
import '../../server/main';
import { getUserContext } from '../../sdk/context/current';
import { newKeys } from '../../sdk/crypto/keys';
import { GroupMembers } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { connectToAddress } from '../support/connect-to-address';
import { inviteCommands } from '../support/invite-commands';

/**
 * Commands written out here win over spread ones of the same name. The tests type their calls by
 * this object.
 */
const commands = {
  ...appCommands,
  ...inviteCommands,
  connect: connectToAddress,

  /** Contacts; with a group's id, members whom only that group knows. Answers their ids. */
  async addPeople(names: string[], groupId?: string): Promise<string[]> {
    const store = (await getUserContext()).getDataContext(groupId);
    const userIds: string[] = [];
    // Saved one after another, so the ids come back in the order of the names.
    for (const name of names) {
      // Each person gets their own keys, of which only the public ones are saved.
      const { publicKey, publicBoxKey } = newKeys();
      const { userId } = await Users(store).save({
        userId: newid(),
        name,
        publicKey,
        publicBoxKey,
      });
      userIds.push(userId);
      // Without a group, a trust level is recorded, Unknown to begin with. With one, no level is
      // set; a signed membership as Reader is saved instead, which is how the People screen can
      // tell the two kinds apart.
      if (!groupId) {
        await setUserTrustLevel(userId, TrustLevel.Unknown, store);
        continue;
      }
      const grant = { groupId, userId, publicKey, role: GroupMemberRole.Reader };
      await GroupMembers(store).signAndSave({ groupMemberId: newid(), ...grant });
    }
    return userIds;
  },
};
export type InvitesHost = typeof commands;

serveCommands(commands);
