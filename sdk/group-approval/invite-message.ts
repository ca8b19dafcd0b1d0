import { z } from 'zod';
import {
  contactReplySchema,
  groupJoinRequestSchema,
  inviteAcceptedSchema,
  inviteDeclineSchema,
} from '../invites/replies';
import type { InviteIdentity } from '../invites/shapes';
import { groupApprovalSchema } from './approval-message';

/** Everything two users say to each other about an invite. */
export const inviteMessageSchema = z.discriminatedUnion('kind', [
  contactReplySchema,
  groupJoinRequestSchema,
  groupApprovalSchema,
  inviteDeclineSchema,
  inviteAcceptedSchema,
]);
export type InviteMessage = z.infer<typeof inviteMessageSchema>;

/** Who the message says it is from. For one that was received, use `verifyInviteSender`. */
export function inviteMessageSender(message: InviteMessage): InviteIdentity {
  switch (message.kind) {
    case 'contact-reply':
      return message.responder;
    case 'group-join-request':
      return message.requester;
    case 'group-approval':
      return message.approver;
    case 'invite-decline':
    case 'invite-accepted':
      return message.by;
  }
}
