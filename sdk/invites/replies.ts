import { z } from 'zod';
import { zodPeerId } from '../orm/schema/field-schemas';
import {
  inviteEpochSchema,
  inviteIdentitySchema,
  inviteNonceSchema,
  orvelInviteSchema,
} from './shapes';

// Messages that answer an invite. Another one, a group's approval, carries table rows and so stands above the tables,
// in `group-approval/`, with the envelope that takes them all.

export const contactReplySchema = z.strictObject({
  kind: z.literal('contact-reply'),
  inviteNonce: inviteNonceSchema,
  inviteEpoch: inviteEpochSchema,
  responder: inviteIdentitySchema,
  responderDeviceId: zodPeerId,
});
export type ContactReply = z.infer<typeof contactReplySchema>;

export const groupJoinRequestSchema = z.strictObject({
  kind: z.literal('group-join-request'),
  token: orvelInviteSchema,
  requester: inviteIdentitySchema,
  requesterDeviceId: zodPeerId,
});
export type GroupJoinRequest = z.infer<typeof groupJoinRequestSchema>;

export const inviteDeclineSchema = z.strictObject({
  kind: z.literal('invite-decline'),
  inviteNonce: inviteNonceSchema,
  groupId: zodPeerId.optional(),
  by: inviteIdentitySchema,
  reason: z.string().max(200).optional(),
});
export type InviteDecline = z.infer<typeof inviteDeclineSchema>;

export const inviteAcceptedSchema = z.strictObject({
  kind: z.literal('invite-accepted'),
  inviteNonce: inviteNonceSchema,
  groupId: zodPeerId.optional(),
  by: inviteIdentitySchema,
  byDeviceId: zodPeerId,
});
export type InviteAccepted = z.infer<typeof inviteAcceptedSchema>;
