/*
 * Builds the run-time definition of the invites contract from three groups of tools: issuing,
 * answering, and upkeep of what was issued. A typical group invite passes through all of them:
 * createGroupInvite makes a token, the other person calls acceptInvite, and in approve mode the
 * join request waits for approveJoinRequest or denyJoinRequest. The TypeScript signatures live in
 * invites-shape and have to be kept in step by hand.
 */
import { invitesContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, tool } from './declare';

export const INVITES_CONTRACT_VERSION = 1;
/**
 * Inserted into the role descriptions of createGroupInvite and inviteContactToGroup, so both give
 * the same numbers. It is text only and restricts nothing by itself.
 */
const ROLES = '20 Reader (the default), 40 Writer, 60 Admin or 80 Owner';

/**
 * Shared by the answering tools and revokeInvite. inviteContactToGroup has a description of its
 * own, because there the delivery state matters as well.
 */
const result = { 'result: object': 'The resulting status of the row.' };

export const getInvitesContractDefinition = declareSystemContract(
  invitesContractId,
  INVITES_CONTRACT_VERSION,
  () => ({
    name: 'System Invites',
    description: 'Issue, preview, accept, approve and revoke contact and group invites.',
    tools: [...issuingTools(), ...answeringTools(), ...upkeepTools()],
  }),
);

/**
 * The uses field mixes a number with a string, so its type is any and enumValues does the
 * narrowing: 1 and "unlimited" pass, while 2 or the string "1" fails validation. Without
 * enumValues, any would let those through.
 */
function issuingTools(): ContractTool[] {
  // In milliseconds: one day is 86400000. Left out, the invite keeps its normal lifetime, for
  // example one year for a profile QR.
  const lifetime = { 'expiresInMs?: number': 'Overrides the lifetime, in milliseconds.' };
  const group = { 'groupId: id': 'The group to invite to.' };
  const invite = { 'invite: object': 'The issued invite and its encodings.' };
  return [
    tool(
      'createContactInvite',
      'Issue a signed contact token as a link, a QR payload and a deep link.',
      {
        inputs: {
          'profile?: boolean': 'A reusable profile QR: unlimited uses, valid 1 year.',
          ...lifetime,
        },
        outputs: invite,
      },
    ),
    tool('createGroupInvite', 'Issue a signed group link token in approve or open mode.', {
      inputs: {
        ...group,
        'role?: number': `The role granted on joining: ${ROLES}.`,
        'mode?: string': '"approve" (the default) or "open".',
        ...lifetime,
        'uses?: any': {
          description: '1 or "unlimited" (the default).',
          enumValues: [1, 'unlimited'],
        },
      },
      outputs: invite,
    }),
    tool(
      'inviteContactToGroup',
      'Send a known contact a group approval that is ready to accept, without a link.',
      {
        inputs: {
          ...group,
          'userId: id': 'The contact.',
          'role?: number': `The role granted on accepting: ${ROLES}.`,
        },
        outputs: { 'result: object': "The invite row's id and its delivery state." },
      },
    ),
  ];
}

/**
 * acceptInvite marks both token and inviteId as optional, since either one can identify the
 * invite; the field list cannot say that one of them is needed. previewInvite comes first when a
 * person should see what a token offers before accepting it.
 */
function answeringTools(): ContractTool[] {
  const outputs = result;
  // Inbound, because the request comes from the person who wants to join. An id from the user's
  // own outbound invites does not fit here; revokeInvite takes those.
  const joinRequest = { 'inviteId: id': 'A pending inbound join request.' };
  return [
    tool(
      'previewInvite',
      'Verify a pasted or scanned token and describe it without acting on it.',
      {
        inputs: { 'token: string': 'A token, an invite URL or an orvel:// link.' },
        outputs: { 'preview: object': 'A summary of the verified token.' },
      },
    ),
    tool('acceptInvite', 'Accept a token or a pending inbound invite row.', {
      inputs: {
        'token?: string': 'The token, when accepting from paste or scan.',
        'inviteId?: id': 'A pending inbound row, when accepting from the list.',
        'trustLevel?: number': 'Trust in the new contact: 10 (the default), 30 or 50.',
      },
      outputs,
    }),
    tool('declineInvite', 'Decline a pending inbound invite.', {
      inputs: { 'inviteId: id': 'A pending inbound row.' },
      outputs,
    }),
    tool('approveJoinRequest', 'Approve a pending join request and send the group approval.', {
      inputs: { ...joinRequest, 'role?: number': "Overrides the invite's role." },
      outputs,
    }),
    tool('denyJoinRequest', 'Deny a pending join request.', {
      inputs: joinRequest,
      outputs,
    }),
  ];
}

/**
 * regenerateProfileInvite reaches further than its name suggests: raising the epoch revokes all
 * earlier tokens of the user, not just the old profile QR. To withdraw a single invite, use
 * revokeInvite. In syncMailbox, receiving comes before the retried sends, and the two counts are
 * separate.
 */
function upkeepTools(): ContractTool[] {
  return [
    tool('revokeInvite', "Revoke one of the user's outstanding invites.", {
      inputs: { 'inviteId: id': 'An outbound row.' },
      outputs: result,
    }),
    tool(
      'regenerateProfileInvite',
      "Raise the user's invite epoch, which revokes every earlier token, and issue a new profile QR.",
      { outputs: { 'invite: object': 'The new profile invite.' } },
    ),
    tool(
      'syncMailbox',
      'Fetch and process the queued mailbox messages, then retry the queued sends.',
      {
        outputs: {
          'received: number': 'How many messages were processed.',
          'sent: number': 'How many queued sends were delivered.',
        },
      },
    ),
    tool('listInvites', 'List invite rows, optionally filtered by status and direction.', {
      inputs: {
        'status?: string': '"pending", "accepted", "declined", "expired" or "revoked".',
        'direction?: string': '"in" or "out".',
      },
      outputs: { 'invites: object[]': 'The invite rows.' },
    }),
  ];
}
