// The user's answers to those who use a link of theirs.

import type { Invite } from '../../sdk/data/invites';
import { noteNamedDevice } from '../../sdk/device-links/trust';
import { confirmJoiner } from '../../sdk/group-approval/confirm-joiner';
import { ASKED } from '../../sdk/orm/unasked';
import { declineOf, type InviteContext, partiesOf } from './invite-context';
import { type Admission, admit, groupToInviteTo } from './membership';
import { assertLinkStands } from './revoking';

/** Whoever has asked would go on waiting for somebody who can let nobody in any more. */
const MAY_NOT_APPROVE =
  'Only Admin or higher members can approve group joins. Deny the request, so that they can ask one of them.';

interface Approval extends Partial<Pick<Admission, 'role' | 'isByOpenLink'>> {
  /** Fails if something speaks against it. It comes when nobody else's answer is awaited any more. */
  judge?(): Promise<void>;
}

export async function approveRequest(
  context: InviteContext,
  row: Invite,
  { judge, isByOpenLink, ...choice }: Approval = {},
): Promise<Invite> {
  const { groupId, role: requestedRole } = asJoinRequest(row);
  const { counterpart, nonce: inviteNonce } = partiesOf(row);
  const { role = requestedRole } = choice;
  await groupToInviteTo(context.userContext, groupId, role, MAY_NOT_APPROVE);
  const joiner = await confirmJoiner(context.userContext, groupId, counterpart);
  await assertLinkStands(context, row);
  await judge?.();
  const approval = await admit(context, { groupId, role, joiner, inviteNonce, isByOpenLink });
  const { counterpartDeviceId: deviceId } = row;
  if (deviceId) await noteNamedDevice(context.userContext, { ...counterpart, deviceId });
  return context.rows.resolve(row, 'accepted', { role, ...approval }, ASKED);
}

export async function denyRequest(context: InviteContext, row: Invite): Promise<Invite> {
  asJoinRequest(row);
  return context.rows.resolve(row, 'declined', await declineOf(context, row), ASKED);
}

function asJoinRequest({ parentInviteId, groupId, role }: Invite) {
  if (!parentInviteId || !groupId || role === undefined) {
    throw new Error('This invite is not a join request');
  }
  return { groupId, role };
}
