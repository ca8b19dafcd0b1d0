import { z } from 'zod';
import { NOTIFY_MAX_RECIPIENTS } from '../../sdk/contracts/system/notifications';
import type { NotifyInput, RetractInput } from '../../sdk/contracts/system/notifications-shape';
import {
  isNotificationRetraction,
  type NotificationDelivery,
  type NotificationRetraction,
  notificationDeliverySchema,
  notificationRetractionSchema,
} from '../../sdk/data/notifications/envelope';
import {
  NOTIFICATION_BODY_MAX,
  NOTIFICATION_TITLE_MAX,
  notificationLinkPrefix,
} from '../../sdk/data/notifications/notifications';
import { withMentionNames } from '../../sdk/mentions/preview';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import { deterministicPeerId, newid } from '../../sdk/util/ids';
import { cutText } from '../../sdk/util/text';

/** What travels from one member to another. */
export type NotificationRecord = NotificationDelivery | NotificationRetraction;

/** Where a notification comes from, as the host established it. */
export interface NotificationSource {
  /** The user's id for the personal store. */
  readonly groupId: string;
  /** Absent for the system itself. */
  readonly sourcePackageId?: string;
}

type Sender = NotificationSource & Pick<NotificationDelivery, 'fromUserId' | 'fromName'>;

const ONCE_ID_PREFIX = '000ntf00';

const recipients = {
  recipientUserIds: z.array(z.string()).max(NOTIFY_MAX_RECIPIENTS).optional(),
};
/** What an app says, such as a long comment that mentions somebody, cut to what fits once the names are in. */
const shortText = (maxLength: number) =>
  z.string().transform((text) => cutText(withMentionNames(text, maxLength), maxLength));
const notifySchema = notificationDeliverySchema
  .pick({ level: true, kind: true, key: true, link: true, expiresAt: true })
  .extend({
    ...recipients,
    title: shortText(NOTIFICATION_TITLE_MAX).pipe(z.string().min(1)),
    body: shortText(NOTIFICATION_BODY_MAX).optional(),
    once: z.boolean().optional(),
  })
  .strip()
  .refine(({ once, key }) => !once || key, { path: ['once'], message: 'Needs a key' });
const retractSchema = notificationRetractionSchema.pick({ key: true }).extend(recipients).strip();

export function parseNotifyInput(input: unknown, source: NotificationSource): NotifyInput {
  const parsed = parseInput(notifySchema, input, 'Invalid notification');
  assertLinkOfSource({ ...source, link: parsed.link });
  return parsed;
}

export function parseRetractInput(input: unknown): RetractInput {
  return parseInput(retractSchema, input, 'Invalid retraction');
}

export function parseRecord(input: unknown): NotificationRecord {
  if (isNotificationRetraction(input)) {
    return parseInput(notificationRetractionSchema, input, 'Invalid retraction');
  }
  const delivery = parseInput(notificationDeliverySchema, input, 'Invalid notification');
  assertLinkOfSource(delivery);
  const { notificationId } = delivery;
  // Derived ids can be foreseen: by using one up, a member could silence another's notification.
  if (notificationId.startsWith(ONCE_ID_PREFIX) && notificationId !== onceIdOf(delivery)) {
    throw new Error('Invalid notification: notificationId: Derived for another sender or key');
  }
  return delivery;
}

export function makeDelivery(
  { recipientUserIds: _, once, ...content }: NotifyInput,
  sender: Sender,
  recipientUserId: string,
): NotificationDelivery {
  const delivery = { ...content, ...sender, recipientUserId, createdAt: Date.now() };
  return { ...delivery, notificationId: once ? onceIdOf(delivery) : newid() };
}

/** The id of a notification that is sent `once`. Every device derives the same one, so that the recipient gets one row. */
function onceIdOf(delivery: Omit<NotificationDelivery, 'notificationId'>): string {
  const { fromUserId, recipientUserId, groupId, sourcePackageId, key } = delivery;
  const parts = [fromUserId, recipientUserId, groupId, sourcePackageId ?? '', key ?? ''];
  return deterministicPeerId(ONCE_ID_PREFIX, JSON.stringify(parts));
}

/** A click on a package's notification leads to that package's screens, and nowhere else. */
function assertLinkOfSource({ link, sourcePackageId }: NotificationSource & { link?: string }) {
  if (!link || !sourcePackageId) return;
  const prefix = notificationLinkPrefix(sourcePackageId);
  if (link.startsWith(prefix)) return;
  throw new Error(`Invalid notification: link: Must begin with "${prefix}"`);
}
