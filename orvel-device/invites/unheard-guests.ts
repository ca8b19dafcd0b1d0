import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { invitesOfOthersId } from '../../sdk/data/invite-standing';
import type { Invite } from '../../sdk/data/invites';
import { timeSaid } from '../../sdk/data/signing/signed-after';
import { Users } from '../../sdk/data/users/users';
import { currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import { INVITE_NAME_MAX_LENGTH } from '../../sdk/invites/shapes';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../sdk/util/ids';
import { cutText } from '../../sdk/util/text';
import type { UnheardGuest } from '../sync/types';
import { type InviteContext, partiesOf } from './invite-context';
import { inviteIdOf } from './invite-rows';
import { DIRECT_INVITE_LIFETIME_MS } from './issuing';
import { hasBeenRemoved } from './lost-roles';
import { findOwnGroup } from './membership';

// Whoever was let in by an Admin who has gone away since is a member for themselves alone. If no other Admin's device
// comes to tell whether they still are, the user decides, as on a request by a link.

/** In each group. A former Admin, of whose end this device has yet to hear, can let in people without end. */
const MAX_WAITING = 20;
const MAYBE_REMOVED =
  "Another Admin let them in, and may have removed them or lowered their role since: no Admin's device has come to tell. If you deny, they are out of the group.";
const WERE_HERE = 'They had been removed or had left before they were let in.';
const IS_MEMBER = 'Others have told since that they are a member.';
const SETTLED = 'This has been settled since, or is no longer yours to decide.';

export async function putToUser(context: InviteContext, guest: UnheardGuest): Promise<void> {
  const { rows, userContext } = context;
  const { groupId, publicKey, role, signedAt, userId } = guest;
  const inviteId = inviteIdOf.unheard(groupId, userId, signedAt);
  // What the user has answered on another device may have yet to reach the group here.
  if ((await standingOf(context, guest)) !== 'in doubt' || (await rows.get(inviteId))) return;
  const parentInviteId = invitesOfOthersId(groupId);
  const waiting = await rows.table.list({ parentInviteId, status: 'pending' });
  const isAskedFor = waiting.some(({ counterpart }) => counterpart?.userId === userId);
  if (isAskedFor || waiting.length >= MAX_WAITING) return;
  const known = await Users(userContext.userDataContext).get(userId);
  const displayName = known?.publicKey === publicKey && cutText(known.name, INVITE_NAME_MAX_LENGTH);
  const publicBoxKey = derivePublicBoxKey(publicKey) ?? '';
  const wereHere = await hasBeenRemoved(userContext.getDataContext(groupId), userId);
  await rows.add({
    inviteId,
    createdAt: new Date(signedAt), // what is said of them later is the answer
    direction: 'in',
    type: 'group',
    mode: 'approve',
    counterpart: { userId, publicKey, publicBoxKey, ...(displayName && { displayName }) },
    nonce: newInviteNonce(),
    groupId,
    groupName: (await findOwnGroup(userContext, groupId))?.name,
    role,
    epoch: await currentInviteEpoch(userContext),
    parentInviteId,
    expiresAt: new Date(Date.now() + DIRECT_INVITE_LIFETIME_MS),
    note: wereHere ? `${MAYBE_REMOVED} ${WERE_HERE}` : MAYBE_REMOVED,
  });
}

export async function endIfTold(context: InviteContext, request: Invite): Promise<void> {
  const standing = await standingOf(context, guestOf(request));
  if (standing === 'in doubt') return;
  const note = standing === 'member' ? IS_MEMBER : SETTLED;
  await context.rows.resolve(request, 'expired', { note }, UNASKED);
}

/** The grant would let them in all the same, once this device has heard an Admin's or waited for long enough. */
export async function keepOut(context: InviteContext, request: Invite): Promise<void> {
  const guest = guestOf(request);
  if ((await standingOf(context, guest)) === 'settled') throw new Error(SETTLED);
  const { groupId, publicKey, userId } = guest;
  const groupMemberId = deterministicGroupMemberId(groupId, userId);
  const removal = { deleted: true, role: GroupMemberRole.None };
  const members = GroupMembers(context.userContext.getDataContext(groupId));
  await members.signAndSave({ groupMemberId, groupId, userId, publicKey, ...removal }, ASKED);
}

/**
 * The user can decide on them unless somebody has since, as far as this device has heard. Meanwhile any member's may have
 * brought the grant, as that of another guest whom the user has just approved.
 */
async function standingOf(
  { userContext }: InviteContext,
  { groupId, role, signedAt, userId }: UnheardGuest,
): Promise<'in doubt' | 'member' | 'settled'> {
  if (!(await findOwnGroup(userContext, groupId))) return 'settled';
  const { roles } = await getGroupAuthority(userContext, groupId);
  const ownRole = roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (!mayGrant(ownRole, role)) return 'settled';
  const member = await membershipOf(userContext.getDataContext(groupId), userId);
  const saidAt = member ? timeSaid(member) : 0;
  if (roles.get(userId)) return saidAt === signedAt ? 'member' : 'settled';
  return saidAt < signedAt ? 'in doubt' : 'settled';
}

function guestOf(request: Invite): UnheardGuest {
  const { createdAt, groupId = '', role = GroupMemberRole.None } = request;
  const { publicKey, userId } = partiesOf(request).counterpart;
  return { groupId, publicKey, role, signedAt: createdAt.getTime(), userId };
}
