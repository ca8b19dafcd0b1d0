// Opening a notification ends it. One without a link leads only to the list, where it would be gone
// before it was read, so it stays there a moment longer.
import type { NotificationRow } from '../../../sdk/data/notifications/notifications';
import { observable } from '../../../sdk/events/observable';

export interface JustOpened {
  notification: NotificationRow;
  until: number;
}

export interface ListedNotification {
  notification: NotificationRow;
  countdownUntil?: number;
}

export const JUST_OPENED_MS = 5000;
export const justOpenedNotifications = observable<JustOpened[]>([]);

export function rememberJustOpened(row: NotificationRow): void {
  const now = new Date();
  const entry: JustOpened = {
    notification: { ...row, seenAt: row.seenAt ?? now, handledAt: now, handledAs: 'opened' },
    until: now.getTime() + JUST_OPENED_MS,
  };
  const others = justOpenedNotifications().filter(
    ({ notification }) => notification.notificationId !== row.notificationId,
  );
  justOpenedNotifications([...others, entry]);
  setTimeout(
    () => justOpenedNotifications(justOpenedNotifications().filter((each) => each !== entry)),
    JUST_OPENED_MS,
  );
}

/** The list, newest first, with each just-opened notification in its place. */
export function withJustOpened(
  notifications: readonly NotificationRow[],
  justOpened: readonly JustOpened[],
): ListedNotification[] {
  const listed: ListedNotification[] = notifications.map((notification) => ({ notification }));
  for (const { notification, until } of justOpened) {
    const entry = { notification, countdownUntil: until };
    const rows = listed.map((each) => each.notification);
    const own = rows.findIndex((row) => row.notificationId === notification.notificationId);
    const older = rows.findIndex((row) => row.createdAt < notification.createdAt);
    if (own >= 0) listed[own] = entry;
    else listed.splice(older < 0 ? listed.length : older, 0, entry);
  }
  return listed;
}
