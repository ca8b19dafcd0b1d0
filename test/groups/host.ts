// The whole application, with what the tests of group and notification screens need of it.
import '../../server/main';
import { getUserContext } from '../../sdk/context/current';
import { newKeys } from '../../sdk/crypto/keys';
import { Files } from '../../sdk/data/files/files-table';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { notificationSettingsVar } from '../../sdk/data/notifications/settings';
import { Users } from '../../sdk/data/users/users';
import { emit } from '../../sdk/events/events';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { inviteCommands } from '../support/invite-commands';
import { serviceCommands } from '../support/service-commands';

/**
 * Looks up the user context anew at each call and keeps no store between commands.
 */
const storeOf = async (storeId?: string) => (await getUserContext()).getDataContext(storeId);

/**
 * Commands listed after the spreads replace shared ones of the same name.
 */
const commands = {
  ...appCommands,
  ...inviteCommands,
  ...serviceCommands,
  notificationSettings: () => notificationSettingsVar(),
  // Answers without waiting for what the event sets off, since the promise is discarded.
  clickPopup: (notificationId: string) =>
    void emit({ name: 'ui:openNotification', data: { notificationId } }),

  groupIds: async () => (await getUserContext()).groupIds(),
  groupRow: async (groupId: string) => Groups(await storeOf(groupId)).get(groupId),
  // Signs and saves the whole row, so fields not among the changes keep the values read just
  // before.
  async editGroup(groupId: string, changes: Partial<Group>): Promise<void> {
    const groups = Groups(await storeOf(groupId));
    await groups.signAndSave({ ...(await groups.get(groupId))!, ...changes });
  },

  /** Readers, whose profiles only the store `knownIn` has. Answers their ids. */
  async addMembers(groupId: string, names: string[], knownIn = groupId): Promise<string[]> {
    const userIds = names.map(() => newid());
    for (const [place, userId] of userIds.entries()) {
      const { publicKey, publicBoxKey } = newKeys();
      const name = names[place]!;
      // The profile is saved ahead of the membership, with the same id and public key. The two go
      // to different stores when `knownIn` is not the group.
      await Users(await storeOf(knownIn)).save({ userId, name, publicKey, publicBoxKey });
      const grant = { groupId, userId, publicKey, role: GroupMemberRole.Reader };
      await GroupMembers(await storeOf(groupId)).signAndSave({ groupMemberId: newid(), ...grant });
    }
    return userIds;
  },

  async saveFiles(groupId: string, names: string[]): Promise<void> {
    const files = Files(await storeOf(groupId));
    for (const name of names) {
      // Pads the name with spaces to 1,536 characters, which is 1.5 KiB for plain ASCII: 'Score
      // 0.txt' has 11 and gets 1,525 more.
      await files.saveFile({ name, mimeType: 'text/plain' }, name.padEnd(1536));
    }
  },
};
/**
 * Lets the tests check command names and arguments by a type import, which does not start the
 * application in their process.
 */
export type GroupsHost = typeof commands;

serveCommands(commands);
