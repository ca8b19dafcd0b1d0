// Somebody uses a link of the user's.

import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { authorityOf, readmitsFounder } from '../../sdk/data/authority/authority';
import { GroupMembers, membershipOf, otherKeyQuestion } from '../../sdk/data/groups/members';
import { ENDED_MEMBERSHIPS, hasLeft, isRemoval } from '../../sdk/data/groups/membership';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import type { Invite } from '../../sdk/data/invites';
import { Users } from '../../sdk/data/users/users';
import type { ContactReply, GroupJoinRequest } from '../../sdk/invites/replies';
import { INVITE_NAME_MAX_LENGTH, type InviteIdentity } from '../../sdk/invites/shapes';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import { cutText } from '../../sdk/util/text';
import { approveRequest } from './approving';
import { addContact } from './contacts';
import { acceptanceOf, declineOf, type InviteContext } from './invite-context';
import { inviteIdOf, isOverdue, toNote } from './invite-rows';
import { groupFields } from './links';
import { findOwnGroup, roleOf } from './membership';
import { DEFERRED, HANDLED, type Outcome } from './outcome';
import { isRevoked, REVOKED } from './revoking';

/** How many people may ask to join by one link in a day: whoever has the link can make up identities without end. */
const MAX_REQUESTS_A_DAY = 200;
const DAY_MS = 86_400_000;

/** The terms are read from the user's own row of the link, never from the message. */
export async function takeRequest(
  context: InviteContext,
  message: ContactReply | GroupJoinRequest,
  sender: InviteIdentity,
): Promise<Outcome> {
  const { userContext, rows } = context;
  const isJoin = message.kind === 'group-join-request';
  const nonce = isJoin ? message.token.nonce : message.inviteNonce;
  const link = await rows.get(inviteIdOf.issued(nonce));
  if (!link) return DEFERRED; // another of the user's devices may just have issued it
  const { token } = link;
  const isGenuine = isJoin
    ? token?.group && deepEqual(message.token, token)
    : token?.type === 'contact' && message.inviteEpoch === token.epoch;
  if (!token || !isGenuine) return HANDLED;

  const isLinksOwn = link.counterpart?.publicKey === sender.publicKey;
  const earlier = isLinksOwn ? link : await rows.findRequest(nonce, sender);
  if (earlier?.status === 'pending') return approveIfOpen(context, earlier, link);
  const isAnswered = earlier && !(await isOutSince(userContext, earlier, sender));
  if (isAnswered && earlier.payload) return { reply: earlier.payload }; // the first answer may have been lost
  const refusal = await whyRefused(context, link, sender);
  if (refusal || isAnswered) {
    const { payload } = await declineOf(context, { counterpart: sender, nonce }, refusal);
    return { reply: payload };
  }

  const counterpartDeviceId = isJoin ? message.requesterDeviceId : message.responderDeviceId;
  const displayName = sender.displayName ?? (await nameInGroup(userContext, link.groupId, sender));
  const from = { counterpart: { ...sender, displayName }, counterpartDeviceId };
  if (link.mode === 'contact') {
    await addContact(userContext.userDataContext, sender);
    const acceptance = await acceptanceOf(context, { ...link, ...from });
    await rows.resolve(link, 'accepted', { ...from, ...acceptance }, ASKED);
    return HANDLED;
  }
  const { inviteId: parentInviteId, type, mode, epoch, expiresAt } = link;
  const note = await whyToThinkTwice(userContext, link.groupId, sender);
  if (earlier) {
    return approveIfOpen(context, await rows.reopen(earlier, { mode, note }, UNASKED), link);
  }
  const createdAt = { $gt: new Date(Date.now() - DAY_MS) };
  const count = await rows.table.count({ parentInviteId, createdAt });
  if (count >= MAX_REQUESTS_A_DAY) return DEFERRED;
  const terms = { parentInviteId, type, mode, nonce, epoch, expiresAt, ...groupFields(token) };
  const request = await rows.add(
    { inviteId: inviteIdOf.request(nonce, sender), direction: 'in', ...from, ...terms, note },
    token.uses === 1 ? link : undefined,
  );
  return approveIfOpen(context, request, link);
}

/** Whether they were let in by their request, and have left or were removed. */
async function isOutSince(
  userContext: UserContext,
  { groupId, status }: Invite,
  sender: InviteIdentity,
): Promise<boolean> {
  return status === 'accepted' && !!groupId && !(await roleOf(userContext, groupId, sender));
}

/** The name of whoever was in the group before, and has told none: their new computer may not know it yet. */
async function nameInGroup(
  userContext: UserContext,
  groupId = '',
  { userId }: InviteIdentity,
): Promise<string | undefined> {
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const known = await Users(userContext.getDataContext(groupId)).get(userId);
  return known && cutText(known.name, INVITE_NAME_MAX_LENGTH);
}

/** Another Admin may have removed them, and whoever decides on their request not know that. */
async function whyToThinkTwice(
  userContext: UserContext,
  groupId = '',
  { userId }: InviteIdentity,
): Promise<string | undefined> {
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const member = await membershipOf(userContext.getDataContext(groupId), userId);
  if (!member || !isRemoval(member)) return undefined;
  return 'This person has been in the group before, and left or was removed. What they have since changed or deleted there will reach everybody.';
}

async function whyRefused(
  context: InviteContext,
  link: Invite,
  sender: InviteIdentity,
): Promise<string | undefined> {
  if (await isRevoked(context, link)) return REVOKED;
  if (link.status === 'expired' || isOverdue(link)) {
    return 'This invite has expired. Ask for a new one.';
  }
  if (link.status !== 'pending') return 'This invite has already been used. Ask for a new one.';
  const role = link.groupId && (await roleOf(context.userContext, link.groupId, sender));
  const isShutOut = role === GroupMemberRole.None;
  return isShutOut
    ? 'Your role in this group is None. Ask an Admin to change that under its Members, and then for another invite.'
    : undefined;
}

/** Lets in whoever comes by an open link at once. What speaks against it is put to the user. */
async function approveIfOpen(
  context: InviteContext,
  request: Invite,
  link: Invite,
): Promise<Outcome> {
  if (request.mode !== 'open' || isOverdue(request)) return HANDLED;
  try {
    const judge = () => assertIsOpenTo(context, request, link);
    await approveRequest(context, request, { judge, isByOpenLink: true });
  } catch (error) {
    const note = toNote(errorMessage(error));
    await context.rows.change(request, { mode: 'approve', note }, UNASKED);
  }
  return HANDLED;
}

/** Fails for whom an Admin may not want back. An open link decides on nobody, and whoever was removed has it still. */
async function assertIsOpenTo(
  { userContext }: InviteContext,
  { counterpart, groupId = '', role = GroupMemberRole.None }: Invite,
  link: Invite,
): Promise<void> {
  if (!counterpart) return;
  const group = userContext.getDataContext(groupId);
  const { userId } = counterpart;
  const objection = await whyToThinkTwice(userContext, groupId, counterpart);
  if (objection) throw new Error(objection);
  if (await wasSomebodyRemovedSince(group, link.createdAt)) {
    throw new Error('A member was removed after this link was made, and may be asking again.');
  }
  const held = await roleOf(userContext, groupId, counterpart);
  const { change } = decisionOf((await membershipOf(group, userId)) ?? {});
  if (held && held < role && change > 0) {
    throw new Error('An Admin has given this member a lower role.');
  }
  // Anchors have confirmed the key, but not that the founder has lost the earlier one: a thief may have taken them over.
  if (!held && readmitsFounder(await authorityOf(group), counterpart)) {
    throw new Error(otherKeyQuestion((await Users(group).get(userId))?.name || userId));
  }
}

/** Whoever was put out of the group can ask under another name. */
async function wasSomebodyRemovedSince(group: DataContext, since: Date): Promise<boolean> {
  const ended = await GroupMembers(group).list(ENDED_MEMBERSHIPS);
  return ended.some(
    (member) => isRemoval(member) && !hasLeft(member) && decisionOf(member).at >= +since,
  );
}
