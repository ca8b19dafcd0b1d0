import type { Invite } from '../../sdk/data/invites';
import { findUserOnRecord } from '../../sdk/data/users/on-record';
import { confirmJoiner, profileOfMember } from '../../sdk/group-approval/confirm-joiner';
import { currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import { INVITE_EXPIRY } from '../../sdk/invites/lifetimes';
import { INVITE_NAME_MAX_LENGTH } from '../../sdk/invites/shapes';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { learnPresentKey } from '../../sdk/key-resolution/present-key';
import { ASKED } from '../../sdk/orm/unasked';
import { type GroupMemberRole, getRoleLabel } from '../../sdk/system/levels';
import { cutText } from '../../sdk/util/text';
import type { InviteContext } from './invite-context';
import { inviteIdOf, isOverdue } from './invite-rows';
import { admit, groupToInviteTo, roleOf } from './membership';
import { revoke } from './revoking';

/** The contact is a member from now on, and has only to accept. */
export async function inviteDirectly(
  context: InviteContext,
  { groupId, userId, role }: { groupId: string; userId: string; role: GroupMemberRole },
): Promise<Invite> {
  const { userContext, rows } = context;
  const group = await groupToInviteTo(userContext, groupId, role);
  const personal = userContext.userDataContext;
  await learnPresentKey(personal, userId); // the contact could not open what is sealed for an earlier key
  const contact =
    (await findUserOnRecord(personal, userId)) ??
    (await profileOfMember(userContext.getDataContext(groupId), { userId })); // removed since
  if (!contact?.publicKey) throw new Error('Contact not found');
  const { name, publicKey, publicBoxKey } = contact;
  const rival = await findUserOnRecord(personal, userId, publicKey);
  if (rival && rival.publicKey !== publicKey) {
    // A link would not help: their answer to it comes under one of the two keys.
    throw new Error(
      `Your groups "${contact.groupName}" and "${rival.groupName}" know ${name} under different keys. Have the false member removed there, or remove that group from your list, and invite them again.`,
    );
  }

  const displayName = cutText(name, INVITE_NAME_MAX_LENGTH);
  const counterpart = { userId, publicKey, publicBoxKey, ...(displayName && { displayName }) };
  const joiner = await confirmJoiner(userContext, groupId, counterpart);
  const heldRole = await roleOf(userContext, groupId, contact);
  const unanswered = { direction: 'out', mode: 'direct', status: { $in: ['pending', 'expired'] } };
  const offers = await rows.table.list({ groupId, ...unanswered }, { sortBy: ['-createdAt'] });
  const earlier = offers.find(({ counterpart }) => counterpart?.userId === userId);
  if (heldRole && !(earlier && isOverdue(earlier))) {
    if (earlier && heldRole === role) return earlier;
    const standing = earlier ? 'invited to' : 'a member of';
    throw new Error(
      `${name || userId} is already ${standing} this group, as ${getRoleLabel(heldRole)}`,
    );
  }
  // An earlier invite ends here: the invited person has not answered in time, or was removed since.
  if (earlier) await revoke(context, earlier);

  const nonce = newInviteNonce();
  // The row comes before the role, or somebody could be in by an invite that nobody hears of. `renewInvites` writes one
  // that was cut short.
  const invite = await rows.add({
    inviteId: inviteIdOf.issued(nonce),
    direction: 'out',
    type: 'group',
    mode: 'direct',
    counterpart,
    nonce,
    groupId,
    groupName: group.name,
    role,
    epoch: await currentInviteEpoch(userContext),
    expiresAt: directInviteExpiry(),
  });
  try {
    const letter = await admit(context, { groupId, role, joiner, inviteNonce: nonce });
    return await rows.change(invite, letter, ASKED);
  } catch (error) {
    await rows.table.delete(invite, ASKED);
    throw error;
  }
}

export function directInviteExpiry(): Date {
  return new Date(Date.now() + INVITE_EXPIRY.groupMaxMs);
}
