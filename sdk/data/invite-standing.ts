import type { UserContext } from '../context/user-context';
import { signedByKey } from '../crypto/signatures';
import { type GroupMemberRole, getRoleLabel } from '../system/levels';
import { withoutDirectionMarks } from '../util/text';
import { derivedRowId } from './derived-row-id';
import { GroupMembers, membershipOf } from './groups/members';
import { isAfterRemoval } from './groups/membership';
import { type Invite, Invites } from './invites';

export type InviteClass = 'attention' | 'waiting' | 'history';
export type InviteAction = 'accept' | 'decline' | 'approve' | 'deny' | 'revoke';

export interface InviteTexts {
  title: string;
  detail?: string;
}

export function classifyInvite(row: Invite): InviteClass {
  if (row.status !== 'pending') return 'history';
  return actionsForInvite(row).some((action) => action !== 'revoke') ? 'attention' : 'waiting';
}

export function actionsForInvite(row: Invite): InviteAction[] {
  const { status, type, direction, mode, recipientUserId, counterpart } = row;
  if (status !== 'pending' || type === 'device') return [];
  if (direction === 'out') return ['revoke'];
  if (recipientUserId) return [];
  if (type === 'contact' || mode === 'direct') return ['accept', 'decline'];
  return mode === 'approve' && counterpart ? ['approve', 'deny'] : [];
}

/** `ownRole` is what `roleBeforeInvite` answers. */
export function describeInviteRow(row: Invite, ownRole?: GroupMemberRole): InviteTexts {
  const name = nameOfCounterpart(row);
  if (row.type === 'contact') return describeContactRow(row, name);
  if (row.type !== 'device') return describeGroupRow(row, name, ownRole);
  const title =
    row.direction === 'in' ? `Device request from ${name}` : `Device invite for ${name}`;
  return { title, detail: 'Device admission actions are not available yet.' };
}

/**
 * The role of a user whom another Admin has let in, so that the invite makes them no member. Whoever is invited after
 * they were in the group has a role too before they accept, but only by an invite.
 */
export async function roleBeforeInvite(
  userContext: UserContext,
  invite: Invite,
): Promise<GroupMemberRole | undefined> {
  const { groupId = '' } = invite;
  const { userDataContext, userId } = userContext;
  const isOffer = actionsForInvite(invite).includes('accept');
  if (!isOffer || !userContext.groupIds().includes(groupId)) return undefined;
  const group = userContext.getDataContext(groupId);
  const own = await membershipOf(group, userId);
  if (!own) return undefined;
  const others = await Invites(userDataContext).list({ groupId, direction: 'in' });
  if (!hasSaidYesSince(invite, others)) {
    if (isAfterRemoval(own)) return undefined;
    const signingKey = signedByKey(own);
    const byGiver = [invite, ...others].filter((it) => it.counterpart?.publicKey === signingKey);
    const isOffered = byGiver.some(({ mode, status }) => mode === 'direct' && status === 'pending');
    // The same Admin may have invited them twice, from two devices.
    const hasAccepted = byGiver.some(({ status }) => status === 'accepted');
    if (isOffered && !hasAccepted) return undefined;
  }
  return (await GroupMembers(group).roleOf(userId)) || undefined;
}

/** Whether the user has joined by another invite or link since, as when two Admins have invited them at once. */
export function hasSaidYesSince({ createdAt }: Invite, others: readonly Invite[]): boolean {
  return others.some(
    ({ direction, parentInviteId, resolvedAt = 0, status }) =>
      direction === 'in' && status === 'accepted' && !parentInviteId && +resolvedAt > +createdAt,
  );
}

/** There is no such invite. It stands for those of other Admins that only their guests still know. */
export function invitesOfOthersId(groupId = ''): string {
  return derivedRowId('Invites', ['byOthers', groupId]);
}

/** What an Admin is asked about such a guest, who has the group already, and waits for no letter. */
export function isOfUnheardGuest({ groupId, parentInviteId }: Invite): boolean {
  return parentInviteId === invitesOfOthersId(groupId);
}

export function nameOfCounterpart({ counterpart }: Invite): string {
  return withoutDirectionMarks(counterpart?.displayName ?? '') || counterpart?.userId || 'Someone';
}

function describeContactRow(row: Invite, name: string): InviteTexts {
  if (row.direction === 'in') {
    return row.recipientUserId
      ? { title: `Connection request to ${name}`, detail: 'Waiting for them to confirm.' }
      : { title: `${name} wants to connect`, detail: 'Accept to add them as a contact.' };
  }
  if (row.counterpart) {
    return { title: `Contact invite to ${name}`, detail: 'Waiting for them to accept.' };
  }
  return row.mode === 'profile'
    ? { title: 'Your profile QR', detail: 'Reusable; regenerate to revoke.' }
    : { title: 'Contact invite link', detail: 'Not used yet.' };
}

function describeGroupRow(row: Invite, name: string, ownRole?: GroupMemberRole): InviteTexts {
  const { direction, mode } = row;
  const group = withoutDirectionMarks(row.groupName ?? '') || 'a group';
  const role = typeof row.role === 'number' ? getRoleLabel(row.role) : undefined;
  if (direction === 'in' && row.recipientUserId) {
    return mode === 'open'
      ? // Their device may still put it to them, as after the removal of a member.
        {
          title: `Joining ${group}`,
          detail: `Completing automatically, unless ${name} has to approve it.`,
        }
      : { title: `Request to join ${group}`, detail: `Waiting for ${name} to approve.` };
  }
  if (mode === 'direct' && direction === 'in') {
    const terms = ownRole
      ? `You are a member already, as ${getRoleLabel(ownRole)}.`
      : role && `You would join as ${role}.`;
    return { title: `${name} invited you to ${group}`, detail: terms };
  }
  if (mode === 'direct') {
    return { title: `Invited ${name} to ${group}`, detail: 'Waiting for them to accept.' };
  }
  if (direction === 'in' && mode === 'open' && row.status === 'pending') {
    const detail =
      'Another device may know that the link was revoked, or that they were removed. If none comes to tell, you decide in ten minutes.';
    return { title: `${name} is joining ${group}`, detail };
  }
  if (isOfUnheardGuest(row)) {
    const detail = role ? `As ${role}. Approve or deny.` : 'Approve or deny.';
    return { title: `Another Admin let ${name} into ${group}`, detail };
  }
  if (direction === 'in' || row.counterpart) {
    const detail = role ? `Requested as ${role}. Approve or deny.` : 'Approve or deny.';
    return { title: `${name} wants to join ${group}`, detail };
  }
  const terms = mode === 'open' ? 'Open' : 'Approval required';
  return { title: `${group} invite link`, detail: role ? `${terms} · ${role}` : terms };
}
