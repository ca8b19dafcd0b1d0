/*
 * Defines the stored form of a notification: its levels, its limits and the table that holds it.
 * The row schema is the common source for the rest: envelopes borrow its field schemas, settings
 * read the requested level and the source fields, and attention is worked out from the level and
 * the dates. Nothing here applies those rules; the table just keeps their inputs and results.
 */
import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { defineSystemTable } from '../system-table';

/** Loudest first. */
export const notificationLevels = ['priority', 'loud', 'quiet', 'background'] as const;
export const notificationLevelSchema = z.enum(notificationLevels);
export type NotificationLevel = z.infer<typeof notificationLevelSchema>;

export const notificationHandledAsValues = [
  'acknowledged',
  'dismissed',
  'opened',
  'retracted',
] as const;
export type NotificationHandledAs = (typeof notificationHandledAsValues)[number];

/**
 * Counted as string length, in UTF-16 units, so an emoji may use up two.
 */
export const NOTIFICATION_TITLE_MAX = 200;
export const NOTIFICATION_BODY_MAX = 1000;
export const NOTIFICATION_FROM_NAME_MAX = 100;
/** Bounds `key` and `link`. */
export const NOTIFICATION_TOKEN_MAX = 500;

const token = z.string().max(NOTIFICATION_TOKEN_MAX);

/**
 * Both levels are kept because the settings rules start from `requestedLevel`; starting from
 * `level` would apply them to their own result. `muted` is separate from `level`, and attention
 * treats a muted row as background whatever its level says. A row stops being active once
 * `handledAt` is set, whichever way `handledAs` names.
 */
export const notificationSchema = z.object({
  notificationId: zodPeerId,
  level: notificationLevelSchema.describe("The level after the recipient's settings were applied"),
  requestedLevel: notificationLevelSchema.describe('The level the sender asked for'),
  title: z.string().max(NOTIFICATION_TITLE_MAX),
  body: z.string().max(NOTIFICATION_BODY_MAX).optional(),
  kind: z.string().max(64).optional().describe('Such as "reply"; settings can match on it'),
  key: token.optional().describe('By which the sender can retract it later'),
  link: token.optional().describe('Route that opens what the notification is about'),
  sourcePackageId: zodPeerId.optional().describe('Absent for the system itself'),
  groupId: zodPeerId.describe("The group it is about; the user's id for personal ones"),
  fromUserId: zodPeerId.optional().describe('Whose action caused it, when not the user'),
  fromName: z.string().max(NOTIFICATION_FROM_NAME_MAX).optional(),
  createdAt: z.date(),
  expiresAt: z.date().optional().describe('When it stops being active'),
  seenAt: z.date().optional().describe('When the user first saw it in the application'),
  handledAt: z.date().optional().describe('When it was dealt with'),
  handledAs: z.enum(notificationHandledAsValues).optional().describe('How it was dealt with'),
  snoozedUntil: z.date().optional(),
  muted: z.boolean().optional().describe('A settings rule turned this source off'),
});
export type NotificationRow = z.infer<typeof notificationSchema>;

/** Kept in the personal store, so that one is handled once for all of the user's devices. */
export const Notifications = defineSystemTable({
  name: 'Notifications',
  description: 'Notifications for the signed-in user, synced across their own devices',
  schema: notificationSchema,
  primaryKeyName: 'notificationId',
  indexes: [
    { fields: ['createdAt'] },
    { fields: ['handledAt'] },
    { fields: ['sourcePackageId', 'key'] },
  ],
});

/** What every link of a package's notifications begins with. */
export function notificationLinkPrefix(packageId: string): string {
  // The closing slash matters when links are compared with the prefix: without it, the prefix for
  // `ab` would also fit a link of package `abc`.
  return `package-nav/${packageId}/`;
}
