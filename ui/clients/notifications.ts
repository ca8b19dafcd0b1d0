import { useEffect, useState } from 'react';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import {
  EMPTY_NOTIFICATION_SUMMARY,
  type NotificationActionInput,
  type NotificationQuery,
  type NotificationSummary,
  type NotificationsContract,
} from '../../sdk/contracts/system/notifications-shape';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import { observable } from '../../sdk/events/observable';
import { notificationsContractId } from '../../sdk/system/ids';
import { errorMessage } from '../../sdk/util/errors';
import { countOf } from '../../sdk/util/text';
import { useHostValue } from '../base/hooks/use-host-value';
import { NO_STORE } from './target-store';

export interface NotificationHostControls {
  state: 'unsupported' | 'blocked' | 'off' | 'on';
  description: string;
  detail?: string;
  enable?(): Promise<void>;
  disable?(): Promise<void>;
}

export interface NotificationsState {
  /** Absent until the first answer. A failed run leaves the earlier list. */
  notifications?: NotificationRow[];
  error?: string;
  summary: NotificationSummary;
}

const DATE_FIELDS = ['createdAt', 'expiresAt', 'seenAt', 'handledAt', 'snoozedUntil'] as const;

export const notificationsContract = hostContract<NotificationsContract>(
  notificationsContractId,
  1,
  NO_STORE,
);

/** Set by another host of this interface, such as a browser, which must ask before it may notify. */
export const notificationHostControls = observable<NotificationHostControls>();

export function useNotificationSummary(): NotificationSummary {
  return useHostValue(notificationsContract.observables.summary) ?? EMPTY_NOTIFICATION_SUMMARY;
}

/** The notifications, listed again with every new summary, which the host publishes after each change. */
export function useNotifications(query: NotificationQuery, enabled = true): NotificationsState {
  const summary = useNotificationSummary();
  const [listing, setListing] = useState<Omit<NotificationsState, 'summary'>>({});
  const queryKey = JSON.stringify(query);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new summary says that rows changed
  useEffect(() => {
    if (!enabled) return;
    let hasEnded = false;
    listNotifications(JSON.parse(queryKey)).then(
      (notifications) => hasEnded || setListing({ notifications }),
      (failure) => hasEnded || setListing((last) => ({ ...last, error: errorMessage(failure) })),
    );
    return () => {
      hasEnded = true;
    };
  }, [queryKey, enabled, summary]);

  return { ...listing, summary };
}

export async function listNotifications(query: NotificationQuery): Promise<NotificationRow[]> {
  const { notifications } = await notificationsContract.tools.listNotifications(query);
  return notifications.map(withDates);
}

/** Acts on notifications. Never fails: those that were not acted on simply stay in the lists. */
export async function actOnNotifications(input: NotificationActionInput): Promise<void> {
  try {
    await notificationsContract.tools.actOnNotifications(input);
  } catch (error) {
    console.warn('[notifications] action failed', error);
  }
}

export function hasNotificationBadge({ count, dot }: NotificationSummary): boolean {
  return count > 0 || dot;
}

export function notificationBadgeLabel({ count, dot }: NotificationSummary): string {
  if (count !== 0) return countOf(count, 'notification');
  return dot ? 'New notifications' : 'Notifications';
}

/** A provider may send its dates as texts or as milliseconds. */
function withDates(row: NotificationRow): NotificationRow {
  const dated = { ...row };
  for (const name of DATE_FIELDS) {
    const time = row[name];
    if (time !== undefined && time !== null) dated[name] = new Date(time);
  }
  return dated;
}
