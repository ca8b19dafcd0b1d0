/*
 * Turns an invite row into what a list shows of it: its class, the actions it offers, and a title
 * with a detail. It works from the row alone and touches no store. The class follows from the
 * actions, while the texts are chosen separately by type, direction, mode and counterpart, so a
 * new mode has to be considered in both places.
 */
import { getRoleLabel } from '../system/levels';
import { withoutDirectionMarks } from '../util/text';
import type { Invite } from './invites';

export type InviteClass = 'attention' | 'waiting' | 'history';
export type InviteAction = 'accept' | 'decline' | 'approve' | 'deny' | 'revoke';

export interface InviteTexts {
  title: string;
  detail?: string;
}

/**
 * Revoking alone does not call for attention. An outgoing row gives only 'revoke' and is waiting,
 * as is one without actions; an incoming direct one gives 'accept' and 'decline' and needs
 * attention.
 */
export function classifyInvite(row: Invite): InviteClass {
  if (row.status !== 'pending') return 'history';
  return actionsForInvite(row).some((action) => action !== 'revoke') ? 'attention' : 'waiting';
}

export function actionsForInvite(row: Invite): InviteAction[] {
  const { status, type, direction, mode, recipientUserId, counterpart } = row;
  if (status !== 'pending' || type === 'device') return [];
  if (direction === 'out') return ['revoke'];
  // An incoming row with a recipient is the user's own request, as the texts below have it, so the
  // answer is up to the other side.
  if (recipientUserId) return [];
  if (type === 'contact' || mode === 'direct') return ['accept', 'decline'];
  // Without a counterpart there is nobody yet to approve or deny.
  return mode === 'approve' && counterpart ? ['approve', 'deny'] : [];
}

export function describeInviteRow(row: Invite): InviteTexts {
  const name = nameOfCounterpart(row);
  if (row.type === 'contact') return describeContactRow(row, name);
  if (row.type !== 'device') return describeGroupRow(row, name);
  const title =
    row.direction === 'in' ? `Device request from ${name}` : `Device invite for ${name}`;
  return { title, detail: 'Device admission actions are not available yet.' };
}

export function nameOfCounterpart({ counterpart }: Invite): string {
  // The tests are for empty text, not just for a missing name, because nothing may be left once
  // the marks are gone.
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

function describeGroupRow(row: Invite, name: string): InviteTexts {
  const { direction, mode } = row;
  const group = withoutDirectionMarks(row.groupName ?? '') || 'a group';
  // Tested by type, so that a role with the value 0 would still get its label.
  const role = typeof row.role === 'number' ? getRoleLabel(row.role) : undefined;
  // Has to come before the tests of the mode, or the user's own request would read as somebody
  // else's wish to join.
  if (direction === 'in' && row.recipientUserId) {
    return mode === 'open'
      ? {
          title: `Joining ${group}`,
          detail: 'Completing automatically; no approval is required.',
        }
      : { title: `Request to join ${group}`, detail: `Waiting for ${name} to approve.` };
  }
  if (mode === 'direct') {
    return direction === 'in'
      ? { title: `${name} invited you to ${group}`, detail: role && `You would join as ${role}.` }
      : { title: `Invited ${name} to ${group}`, detail: 'Waiting for them to accept.' };
  }
  if (direction === 'in' || row.counterpart) {
    const detail = role ? `Requested as ${role}. Approve or deny.` : 'Approve or deny.';
    return { title: `${name} wants to join ${group}`, detail };
  }
  // What remains is an outgoing link without a counterpart. An open one for a Reader gives "Open ·
  // Reader", and without a role just "Open".
  const terms = mode === 'open' ? 'Open' : 'Approval required';
  return { title: `${group} invite link`, detail: role ? `${terms} · ${role}` : terms };
}
