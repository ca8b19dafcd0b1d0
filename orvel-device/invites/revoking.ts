import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { GroupMembers } from '../../sdk/data/groups/members';
import type { Invite } from '../../sdk/data/invites';
import { bumpInviteEpoch, currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { declineOf, type InviteContext } from './invite-context';
import { findOwnGroup } from './membership';

export const REVOKED = 'This invite was revoked.';

/** Requests that came by a link go with it, and before it: whoever is cut short can then revoke it again. */
export async function revoke(context: InviteContext, row: Invite): Promise<Invite> {
  const { rows } = context;
  if (row.direction !== 'out') throw new Error('Only an invite that you issued can be revoked');
  if (row.mode === 'direct') {
    await takeBack(context, row);
    const isKnownToThem = row.deliveryState === 'sent';
    const letter = isKnownToThem ? await declineOf(context, row, REVOKED) : {};
    return rows.resolve(row, 'revoked', letter, ASKED);
  }
  for (const request of await rows.table.list({
    parentInviteId: row.inviteId,
    status: 'pending',
  })) {
    await rows.resolve(request, 'revoked', await declineOf(context, request, REVOKED), ASKED);
  }
  return rows.resolve(row, 'revoked', {}, ASKED);
}

/** The epoch comes first: it alone voids the links, also those that this device has not heard of. */
export async function revokeAllLinks(context: InviteContext): Promise<void> {
  await bumpInviteEpoch(context.userContext);
  for (const row of await context.rows.table.list({ direction: 'out', status: 'pending' })) {
    if (row.token) await revoke(context, row);
  }
}

/** Ends what the user has given by an invite that has come to nothing. What the person was given beside it stays. */
export async function takeBack({ userContext }: InviteContext, invite: Invite): Promise<void> {
  const { counterpart, groupId, nonce } = invite;
  if (!groupId || !counterpart || !nonce || !(await findOwnGroup(userContext, groupId))) return;
  const { roles } = await getGroupAuthority(userContext, groupId);
  const ownRole = roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (ownRole < GroupMemberRole.Admin) return; // what they had given has ended with that
  const { publicKey, userId } = counterpart;
  const members = GroupMembers(userContext.getDataContext(groupId));
  await members.endInvite({ groupId, userId, publicKey }, nonce);
}

/** Whether the invite was revoked, by itself or with all links that the user had made until then. */
export async function isRevoked(
  { userContext }: InviteContext,
  { status, epoch }: Invite,
): Promise<boolean> {
  return status === 'revoked' || epoch < (await currentInviteEpoch(userContext));
}

/** Another of the user's devices may have revoked the link without knowing of this request. */
export async function assertLinkStands(context: InviteContext, row: Invite): Promise<void> {
  if (!row.parentInviteId) return;
  const link = await context.rows.table.get(row.parentInviteId);
  if (await isRevoked(context, link ?? row)) throw new Error(REVOKED);
}
