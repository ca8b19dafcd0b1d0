/*
 * Describes invite tokens and the sealed envelope around invite messages as zod schemas, from
 * which the types are inferred. The contents of a token are checked with their group rule before
 * signing, and the signature is then added as the last field. Strict objects refuse unknown fields
 * instead of dropping them.
 */
import { z } from 'zod';
import { anchorListSchema } from '../identity/anchors';
import { zodPeerId } from '../orm/schema/field-schemas';
import { GroupMemberRole } from '../system/levels';

export const INVITE_NAME_MAX_LENGTH = 100;

/**
 * Tokens and envelopes must both have exactly this number, so raising it makes parsing refuse all
 * that were made before.
 */
export const ORVEL_INVITE_VERSION = 1;

/**
 * Unpadded base64url takes 43 characters for 32 bytes: 256 bits at 6 a character, rounded up. By
 * the same sum, 22 characters hold 16 bytes and 86 hold 64.
 */
const keySchema = base64urlOfLength(43);
export const inviteNonceSchema = base64urlOfLength(22);
export const inviteEpochSchema = z.number().int().min(0);

/** The person who invites or answers, as they present themselves. */
export const inviteIdentitySchema = z.strictObject({
  userId: zodPeerId,
  publicKey: keySchema,
  publicBoxKey: keySchema,
  displayName: z.string().max(INVITE_NAME_MAX_LENGTH).optional(),
  anchors: anchorListSchema.optional(),
  anchorsSignature: z.string().max(200).optional(),
});
export type InviteIdentity = z.infer<typeof inviteIdentitySchema>;

export const groupInviteModeSchema = z.enum(['approve', 'open']);
export type GroupInviteMode = z.infer<typeof groupInviteModeSchema>;

export const inviteGroupSchema = z.strictObject({
  groupId: zodPeerId,
  name: z.string().max(200),
  publicKey: keySchema,
  publicBoxKey: keySchema,
  role: z.nativeEnum(GroupMemberRole),
  mode: groupInviteModeSchema,
});
export type InviteGroup = z.infer<typeof inviteGroupSchema>;

export const inviteUsesSchema = z.union([z.literal(1), z.literal('unlimited')]);
export type InviteUses = z.infer<typeof inviteUsesSchema>;

// The order of the fields here is their order in a token's text.
const contentsSchema = z.strictObject({
  v: z.literal(ORVEL_INVITE_VERSION),
  type: z.enum(['contact', 'group']),
  inviter: inviteIdentitySchema,
  expiresAt: z.string().datetime(),
  nonce: inviteNonceSchema,
  epoch: inviteEpochSchema,
  uses: inviteUsesSchema,
  group: inviteGroupSchema.optional(),
});

export const orvelInviteContentsSchema = contentsSchema.refine(
  ({ type, group }) => (type === 'group') === (group !== undefined),
  'Group tokens must carry group facts and contact tokens must not',
);
export type OrvelInviteContents = z.infer<typeof orvelInviteContentsSchema>;

/**
 * Extends the schema without the group rule. `parseInviteToken` therefore parses the contents
 * again with `orvelInviteContentsSchema`.
 */
export const orvelInviteSchema = contentsSchema.extend({ signature: base64urlOfLength(86) });
export type OrvelInvite = z.infer<typeof orvelInviteSchema>;

export const dataBoxSchema = z.strictObject({
  contents: z.string().min(1),
  nonce: z.string().min(1),
  fromPublicKey: keySchema,
});

export const inviteEnvelopeSchema = z.strictObject({
  v: z.literal(ORVEL_INVITE_VERSION),
  to: zodPeerId,
  box: dataBoxSchema,
});
export type InviteEnvelope = z.infer<typeof inviteEnvelopeSchema>;

/**
 * Has to stay a function declaration: the constants above call it while the module loads, before
 * this line is reached.
 */
function base64urlOfLength(length: number) {
  return z.string().regex(new RegExp(`^[A-Za-z0-9_-]{${length}}$`));
}
