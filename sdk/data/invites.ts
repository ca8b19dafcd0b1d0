/*
 * Defines the form of an invite row, the table that keeps such rows, and a query for the people
 * who have yet to answer. The types are inferred from the schemas, so a change there reaches the
 * code that uses them. Direction, type, mode and status together tell what a row stands for, but
 * each is checked on its own: the schema does not refuse an odd combination.
 */
import { z } from 'zod';
import type { DataContext } from '../context/data-context';
import {
  dataBoxSchema,
  inviteEpochSchema,
  inviteIdentitySchema,
  inviteNonceSchema,
  orvelInviteSchema,
} from '../invites/shapes';
import { zodPeerId } from '../orm/schema/field-schemas';
import { GroupMemberRole } from '../system/levels';
import { defineSystemTable } from './system-table';

/** How long rows that are no longer pending are kept. */
export const INVITE_HISTORY_RETENTION_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * Only 'pending' is open; the other four count as history. A value taken out of this list would
 * make rows that hold it fail to parse.
 */
export const inviteStatusSchema = z.enum(['pending', 'accepted', 'declined', 'expired', 'revoked']);
export type InviteStatus = z.infer<typeof inviteStatusSchema>;

export const inviteModeSchema = z.enum(['direct', 'approve', 'open', 'profile', 'contact']);
export type InviteMode = z.infer<typeof inviteModeSchema>;

export const inviteDeliveryStateSchema = z.enum(['queued', 'sent']);
export type InviteDeliveryState = z.infer<typeof inviteDeliveryStateSchema>;

/**
 * Group fields, role and counterpart are optional because one schema serves all types, so readers
 * must cope without them. The creation time comes from a function, which gives each parsed row its
 * own time, while `expiresAt` has no default and must be given.
 */
export const inviteSchema = z.object({
  inviteId: zodPeerId,
  direction: z.enum(['in', 'out']).describe('Whether the user received or issued the invite'),
  type: z.enum(['contact', 'group', 'device']).describe('What the invite is for'),
  status: inviteStatusSchema.default('pending'),
  mode: inviteModeSchema,
  counterpart: inviteIdentitySchema.optional().describe('The other person'),
  counterpartDeviceId: zodPeerId.optional().describe("The other person's device"),
  nonce: inviteNonceSchema.optional(),
  groupId: zodPeerId.optional(),
  groupName: z.string().optional(),
  role: z.nativeEnum(GroupMemberRole).optional().describe('The role a group invite grants'),
  token: orvelInviteSchema.optional(),
  payload: dataBoxSchema.optional(),
  epoch: inviteEpochSchema.describe("The user's invite epoch when the invite was made"),
  parentInviteId: zodPeerId.optional().describe('The invite this one belongs to'),
  deliveryState: inviteDeliveryStateSchema.optional(),
  recipientUserId: zodPeerId.optional(),
  createdAt: z.date().default(() => new Date()),
  expiresAt: z.date(),
  resolvedAt: z.date().optional().describe('When it stopped being pending'),
  note: z.string().max(500).optional().describe('Status text for the screens'),
});
export type Invite = z.infer<typeof inviteSchema>;

/**
 * Each name gets an index of its own; none spans several fields.
 */
const INDEXED = ['status', 'direction', 'groupId', 'parentInviteId', 'nonce', 'deliveryState'];

export const Invites = defineSystemTable({
  name: 'Invites',
  description: 'Pending and historical contact and group invites, synced across my devices.',
  primaryKeyName: 'inviteId',
  iconClassName: 'bi bi-envelope-paper',
  indexes: INDEXED.map((name) => ({ fields: [name] })),
  schema: inviteSchema,
});

/** The people whom the user has invited directly to a group, and who have yet to answer. */
export async function awaitedUserIds(personal: DataContext, groupId: string): Promise<Set<string>> {
  // Goes by the stored status and does not look at `expiresAt`, so a row past that date counts
  // until its status changes.
  const invites = await Invites(personal).list({
    groupId,
    direction: 'out',
    mode: 'direct',
    status: 'pending',
  });
  // A row without a counterpart adds nothing, and two invites to the same person give one id.
  return new Set(invites.flatMap(({ counterpart }) => counterpart?.userId ?? []));
}
