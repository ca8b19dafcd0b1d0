// Takes the messages of other people. Each may come twice, and to two of the user's devices.

import type { UserContext } from '../../sdk/context/user-context';
import type { DataBox } from '../../sdk/crypto/boxes';
import { membershipOf } from '../../sdk/data/groups/members';
import { isRemoval } from '../../sdk/data/groups/membership';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import type { Invite } from '../../sdk/data/invites';
import { isWelcome } from '../../sdk/data/users/contacts';
import { Users } from '../../sdk/data/users/users';
import { noteNamedDevice } from '../../sdk/device-links/trust';
import { openInviteEnvelope, verifyInviteSender } from '../../sdk/group-approval/invite-envelope';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import type { InviteAccepted, InviteDecline } from '../../sdk/invites/replies';
import { type InviteIdentity, inviteEnvelopeSchema } from '../../sdk/invites/shapes';
import { ASKED } from '../../sdk/orm/unasked';
import { declineOf, type InviteContext, ownKeyFor } from './invite-context';
import { inviteIdOf, isDirectByUser, isFrom, isUndecided, toNote } from './invite-rows';
import { findOwnGroup } from './membership';
import { takeApproval } from './offers';
import { DEFERRED, HANDLED, type Outcome } from './outcome';
import { takeRequest } from './requests';
import { REVOKED, takeBack } from './revoking';

export interface ReceivedMessage {
  readonly message: InviteMessage;
  /** Proven to hold the keys it names. */
  readonly sender: InviteIdentity;
  readonly box: DataBox;
}

/** Fails for an envelope that is malformed, not ours, or forged. */
export async function openMessage(
  context: InviteContext,
  unparsed: unknown,
): Promise<ReceivedMessage> {
  const { userId } = context.localDevice;
  const { box, ...envelope } = inviteEnvelopeSchema.parse(unparsed);
  const isContact = await isContactsBoxKey(context, box.fromPublicKey);
  const me = { userId, secretKey: await ownKeyFor(context, box) };
  const opened = openInviteEnvelope({ ...envelope, box }, me, {
    sender: isContact ? 'member' : 'stranger',
  });
  const sender = verifyInviteSender(opened);
  if (sender.userId === userId) throw new Error("Invite message comes under the user's own id");
  return { message: opened.message, sender, box };
}

async function isContactsBoxKey({ userContext }: InviteContext, publicBoxKey: string) {
  const personal = userContext.userDataContext;
  const user = await Users(personal).findOne({ publicBoxKey });
  return user !== undefined && isWelcome(personal, user);
}

/** Does what a message asks for. Call it inside `inTurn`. */
export function applyMessage(
  context: InviteContext,
  { message, sender, box }: ReceivedMessage,
): Promise<Outcome> {
  switch (message.kind) {
    case 'contact-reply':
    case 'group-join-request':
      return takeRequest(context, message, sender);
    case 'group-approval':
      return takeApproval(context, message, sender, box);
    case 'invite-accepted':
    case 'invite-decline':
      return takeAnswer(context, message, sender);
  }
}

/** Takes somebody's answer to a request of the user's, or to a direct invite in either direction. */
async function takeAnswer(
  context: InviteContext,
  answer: InviteAccepted | InviteDecline,
  sender: InviteIdentity,
): Promise<Outcome> {
  const { inviteNonce } = answer;
  const { rows } = context;
  const row =
    (await rows.findIncoming(inviteNonce, sender)) ??
    (await rows.get(inviteIdOf.issued(inviteNonce)));
  if (!row) return DEFERRED;
  if (!isFrom(row, sender)) return HANDLED;
  return answer.kind === 'invite-accepted'
    ? takeAcceptance(context, row, answer)
    : takeDecline(context, row, answer);
}

async function takeAcceptance(
  context: InviteContext,
  row: Invite,
  { by, byDeviceId }: InviteAccepted,
): Promise<Outcome> {
  const { rows, userContext } = context;
  const accept = () => rows.resolve(row, 'accepted', { counterpartDeviceId: byDeviceId }, ASKED);
  if (!isDirectByUser(row)) {
    const isAsked = row.type === 'contact' && row.recipientUserId !== undefined;
    if (isAsked && isUndecided(row)) await accept();
    return HANDLED;
  }
  const isRemoved = await wasRemovedSince(userContext, row);
  if (isRemoved && isUndecided(row)) await rows.resolve(row, 'revoked', {}, ASKED);
  if (isRemoved || row.status === 'revoked') {
    return { reply: (await declineOf(context, row, REVOKED)).payload };
  }
  await noteNamedDevice(userContext, { ...by, deviceId: byDeviceId });
  if (isUndecided(row)) await accept();
  return HANDLED;
}

/** Whether somebody has removed the invited since. Where no role is found, this device may have yet to hear of it. */
async function wasRemovedSince(
  userContext: UserContext,
  { counterpart, createdAt, groupId = '' }: Invite,
): Promise<boolean> {
  if (!counterpart || !(await findOwnGroup(userContext, groupId))) return false;
  const member = await membershipOf(userContext.getDataContext(groupId), counterpart.userId);
  return !!member && isRemoval(member) && decisionOf(member).at > +createdAt;
}

async function takeDecline(
  context: InviteContext,
  row: Invite,
  { reason }: InviteDecline,
): Promise<Outcome> {
  const note = reason && toNote(reason);
  if (row.direction === 'in' && row.mode === 'direct') {
    // An acceptance is withdrawn too, since it may have crossed this message: the membership is gone either way.
    const hasStood = row.status === 'pending' || row.status === 'accepted';
    if (hasStood) await context.rows.resolve(row, 'revoked', { note }, ASKED);
  } else if (isUndecided(row)) {
    if (row.mode === 'direct') await takeBack(context, row);
    await context.rows.resolve(row, 'declined', { note }, ASKED);
  }
  return HANDLED;
}
