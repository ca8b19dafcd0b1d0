// The user's answers to others: to their links, and to their invites.

import type { InvitePreview } from '../../sdk/contracts/system/invites-shape';
import { Groups } from '../../sdk/data/groups/groups';
import { restoreGroup } from '../../sdk/data/groups/lifecycle';
import type { Invite } from '../../sdk/data/invites';
import { isContact } from '../../sdk/data/users/contacts';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { openInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import { isInviteExpired } from '../../sdk/invites/lifetimes';
import { ORVEL_INVITE_VERSION, type OrvelInvite } from '../../sdk/invites/shapes';
import { parseInviteToken } from '../../sdk/invites/tokens';
import { ASKED } from '../../sdk/orm/unasked';
import type { TrustLevel } from '../../sdk/system/levels';
import { withoutDirectionMarks } from '../../sdk/util/text';
import { addContact, assertKeyOnRecord, presentIdentityOf } from './contacts';
import {
  acceptanceOf,
  declineOf,
  type InviteContext,
  outgoing,
  ownIdentity,
  ownKeyFor,
  partiesOf,
} from './invite-context';
import { inviteIdOf } from './invite-rows';
import { groupFields } from './links';
import { join, roleOf } from './membership';
import { assertLinkStands } from './revoking';

/**
 * Opens the link as acceptLink does, except that an expired one gets through and is reported in
 * `expired`, so that a caller can still show what it was. No contact is added and no row is stored
 * here. The inviter is the one that readLink answers, so knownContact is asked about the key they
 * have now, which may be later than the one in the link.
 */
export async function previewLink(context: InviteContext, text: string): Promise<InvitePreview> {
  const { token, inviter } = await readLink(context, text, { allowExpired: true });
  const { type, group, expiresAt } = token;
  return {
    type,
    inviter: {
      userId: inviter.userId,
      displayName: inviter.displayName && withoutDirectionMarks(inviter.displayName),
    },
    expiresAt,
    expired: isInviteExpired(token),
    knownContact: await isContact(context.userContext.userDataContext, inviter),
    group: group && {
      name: withoutDirectionMarks(group.name),
      role: group.role,
      mode: group.mode,
      alreadyMember: await isMember(context, group.groupId),
    },
  };
}

/** Makes the inviter a contact and asks them to confirm. A link is answered once. */
export async function acceptLink(
  context: InviteContext,
  text: string,
  trustLevel?: TrustLevel,
): Promise<Invite> {
  const { userContext, rows } = context;
  const { token, inviter } = await readLink(context, text);
  const { type, nonce, epoch, uses, group } = token;
  if (inviter.userId === userContext.userId) {
    throw new Error('This is your own invite. Send it to the person you want to invite.');
  }
  // The id comes from the link's nonce and the inviter, so a second use of the same link finds the
  // row that the first one stored.
  const inviteId = inviteIdOf.received(nonce, inviter);
  const earlier = await rows.get(inviteId);
  // Only a pending or an accepted row may go on to acceptAgain. Any other status ends here, before
  // a contact is touched. A set recipientUserId marks a row as our own request, so "declined" then
  // means that the inviter refused us. Without it, the user turned down an offer, and the text is
  // "This invite was declined." A note on the row takes precedence over both.
  if (earlier && earlier.status !== 'pending' && earlier.status !== 'accepted') {
    const isRefused = earlier.recipientUserId && earlier.status === 'declined';
    const ended = isRefused
      ? 'Your request was declined. To ask again, you need a new link.'
      : `This invite was ${earlier.status}.`;
    throw new Error(earlier.note ?? ended);
  }
  // Throws if the inviter's key contradicts the record. It therefore comes before the row is
  // written, or a request would be stored for somebody who was never accepted as a contact.
  await addContact(userContext.userDataContext, inviter, trustLevel);
  if (earlier) return acceptAgain(context, earlier, token);
  return rows.add({
    inviteId,
    direction: 'in',
    type,
    mode: group?.mode ?? (uses === 1 ? 'contact' : 'profile'),
    counterpart: inviter,
    recipientUserId: inviter.userId,
    nonce,
    token,
    epoch,
    expiresAt: new Date(token.expiresAt),
    ...groupFields(token),
    ...outgoing(context, await replyTo(context, token), inviter),
  });
}

/** Accepts a contact's request, or a direct invite to a group. */
export async function acceptRow(
  context: InviteContext,
  row: Invite,
  trustLevel?: TrustLevel,
): Promise<Invite> {
  assertIsOffer(row);
  const { userDataContext } = context.userContext;
  const { counterpart } = partiesOf(row);
  await assertKeyOnRecord(userDataContext, counterpart); // first, as their site may take long to answer
  await assertLinkStands(context, row);
  await addContact(userDataContext, counterpart, trustLevel);
  // Joining comes before the row is resolved. If the approval cannot be opened or the join fails,
  // the row is not marked as accepted and the call can be made again.
  if (row.type === 'group') await join(context, await readHeldApproval(context, row));
  return context.rows.resolve(row, 'accepted', await acceptanceOf(context, row), ASKED);
}

/**
 * Needs neither the key check nor the link check of acceptRow, since it adds no contact and joins
 * nothing.
 */
export async function declineRow(context: InviteContext, row: Invite): Promise<Invite> {
  assertIsOffer(row);
  return context.rows.resolve(row, 'declined', await declineOf(context, row), ASKED);
}

/** The token is kept as it was signed: the inviter's devices compare it with their own. */
async function readLink(
  { userContext }: InviteContext,
  text: string,
  options?: Parameters<typeof parseInviteToken>[1],
) {
  const token = parseInviteToken(text, options);
  // The inviter may come back under a later key than the one in token.inviter, while the token
  // itself stays untouched. Callers should address the inviter that is answered here, not the one
  // inside the token.
  const inviter = await presentIdentityOf(userContext.userDataContext, token.inviter);
  return { token, inviter };
}

/**
 * Builds the message only; `outgoing` prepares it for the inviter. A group link is answered with
 * the whole token, a contact link with just its nonce and epoch.
 */
async function replyTo(context: InviteContext, token: OrvelInvite): Promise<InviteMessage> {
  const me = await ownIdentity(context);
  const { deviceId } = context.localDevice;
  if (token.group) {
    return { kind: 'group-join-request', token, requester: me, requesterDeviceId: deviceId };
  }
  const about = { inviteNonce: token.nonce, inviteEpoch: token.epoch };
  return { kind: 'contact-reply', ...about, responder: me, responderDeviceId: deviceId };
}

/**
 * Takes up an approval that could not be imported, brings back a removed group, or asks once more: a
 * mailbox may have lost the request, and a device that knew an earlier key of ours has given it up.
 */
async function acceptAgain(
  context: InviteContext,
  row: Invite,
  token: OrvelInvite,
): Promise<Invite> {
  const { userContext, rows } = context;
  const { counterpart: inviter } = partiesOf(row);
  const { group } = token;
  // The caller lets only pending and accepted rows through, so the else branch means accepted. A
  // pending row of mode "direct" already holds an approval in its payload and is accepted like any
  // offer. Other pending rows fall through and the request is made again.
  if (row.status === 'pending') {
    if (row.mode === 'direct') return acceptRow(context, row);
  } else {
    // Between contacts nothing is left to do once the row is accepted. For a group, the removed
    // copy is restored first and membership is asked afterwards: if the user still has a role, the
    // row stands, and otherwise a new request goes out.
    if (!group) return row;
    const personalCopy = await Groups(userContext.userDataContext).get(group.groupId);
    if (personalCopy) await restoreGroup(userContext, group.groupId);
    if (await isMember(context, group.groupId)) return row;
  }
  const request = outgoing(context, await replyTo(context, token), inviter);
  const mode = group?.mode ?? row.mode;
  // Reopens the existing row instead of adding one, so the link keeps a single row. The link's
  // group mode replaces the stored one, and the fresh request replaces the old.
  return rows.reopen(row, { mode, recipientUserId: inviter.userId, ...request }, ASKED);
}

async function isMember({ userContext, localDevice }: InviteContext, groupId: string) {
  return Boolean(await roleOf(userContext, groupId, localDevice));
}

/**
 * An offer is an incoming row without a recipientUserId that is either a contact request or has
 * mode "direct". A group row of another mode fails, and so does each row that acceptLink adds,
 * because that one sets recipientUserId.
 */
function assertIsOffer({ direction, recipientUserId, type, mode }: Invite): void {
  if (direction !== 'in' || recipientUserId || (type !== 'contact' && mode !== 'direct')) {
    throw new Error('This invite is not one to accept or decline');
  }
}

/** The row holds the box as it came, so the group's secret key is stored only sealed. */
async function readHeldApproval(
  context: InviteContext,
  { payload }: Invite,
): Promise<GroupApproval> {
  if (!payload) throw new Error('Invite holds no group approval');
  const { userId } = context.localDevice;
  // Only the box was kept, so the envelope around it is put together again, addressed to the own
  // user.
  const envelope = { v: ORVEL_INVITE_VERSION, to: userId, box: payload };
  const secretKey = await ownKeyFor(context, payload);
  const { message } = openInviteEnvelope(envelope, { userId, secretKey });
  // That the box opens does not say what is in it. The kind is checked because `join` can only
  // work with an approval.
  if (message.kind !== 'group-approval') throw new Error('Invite holds no group approval');
  return message;
}
