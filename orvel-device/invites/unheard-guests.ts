import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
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
const WERE_HERE = 'They had been removed or had left before that.';
const SETTLED = 'This has been settled since, or is no longer yours to decide.';

export async function putToUser(context: InviteContext, guest: UnheardGuest): Promise<void> {
  const { rows, userContext } = context;
  const { groupId, publicKey, role, signedAt, userId } = guest;
  const inviteId = inviteIdOf.unheard(groupId, userId, signedAt);
  // What the user has answered on another device may have yet to reach the group here.
  if (!(await isInDoubt(context, guest)) || (await rows.get(inviteId))) return;
  const parentInviteId = inviteIdOf.byOthers(groupId);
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
  if (await isInDoubt(context, guestOf(request))) return;
  await context.rows.resolve(request, 'expired', { note: SETTLED }, UNASKED);
}

/** The grant would let them in all the same, once this device has heard an Admin's or waited for long enough. */
export async function keepOut(context: InviteContext, request: Invite): Promise<void> {
  const guest = guestOf(request);
  if (!(await isInDoubt(context, guest))) throw new Error(SETTLED);
  const { groupId, publicKey, userId } = guest;
  const groupMemberId = deterministicGroupMemberId(groupId, userId);
  const removal = { deleted: true, role: GroupMemberRole.None };
  const members = GroupMembers(context.userContext.getDataContext(groupId));
  await members.signAndSave({ groupMemberId, groupId, userId, publicKey, ...removal }, ASKED);
}

/** Whether the user can decide on it, and nobody has yet, as far as this device has heard. */
async function isInDoubt(
  { userContext }: InviteContext,
  { groupId, role, signedAt, userId }: UnheardGuest,
): Promise<boolean> {
  if (!(await findOwnGroup(userContext, groupId))) return false;
  const { roles } = await getGroupAuthority(userContext, groupId);
  const ownRole = roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (!mayGrant(ownRole, role) || roles.get(userId)) return false;
  const member = await membershipOf(userContext.getDataContext(groupId), userId);
  return !member || timeSaid(member) < signedAt;
}

function guestOf(request: Invite): UnheardGuest {
  const { createdAt, groupId = '', role = GroupMemberRole.None } = request;
  const { publicKey, userId } = partiesOf(request).counterpart;
  return { groupId, publicKey, role, signedAt: createdAt.getTime(), userId };
}
