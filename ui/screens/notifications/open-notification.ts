import { z } from 'zod';
import type { NotificationRow } from '../../../sdk/data/notifications/notifications';
import { subscribe } from '../../../sdk/events/events';
import { sleep } from '../../../sdk/util/timers';
import { actOnNotifications, listNotifications } from '../../clients/notifications';
import { goToTabPath } from '../../navigation/navigate';
import { openInGroup } from '../../navigation/open-in-group';
import { rememberJustOpened } from './just-opened';

export const NOTIFICATIONS_PATH = 'notifications';
export const OPEN_NOTIFICATION_WAIT = { totalMs: 10_000, everyMs: 500 };

const popupClickSchema = z.object({ notificationId: z.string().min(1) });

/** Records a notification as opened, and shows what it is about in its own group. */
export async function openNotification(notification: NotificationRow): Promise<void> {
  const { notificationId, link, groupId } = notification;
  await actOnNotifications({ action: 'open', notificationIds: [notificationId] });
  if (!link) rememberJustOpened(notification);
  if (!link || !(await openInGroup(link, groupId))) goToTabPath(NOTIFICATIONS_PATH);
}

/** Opens a popup's notification, whose row may reach this device only after the click. */
export async function openNotificationById(notificationId: string): Promise<void> {
  const deadline = Date.now() + OPEN_NOTIFICATION_WAIT.totalMs;
  for (;;) {
    const [row] = await listNotifications({ notificationIds: [notificationId], limit: 1 });
    if (row) return openNotification(row);
    const leftMs = deadline - Date.now();
    if (leftMs <= 0) return goToTabPath(NOTIFICATIONS_PATH);
    await sleep(Math.min(leftMs, OPEN_NOTIFICATION_WAIT.everyMs));
  }
}

/** Opens the notification whenever one of the operating system's popups is clicked. */
export function listenForPopupClicks(): void {
  subscribe('ui:openNotification', ({ data }) => {
    const click = popupClickSchema.safeParse(data).data;
    if (!click) return;
    openNotificationById(click.notificationId).catch((error) =>
      console.warn('[notifications] opening failed', error),
    );
  });
}
