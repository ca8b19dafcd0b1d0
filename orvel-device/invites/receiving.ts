// Handles the messages of other people. Each may come twice, and to two of the user's devices.

import type { UserContext } from '../../sdk/context/user-context';
import { decodeBase64, encodeBase64 } from '../../sdk/crypto/base64url';
import type { DataBox } from '../../sdk/crypto/boxes';
import {
  authorityOf,
  getGroupAuthority,
  readmitsFounder,
} from '../../sdk/data/authority/authority';
import { membershipOf, otherKeyQuestion } from '../../sdk/data/groups/members';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import type { Invite } from '../../sdk/data/invites';
import { isWelcome } from '../../sdk/data/users/contacts';
import { Users } from '../../sdk/data/users/users';
import { noteNamedDevice } from '../../sdk/device-links/trust';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { confirmJoiner } from '../../sdk/group-approval/build-approval';
import { openInviteEnvelope, verifyInviteSender } from '../../sdk/group-approval/invite-envelope';
import { currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import type {
  ContactReply,
  GroupJoinRequest,
  InviteAccepted,
  InviteDecline,
} from '../../sdk/invites/replies';
import { type InviteIdentity, inviteEnvelopeSchema } from '../../sdk/invites/shapes';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import { cutText } from '../../sdk/util/text';
import { approveRequest, isRevoked, readHeldApproval } from './answering';
import { addContact, isSamePerson, presentIdentityOf } from './contacts';
import { acceptanceOf, declineOf, type InviteContext, ownKeyFor } from './invite-context';
import { type InviteRows, inviteIdOf, isDirectByUser, isOverdue } from './invite-rows';
import { cutGroupName, DIRECT_INVITE_LIFETIME_MS, groupFields, REVOKED } from './issuing';
import { hasBeenRemoved, wasSomebodyRemovedSince } from './lost-roles';
import { ASK_ANOTHER_ADMIN, isFormerAdmin, join, roleOf } from './membership';
import { giveAgain, takeBack } from './taking-back';

export interface ReceivedMessage<Message = InviteMessage> {
  readonly message: Message;
  /** Proven to hold the keys it names. */
  readonly sender: InviteIdentity;
  readonly box: DataBox;
  /** If the invite names them under an earlier key: see `recogniseSender`. */
  readonly replacedKey?: { readonly from: string; readonly to: string };
}

export interface Outcome {
  /** This device cannot judge the message yet, so whoever has it should keep it. */
  readonly isDeferred?: boolean;
  /** For the sender, tried once. A refusal gets no row: strangers could fill the table with them. */
  readonly reply?: DataBox;
}

const HANDLED: Outcome = {};
const DEFERRED: Outcome = { isDeferred: true };

// Whoever has a reusable link can make up identities without end, and so can any stranger.
const MAX_REQUESTS_PER_LINK = 200;
const MAX_INVITES_FROM_STRANGERS = 20;
const MAX_NOTED_LETTERS = 16;
/** By one open link, without being asked about. It may have come into anybody's hands. */
const MAX_ADMITTED_A_DAY = 200;
const DAY_MS = 86_400_000;
const WAS_HERE = 'This person has been in the group before, and left or was removed.';
const NOTE_MAX_LENGTH = 500;

/** Fails for an envelope that is malformed, not ours, or forged. */
export async function openMessage(
  context: InviteContext,
  unparsed: unknown,
): Promise<ReceivedMessage> {
  const { userId } = context.localDevice;
  const envelope = inviteEnvelopeSchema.parse(unparsed);
  const isContact = await isContactsBoxKey(context, envelope.box.fromPublicKey);
  const me = { userId, secretKey: await ownKeyFor(context, envelope.box) };
  const opened = openInviteEnvelope(envelope, me, {
    sender: isContact ? 'member' : 'stranger',
  });
  const sender = verifyInviteSender(opened);
  if (sender.userId === userId) throw new Error("Invite message comes under the user's own id");
  // In one form, since the nonce tells whether the letter has come before.
  const nonce = encodeBase64(decodeBase64(envelope.box.nonce));
  return { message: opened.message, sender, box: { ...envelope.box, nonce } };
}

/**
 * Whoever has replaced their key may answer an invite that names the earlier one, or ask to join a group that knows them by
 * it. Only their own site can confirm that, and a stranger's may take a connection and say nothing. So it is asked before
 * the message takes its turn, in which all other invites would wait too.
 */
export async function recogniseSender(
  { rows, userContext }: InviteContext,
  received: ReceivedMessage,
): Promise<ReceivedMessage> {
  const { message, sender } = received;
  if (message.kind === 'group-join-request') {
    const { groupId = '' } = (await rows.get(inviteIdOf.issued(message.token.nonce))) ?? {};
    const isOwnGroup = userContext.groupIds().includes(groupId);
    // Where that fails, it is found out again in its turn, and told to the user.
    if (isOwnGroup) await confirmJoiner(userContext, groupId, sender).catch(() => {});
    return received;
  }
  if (message.kind === 'contact-reply' || !message.inviteNonce) return received;
  const { counterpart } = (await findAnswered(rows, message.inviteNonce, sender)) ?? {};
  const personal = userContext.userDataContext;
  const present = await presentIdentityOf(personal, sender);
  if (!counterpart || isSameKey(counterpart, present)) return received;
  if (!(await isSamePerson(personal, counterpart, present))) return received;
  return { ...received, replacedKey: { from: counterpart.publicKey, to: present.publicKey } };
}

/** Within its turn. */
export function applyMessage(context: InviteContext, received: ReceivedMessage): Promise<Outcome> {
  const { message } = received;
  switch (message.kind) {
    case 'contact-reply':
    case 'group-join-request':
      return takeRequest(context, message, received);
    case 'group-approval':
      return takeApproval(context, { ...received, message });
    case 'invite-accepted':
    case 'invite-decline':
      return takeAnswer(context, { ...received, message });
  }
}

async function isContactsBoxKey({ userContext }: InviteContext, publicBoxKey: string) {
  const personal = userContext.userDataContext;
  const user = await Users(personal).findOne({ publicBoxKey });
  return user !== undefined && isWelcome(personal, user);
}

/** Somebody has used a link of ours. Its terms are read from our own row, never from the message. */
async function takeRequest(
  context: InviteContext,
  message: ContactReply | GroupJoinRequest,
  { sender, box }: ReceivedMessage,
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
  if (earlier?.status === 'pending') {
    return approveIfOpen(context, await noteLetter(context, earlier, box), link);
  }
  const wasRemoved =
    earlier?.status === 'accepted' &&
    !!earlier.groupId &&
    !(await roleOf(userContext, earlier.groupId, sender));
  // Our answer may have been lost.
  if (earlier?.payload && !wasRemoved) return { reply: earlier.payload };
  const refusal = await whyRefused(context, link, sender);
  if (refusal || (earlier && !wasRemoved)) {
    const { payload } = await declineOf(context, { counterpart: sender, nonce }, refusal);
    return { reply: payload };
  }
  if (earlier) {
    // The service may bring a letter again long after it was answered.
    if (!earlier.letterNonces?.includes(box.nonce)) await putToUserAgain(context, earlier, box);
    return HANDLED;
  }

  const counterpartDeviceId = isJoin ? message.requesterDeviceId : message.responderDeviceId;
  const from = { counterpart: sender, counterpartDeviceId };
  if (link.mode === 'contact') {
    await addContact(userContext.userDataContext, sender);
    const acceptance = await acceptanceOf(context, { ...link, ...from });
    await rows.resolve(link, 'accepted', { ...from, ...acceptance }, ASKED);
    return HANDLED;
  }
  const { inviteId: parentInviteId, type, mode, epoch, expiresAt } = link;
  const waiting = await rows.table.count({ parentInviteId, status: 'pending' });
  if (waiting >= MAX_REQUESTS_PER_LINK) return DEFERRED;
  const terms = { parentInviteId, type, mode, nonce, epoch, expiresAt, ...groupFields(token) };
  const inviteId = inviteIdOf.request(nonce, sender);
  const usedUp = token.uses === 1 ? link : undefined;
  const wasHere = mode === 'approve' && (await hasBeenInGroup(userContext, link.groupId, sender));
  const note = wasHere ? WAS_HERE : undefined;
  const asked = { ...from, ...terms, ...withLetter({}, box), note };
  const request = await rows.add({ inviteId, direction: 'in', ...asked }, usedUp);
  return approveIfOpen(context, request, link);
}

/** Whether the sender was removed from it, as far as this device has heard. */
async function hasBeenInGroup(
  userContext: UserContext,
  groupId: string | undefined,
  { userId }: InviteIdentity,
): Promise<boolean> {
  if (!groupId || !userContext.groupIds().includes(groupId)) return false;
  return hasBeenRemoved(userContext.getDataContext(groupId), userId);
}

/** Somebody has removed the sender, so a person decides, even where the link lets anybody in. */
function putToUserAgain({ rows }: InviteContext, request: Invite, box: DataBox): Promise<Invite> {
  return rows.change(
    request,
    {
      mode: 'approve',
      status: 'pending',
      note: WAS_HERE,
      resolvedAt: undefined,
      payload: undefined,
      deliveryState: undefined,
      ...withLetter(request, box),
    },
    UNASKED,
  );
}

/** They may ask several times before they are answered. */
async function noteLetter({ rows }: InviteContext, request: Invite, box: DataBox): Promise<Invite> {
  const { letterNonces = [] } = request;
  const isNoted = letterNonces.includes(box.nonce) || letterNonces.length >= MAX_NOTED_LETTERS;
  return isNoted ? request : rows.change(request, withLetter(request, box), UNASKED);
}

function withLetter({ letterNonces = [] }: Pick<Invite, 'letterNonces'>, { nonce }: DataBox) {
  return { letterNonces: [...letterNonces, nonce].slice(-MAX_NOTED_LETTERS) };
}

async function whyRefused(
  context: InviteContext,
  link: Invite,
  sender: InviteIdentity,
): Promise<string | undefined> {
  if (await isRevoked(context, link)) return REVOKED;
  if (link.status === 'expired' || isOverdue(link))
    return 'This invite has expired. Ask for a new one.';
  if (link.status !== 'pending') return 'This invite has already been used. Ask for a new one.';
  if (await isFormerAdmin(context.userContext, link.groupId)) return ASK_ANOTHER_ADMIN;
  const role = link.groupId && (await roleOf(context.userContext, link.groupId, sender));
  // It stays on show once they are no longer shut out, when another invite helps.
  const isShutOut = role === GroupMemberRole.None;
  return isShutOut
    ? 'You cannot join this group by this invite. Ask an Admin for another.'
    : undefined;
}

/** At once, by what this device knows. What cannot be approved by itself is put to the user, with the reason. */
async function approveIfOpen(
  context: InviteContext,
  request: Invite,
  link: Invite,
): Promise<Outcome> {
  const { rows } = context;
  if (request.mode !== 'open' || isOverdue(request)) return HANDLED;
  if (await isRevoked(context, link)) {
    const refusal = await declineOf(context, request, REVOKED);
    await rows.resolve(request, 'declined', refusal, UNASKED);
    return HANDLED;
  }
  try {
    const judge = async () => {
      await assertIsNotAgainstAdmins(context, request, link);
      await assertIsNotFounderAnew(context, request);
      await assertLinkIsNotFlooded(context, request);
    };
    await approveRequest(context, request, { judge, isByOpenLink: true });
  } catch (error) {
    const note = toNote(errorMessage(error));
    await rows.change(request, { mode: 'approve', note }, UNASKED);
  }
  return HANDLED;
}

/** An open link decides on nobody, and whoever was removed has it still. So this goes by what the device has heard. */
async function assertIsNotAgainstAdmins(
  { userContext }: InviteContext,
  { counterpart, groupId = '', role = GroupMemberRole.None }: Invite,
  link: Invite,
): Promise<void> {
  if (!counterpart || !userContext.groupIds().includes(groupId)) return;
  const group = userContext.getDataContext(groupId);
  const { userId } = counterpart;
  const held = await roleOf(userContext, groupId, counterpart);
  if (!held && (await hasBeenRemoved(group, userId))) throw new Error(WAS_HERE);
  if (await wasSomebodyRemovedSince(group, link.createdAt)) {
    throw new Error('A member was removed after this link was made, and may be asking again.');
  }
  const { change } = decisionOf((await membershipOf(group, userId)) ?? {});
  if (held && held < role && change > 0) {
    throw new Error('An Admin has given this member a lower role.');
  }
}

/** Anchors have confirmed the key, but not that the founder has lost the earlier one: a thief may have taken them over. */
async function assertIsNotFounderAnew(
  { userContext }: InviteContext,
  { groupId, counterpart }: Invite,
): Promise<void> {
  if (!groupId || !counterpart || (await roleOf(userContext, groupId, counterpart))) return;
  const group = userContext.getDataContext(groupId);
  if (!readmitsFounder(await authorityOf(group), counterpart)) return;
  const { userId } = counterpart;
  throw new Error(otherKeyQuestion((await Users(group).get(userId))?.name || userId));
}

async function assertLinkIsNotFlooded({ rows }: InviteContext, request: Invite): Promise<void> {
  const { parentInviteId } = request;
  const resolvedAt = { $gt: new Date(Date.now() - DAY_MS) };
  const count = await rows.table.count({ parentInviteId, status: 'accepted', resolvedAt });
  if (count < MAX_ADMITTED_A_DAY) return;
  throw new Error(`${count} people have joined by this link within a day.`);
}

/** An approval counts at once only for a request of ours. Any other waits for the user. */
async function takeApproval(
  context: InviteContext,
  received: ReceivedMessage<GroupApproval>,
): Promise<Outcome> {
  const { userContext, rows } = context;
  const { message: approval, sender, box } = received;
  const { inviteNonce, group, membership } = approval;
  if (!inviteNonce || membership.userId !== userContext.userId) return HANDLED;
  const row = await rows.findIncoming(inviteNonce, sender);
  if (!row) return holdDirectInvite(context, received, inviteNonce);
  const personal = userContext.userDataContext;
  // What we have asked for may have been on its way while they replaced their key.
  const approver = row.mode === 'direct' ? sender : await presentIdentityOf(personal, sender);
  if (!isNamedIn(row, approver, received)) return HANDLED;
  if (row.mode === 'direct') {
    const isRenewed = row.status === 'pending' && (await isLaterThanHeld(context, row, received));
    if (isRenewed) await rows.change(row, { counterpart: sender, payload: box }, UNASKED);
    return { reply: row.deliveryState && row.payload };
  }

  const asked = row.token?.group;
  const isAskedFor =
    asked?.groupId === group.groupId &&
    asked.publicKey === group.publicKey &&
    asked.publicBoxKey === group.publicBoxKey;
  if (!isAskedFor || !isUnanswered(row)) return HANDLED;
  try {
    await join(context, approval);
    // One from before they were removed lets nobody in, however often the service brings it.
    const { roles } = await getGroupAuthority(userContext, group.groupId);
    if (!roles.get(userContext.userId)) return DEFERRED;
    await rows.resolve(row, 'accepted', { role: membership.role }, ASKED);
  } catch (error) {
    // It becomes a direct invite, which the user can accept once the obstacle is gone.
    await rows.change(
      row,
      {
        mode: 'direct',
        status: 'pending',
        recipientUserId: undefined,
        resolvedAt: undefined,
        deliveryState: undefined,
        payload: box,
        expiresAt: new Date(Date.now() + DIRECT_INVITE_LIFETIME_MS),
        note: toNote(errorMessage(error)),
      },
      UNASKED,
    );
  }
  return HANDLED;
}

/** Its maker has sent it again: see `renewInvites`. The service may bring an earlier one after that. */
async function isLaterThanHeld(
  context: InviteContext,
  row: Invite,
  { box, message }: ReceivedMessage<GroupApproval>,
): Promise<boolean> {
  if (row.groupId !== message.group.groupId) return false;
  if (row.payload?.fromPublicKey !== box.fromPublicKey) return true; // by the key that they have now
  // It may be sealed for a key that the user has lost since.
  const held = await readHeldApproval(context, row).catch(() => undefined);
  return !held || (message.writtenAt ?? 0) > (held.writtenAt ?? 0);
}

async function holdDirectInvite(
  context: InviteContext,
  { message, sender, box }: ReceivedMessage<GroupApproval>,
  nonce: string,
): Promise<Outcome> {
  const { userContext, rows } = context;
  const { group, membership, approverDeviceId } = message;
  const personal = userContext.userDataContext;
  // Whoever has replaced their key sends it again under the new one. A thief of the earlier one cannot.
  const { publicKey } = await presentIdentityOf(personal, sender);
  if (publicKey !== sender.publicKey) return DEFERRED;
  const hasRoom = (await isWelcome(personal, sender)) || (await hasRoomForStranger(context));
  if (!hasRoom) return DEFERRED;
  const issuedAt = Math.min(message.writtenAt ?? Date.now(), Date.now());
  if (issuedAt + DIRECT_INVITE_LIFETIME_MS <= Date.now()) return HANDLED;
  await rows.add({
    inviteId: inviteIdOf.offered(nonce, sender),
    direction: 'in',
    type: 'group',
    mode: 'direct',
    counterpart: sender,
    counterpartDeviceId: approverDeviceId,
    nonce,
    groupId: group.groupId,
    groupName: cutGroupName(group.name),
    role: membership.role,
    payload: box,
    epoch: await currentInviteEpoch(userContext),
    expiresAt: new Date(issuedAt + DIRECT_INVITE_LIFETIME_MS),
  });
  return HANDLED;
}

/** Only the user's answer makes room: a sender can revoke an invite, or date it to expire at once. */
async function hasRoomForStranger({ userContext, rows }: InviteContext): Promise<boolean> {
  const unanswered = await rows.table.list({
    direction: 'in',
    mode: 'direct',
    status: { $in: ['pending', 'revoked', 'expired'] },
  });
  let count = 0;
  for (const { counterpart } of unanswered) {
    if (!counterpart || !(await isWelcome(userContext.userDataContext, counterpart))) count++;
  }
  return count < MAX_INVITES_FROM_STRANGERS;
}

/** The other side's word on a request of ours, or on a direct invite in either direction. */
async function takeAnswer(
  context: InviteContext,
  received: ReceivedMessage<InviteAccepted | InviteDecline>,
): Promise<Outcome> {
  const { userContext, rows } = context;
  const { message: answer, sender } = received;
  const row = await findAnswered(rows, answer.inviteNonce, sender);
  if (!row) return DEFERRED;
  const personal = userContext.userDataContext;
  // A yes may have been on its way while they replaced their key. A thief of the earlier one could do harm by a no.
  const isYes = answer.kind === 'invite-accepted';
  const from = isYes ? await presentIdentityOf(personal, sender) : sender;
  if (!isNamedIn(row, from, received)) return HANDLED;
  if (answer.kind === 'invite-decline') return takeDecline(context, row, answer.reason);
  return takeAcceptance(context, row, answer);
}

async function findAnswered(
  rows: InviteRows,
  nonce: string,
  sender: InviteIdentity,
): Promise<Invite | undefined> {
  return (await rows.findIncoming(nonce, sender)) ?? rows.get(inviteIdOf.issued(nonce));
}

/** Whether the invite is theirs to answer. */
function isNamedIn(
  { counterpart }: Invite,
  sender: InviteIdentity,
  { replacedKey }: Pick<ReceivedMessage, 'replacedKey'>,
): boolean {
  if (counterpart?.userId !== sender.userId) return false;
  const hasReplaced =
    replacedKey?.from === counterpart.publicKey && replacedKey.to === sender.publicKey;
  return hasReplaced || isSameKey(counterpart, sender);
}

function isSameKey(one: InviteIdentity, other: InviteIdentity): boolean {
  return one.publicKey === other.publicKey && one.publicBoxKey === other.publicBoxKey;
}

async function takeAcceptance(
  context: InviteContext,
  row: Invite,
  { byDeviceId }: InviteAccepted,
): Promise<Outcome> {
  const { localDevice, reads, userContext, rows } = context;
  const { status, groupId, counterpart } = row;
  const accept = () => rows.resolve(row, 'accepted', { counterpartDeviceId: byDeviceId }, ASKED);
  if (row.type === 'contact' && isUnanswered(row)) await accept();
  if (!isDirectByUser(row) || !groupId || !counterpart) return HANDLED;

  if (status === 'expired') await giveAgain(context, row);
  if (await roleOf(userContext, groupId, counterpart)) {
    await noteNamedDevice(userContext, { ...counterpart, deviceId: byDeviceId });
    if (isUndecided(row)) await accept();
    return HANDLED;
  }
  if (status === 'pending') {
    // A new device has the invite before it has the group.
    if (!(await reads.wereRead([userContext.userId, groupId]))) return DEFERRED;
    // Others may have kept them, of which whoever has left the group or put it away hears nothing.
    if (!(await roleOf(userContext, groupId, localDevice))) {
      await accept();
      return HANDLED;
    }
    await rows.resolve(row, 'revoked', {}, UNASKED);
  }
  // The membership went while the invite was on their screen: they must not think they have joined.
  return { reply: (await declineOf(context, row, REVOKED)).payload };
}

async function takeDecline(context: InviteContext, row: Invite, reason?: string): Promise<Outcome> {
  const note = reason ? toNote(reason) : undefined;
  if (row.direction === 'in' && row.mode === 'direct') {
    // Also after our acceptance, which may have crossed it: the membership is gone either way.
    const hasStood = row.status === 'pending' || row.status === 'accepted';
    if (hasStood) await context.rows.resolve(row, 'revoked', { note }, ASKED);
  } else if (isUndecided(row)) {
    if (row.mode === 'direct') await takeBack(context, row);
    await context.rows.resolve(row, 'declined', { note }, ASKED);
  }
  return HANDLED;
}

/** A request of ours. */
function isUnanswered(row: Invite): boolean {
  return !!row.recipientUserId && isUndecided(row);
}

/** Also once it has expired: the answer was given in time, and may have been long on its way. */
function isUndecided({ status }: Invite): boolean {
  return status === 'pending' || status === 'expired';
}

function toNote(text: string): string {
  return cutText(text.replace(/[\p{Cc}\p{Cf}]+/gu, ' '), NOTE_MAX_LENGTH);
}
