/*
 * Changes the roles of guests in the group and notes each change for the ledger to judge. setRole
 * compares the wanted role with the one the device sees, then invites, re-signs or deletes the
 * membership. An invite is completed by a separate step handed to team.soon, which applies the
 * guest's acceptance on the inviting device. The kind noted with an act matters later, when
 * withoutChangesOfTheRemoved decides which of the last acts may still stand.
 */
import { inviteDirectly } from '../../../../orvel-device/invites/issuing';
import { applyMessage } from '../../../../orvel-device/invites/receiving';
import { GroupMembers } from '../../../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../../../sdk/data/users/trust-levels';
import { Users } from '../../../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../../../sdk/util/ids';
import type { Identity } from '../../../support/people';
import type { Device } from '../device';
import type { Act, Thing } from '../ledger';
import type { Team } from '../team';
import type { Deed } from './deed';

const { None, Reader, Writer, Admin } = GroupMemberRole;

/** Invites a guest, or changes or ends their role. */
export const role: Deed = async (team, device, choice) => {
  // Choice 7 makes the first guest a Reader (7 % 5 is 2, 7 % 3 is 1) and, being odd, is followed
  // by the meetings below. None is listed twice, so removals come up more often than any single
  // role.
  const wanted = [None, None, Reader, Writer, Admin][choice % 5]!;
  await setRole(team, device, team.guests[choice % 3 > 0 ? 0 : 1]!, wanted);
  // An invite is on both devices of whoever made it before it is answered.
  if (choice % 2 > 0) for (const own of device.human.devices) await team.meet(device, own);
};

export async function setRole(
  team: Team,
  device: Device,
  guest: Identity,
  wanted: GroupMemberRole,
): Promise<void> {
  const held = await team.roleOf(device, guest);
  if (wanted === held) return;
  if (held === None) await invite(team, device, guest, wanted);
  else {
    await device.run(async () => {
      const members = GroupMembers(device.group!.dataContext);
      const { groupId } = team;
      const { userId, keys } = guest;
      // Derived from group and user, so a change and a removal made on different devices address
      // the same membership row.
      const groupMemberId = deterministicGroupMemberId(groupId, userId);
      const grant = { groupMemberId, groupId, userId, publicKey: keys.publicKey };
      if (wanted === None) await members.delete(groupMemberId);
      else await members.signAndSave({ ...grant, role: wanted });
    });
  }
  // The order of the tests matters only after the early return above: wanted and held differ here,
  // so a wanted None means there was a role to remove.
  const kind = wanted === None ? 'removal' : held === None ? 'invite' : 'change';
  team.note(device, { thing: roleOf(team, guest), value: `${wanted}`, kind });
}

function roleOf(team: Team, guest: Identity): Thing {
  return {
    name: `the role of ${guest.user.name}`,
    read: async (device) => `${await team.roleOf(device, guest)}`,
    mayStand: withoutChangesOfTheRemoved,
  };
}

/** Whoever was invited again since has the role by that invite. */
function withoutChangesOfTheRemoved(last: readonly Act[], acts: readonly Act[]): readonly Act[] {
  // A change falls away if one of the last removals knew every invite that the change knew. Say
  // both knew invite A only: the change is dropped and the removal stands. Had the change also
  // known a later invite B that the removal had not, it would stay. Something is dropped only
  // where a removal remains, so the result is not emptied.
  const removals = last.filter(({ kind }) => kind === 'removal');
  const isOver = ({ kind, knew }: Act) =>
    kind === 'change' &&
    removals.some((removal) =>
      acts.every((act) => act.kind !== 'invite' || !knew.has(act) || removal.knew.has(act)),
    );
  return last.filter((act) => !isOver(act));
}

/** Guests always accept, and their answer reaches the device that has invited them. */
async function invite(
  team: Team,
  device: Device,
  guest: Identity,
  wanted: GroupMemberRole,
): Promise<void> {
  const { groupId } = team;
  const { name, userId, publicKey, publicBoxKey } = guest.user;
  const { nonce } = await device.run(async () => {
    const { personal } = device.person;
    // An existing entry for the guest is left as it is, not overwritten.
    if (!(await Users(personal).get(userId))) await Users(personal).save({ ...guest.user });
    await setUserTrustLevel(userId, TrustLevel.Known, personal);
    return inviteDirectly(device.inviteContext, { groupId, userId, role: wanted });
  });
  team.soon(userId, async () => {
    const sender = { userId, publicKey, publicBoxKey };
    const answer = { inviteNonce: nonce!, groupId, by: sender, byDeviceId: newid() };
    await device.run(async () => {
      const message = { kind: 'invite-accepted', ...answer } as const;
      await applyMessage(device.inviteContext, { message, sender, box: {} as never });
      // Asked again after the message is applied, so the guest's user row enters the group only if
      // this device now sees a role for them.
      if ((await team.roleOf(device, guest)) > None)
        await Users(device.group!.dataContext).save({ ...guest.user });
    });
    team.tell(device, `hears that ${name} accepts`);
  });
}
