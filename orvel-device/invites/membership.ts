import type { UserContext } from '../../sdk/context/user-context';
import { getGroupAuthority, isGroupMember } from '../../sdk/data/authority/authority';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { noteNamedDevice } from '../../sdk/device-links/trust';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import {
  buildGroupApproval,
  type GroupApprovalRequest,
} from '../../sdk/group-approval/build-approval';
import type { ConfirmedJoiner } from '../../sdk/group-approval/confirm-joiner';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { GroupMemberRole } from '../../sdk/system/levels';
import {
  type InviteContext,
  type OutgoingMessage,
  outgoing,
  ownIdentity,
  ownKeyFor,
} from './invite-context';

/** One of the user's groups, unless they have removed it from their list. */
export async function findOwnGroup(
  { userDataContext }: UserContext,
  groupId: string,
): Promise<Group | undefined> {
  const group = await Groups(userDataContext).get(groupId);
  return group?.disabled ? undefined : group;
}

/** `None` for a blocked user, and nothing for one who is no member under this key. */
export async function roleOf(
  userContext: UserContext,
  groupId: string,
  { userId, publicKey }: Pick<InviteIdentity, 'userId' | 'publicKey'>,
): Promise<GroupMemberRole | undefined> {
  // Asking for the authority of a group that is not ours would open a store for it.
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const authority = await getGroupAuthority(userContext, groupId);
  const role = authority.roles.get(userId);
  const isTheirs = role === GroupMemberRole.None || isGroupMember(authority, { userId, publicKey });
  return isTheirs ? role : undefined;
}

/** The group, if the user may give that role in it. */
export async function groupToInviteTo(
  userContext: UserContext,
  groupId: string,
  role: GroupMemberRole,
  refusal = 'Only Admin or higher members can invite to a group',
): Promise<Group> {
  const group = await Groups(userContext.userDataContext).get(groupId);
  if (!group) throw new Error('Group not found');
  if (group.disabled) {
    throw new Error(`You have removed ${group.name} from your groups. Restore it there first.`);
  }
  const ownRole = (await getGroupAuthority(userContext, groupId)).roles.get(userContext.userId);
  if (ownRole === undefined || ownRole < GroupMemberRole.Admin) {
    throw new Error(refusal);
  }
  if (role > ownRole) throw new Error('Cannot grant a role higher than your own');
  return group;
}

export interface Admission extends Pick<GroupApprovalRequest, 'isByOpenLink'> {
  groupId: string;
  role: GroupMemberRole;
  joiner: ConfirmedJoiner;
  inviteNonce: string;
}

const SHUT_OUT =
  'This person is shut out of the group. Give them a role in the list of its members, or remove them there and invite them again.';

/** Makes the joiner a member, and answers the letter that tells them. Nobody is unblocked or lowered by that. */
export async function admit(
  context: InviteContext,
  { groupId, role, joiner, ...invite }: Admission,
): Promise<OutgoingMessage> {
  const { userContext, localDevice } = context;
  await groupToInviteTo(userContext, groupId, role);
  if ((await roleOf(userContext, groupId, joiner)) === GroupMemberRole.None) {
    throw new Error(SHUT_OUT);
  }
  const approver = await ownIdentity(context);
  const { deviceId: approverDeviceId, keys: approverKeys } = localDevice;
  const by = { approverDeviceId, approverKeys };
  const approval = await buildGroupApproval(userContext, {
    groupId,
    role,
    joiner,
    ...invite,
    ...by,
  });
  return outgoing(context, { ...approval, approver }, joiner);
}

/** Joins the group, and dials the approver: the first synchronisation needs an Admin's device. */
export async function join(context: InviteContext, approval: GroupApproval): Promise<void> {
  const { userContext, network } = context;
  const { approverUserId: userId, approverDeviceId: deviceId } = await importGroupApproval(
    userContext,
    approval,
    { secretKey: await ownKeyFor(context, approval.boxedSecret) },
  );
  await noteNamedDevice(userContext, { ...approval.approver, deviceId });
  network.networkManager.connectToDevice(deviceId, userId).catch((error) => {
    if (!userContext.disposed) console.error('[invites] dialling the approver failed', error);
  });
}
