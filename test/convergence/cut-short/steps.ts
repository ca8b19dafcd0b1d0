// What people do around the action that is cut short. Ann has the desk, and the guest the phone.

import assert from 'node:assert/strict';
import { acceptLink, acceptRow, type declineRow } from '../../../orvel-device/invites/accepting';
import type { denyRequest } from '../../../orvel-device/invites/approving';
import { inviteDirectly } from '../../../orvel-device/invites/direct-invite';
import { issueGroupLink } from '../../../orvel-device/invites/links';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { readGroupSecretKey } from '../../../sdk/data/groups/secret-key';
import type { Invite } from '../../../sdk/data/invites';
import { setUserTrustLevel } from '../../../sdk/data/users/trust-levels';
import { Users } from '../../../sdk/data/users/users';
import type { GroupInviteMode, InviteUses } from '../../../sdk/invites/shapes';
import { ASKED } from '../../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../../sdk/util/ids';
import type { Device } from '../last-word/device';
import type { Team } from '../last-word/team';

const { None, Admin } = GroupMemberRole;

export const desk = ({ devices }: Team) => devices[0]!;
export const phone = ({ guests }: Team) => guests[0]!.devices[0]!;

/** The guest is in the group, with its key and that role, or all agree that they are not. */
export async function assertRole(team: Team, wanted: GroupMemberRole): Promise<void> {
  // Lines that use the module's package id, such as findVersion and selectedOn, rely on this row
  // in the group's store.
  await bringLetters(team);
  const [guest] = team.guests;
  const { groupId } = team;
  const device = phone(team);
  const isIn = device.person.userContext.groupIds().includes(groupId);
  if (wanted !== None) {
    assert.ok(isIn, 'the group is not among those of the guest');
    const { userContext, keys } = { ...device.person, ...device.identity };
    // The key is thrown away. What counts is that reading it does not fail.
    await device.run(() => readGroupSecretKey(userContext, groupId, keys.secretKey));
    await device.run(async () => {
      await userContext.syncMyUserToAllGroups();
      // The group may be open from an earlier call, as when letIn has run before, and is then left
      // as it is.
      if (!device.group) await device.openGroup(groupId);
    });
    // A group that was just opened on the phone has to get its contents from the desk before roles
    // are compared.
    await team.meet(device, desk(team));
  }
  await team.comeToRest();
  // Nobody shows a group to those who are not in it, not even their own removal.
  for (const reader of wanted === None ? team.devices : [...team.devices, device]) {
    const role = await team.roleOf(reader, guest!);
    assert.equal(role, wanted, `the guest's role on ${reader.name}`);
  }
}

/** Each letter to its reader, until there is none. */
export async function bringLetters(team: Team): Promise<void> {
  const people = [...team.humans, ...team.guests];
  const recipientsOf = (userId: string) =>
    people.find(({ identity }) => identity.userId === userId)!.devices.slice(0, 1);
  // Handling a letter may post another, so there are several rounds. Four is a fixed limit and not
  // a check: handleLetters is what asserts that the post is empty.
  for (let round = 0; round < 4; round++) {
    for (const { devices } of people) await team.post.collect(devices[0]!);
    await team.post.bring(recipientsOf, async (device, open) => {
      await open().catch((error) => {
        // A device that was cut may fail at a letter, and the later rounds go on. On any other
        // device the error ends the trial.
        if (!device.isCut) throw error;
      });
    });
  }
}

export async function befriend(team: Team): Promise<void> {
  const device = desk(team);
  const { personal } = device.person;
  const { userId, user } = team.guests[0]!.identity;
  // The guest's row and a trust level of Known go into the personal store of the desk, which offer
  // does before it invites.
  await device.run(async () => {
    await Users(personal).save({ ...user });
    await setUserTrustLevel(userId, TrustLevel.Known, personal);
  });
}

export function invite({ groupId, guests }: Team, device: Device): Promise<Invite> {
  const about = { groupId, userId: guests[0]!.identity.userId, role: Admin };
  return device.run(() => inviteDirectly(device.inviteContext, about));
}

export async function endRole({ groupId, guests }: Team, device: Device): Promise<void> {
  // The row's id follows from the group and the user, so it need not be looked up.
  const groupMemberId = deterministicGroupMemberId(groupId, guests[0]!.identity.userId);
  await device.run(() => GroupMembers(device.group!.dataContext).delete(groupMemberId, ASKED));
}

export async function offer(team: Team): Promise<void> {
  await befriend(team);
  await invite(team, desk(team));
  await bringLetters(team);
}

export async function answerOffer(team: Team, answer: typeof declineRow): Promise<void> {
  await bringLetters(team);
  const device = phone(team);
  // Takes the first invite that came in and still waits. Letters are brought just before, as the
  // invite may not have arrived.
  const row = await findInvite(device, { direction: 'in', status: 'pending' });
  assert.ok(row, 'the guest has no invite');
  await device.run(() => answer(device.inviteContext, row));
}

/**
 * Keeps the last link handed out for each team, so followLink needs handOutLink before it. A
 * second link replaces the first, and an entry does not keep its team alive.
 */
const tokens = new WeakMap<Team, string>();

export async function handOutLink(
  team: Team,
  mode: GroupInviteMode,
  uses: InviteUses,
): Promise<void> {
  const device = desk(team);
  const terms = { groupId: team.groupId, role: Admin, mode, uses };
  const { encoded } = await device.run(() => issueGroupLink(device.inviteContext, terms));
  tokens.set(team, encoded);
}

export function followLink(team: Team): Promise<Invite> {
  const device = phone(team);
  return device.run(() => acceptLink(device.inviteContext, tokens.get(team)!));
}

export async function request(team: Team, uses: InviteUses = 1): Promise<void> {
  // In this mode following the link does not end the matter: the letters carry the request, which
  // then waits for answerRequest.
  await handOutLink(team, 'approve', uses);
  await followLink(team);
  await bringLetters(team);
}

/**
 * Brings no letters itself, so the request must have reached this device already. Which device
 * answers is up to the caller.
 */
export async function answerRequest(device: Device, answer: typeof denyRequest): Promise<void> {
  const row = await findInvite(device, { direction: 'in', status: 'pending' });
  assert.ok(row, 'there is no request');
  await device.run(() => answer(device.inviteContext, row));
}

export async function findInvite(
  device: Device,
  filter: Partial<Pick<Invite, 'direction' | 'status'>>,
): Promise<Invite | undefined> {
  const { rows } = device.inviteContext;
  const [row] = await device.run(() => rows.table.list(filter));
  // The list serves to find the id, and the invite itself is read through rows. No match gives
  // undefined, which the callers above turn into a failed assertion.
  return row && device.run(() => rows.get(row.inviteId));
}

export async function handleLetters(team: Team): Promise<void> {
  await bringLetters(team);
  assert.ok(team.post.isEmpty, 'a letter cannot be handled');
}

export async function letIn(team: Team): Promise<void> {
  // Each step needs the one before: an offer that has arrived, its acceptance, and then letters
  // and a meeting that bring the Admin role to all.
  await offer(team);
  await answerOffer(team, acceptRow);
  await assertRole(team, Admin);
}
