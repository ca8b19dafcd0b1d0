import type {
  NotificationDelivery,
  NotificationRetraction,
} from '../../data/notifications/envelope';
import type { NotificationLevel, NotificationRow } from '../../data/notifications/notifications';

export interface NotificationsContract {
  tools: {
    notify(input: NotifyInput): Promise<{ queued: number }>;
    deliverNotification(input: NotificationDelivery): Promise<{ accepted: boolean }>;
    deliverRetraction(input: NotificationRetraction): Promise<{ accepted: boolean }>;
    retractNotifications(input: RetractInput): Promise<{ retracted: number }>;
    listNotifications(input?: NotificationQuery): Promise<{ notifications: NotificationRow[] }>;
    actOnNotifications(input: NotificationActionInput): Promise<{ updated: number }>;
  };
  observables: { summary: NotificationSummary };
}

export interface NotifyInput {
  /** Absent for the signed-in user only. */
  recipientUserIds?: string[];
  level: NotificationLevel;
  title: string;
  body?: string;
  /** Such as "reply". The user can give each kind of an app's notifications a level of its own, or switch it off. */
  kind?: string;
  key?: string;
  once?: boolean;
  link?: string;
  expiresAt?: number;
}

export interface RetractInput {
  key: string;
  recipientUserIds?: string[];
}

export interface NotificationQuery {
  activeOnly?: boolean;
  notificationIds?: string[];
  limit?: number;
  before?: number;
  beforeId?: string;
}

export type NotificationAction = 'seen' | 'acknowledge' | 'dismiss' | 'open' | 'snooze';

export interface NotificationActionInput {
  action: NotificationAction;
  notificationIds?: string[];
  all?: boolean;
  snoozeMinutes?: number;
}

export interface NotificationSummary {
  /** The number on the badge. */
  count: number;
  /** Something is new that does not count. */
  dot: boolean;
  active: number;
  /** The ids of the priority notifications that ring now. */
  ringing: string[];
  paused: boolean;
  /** Changes with every new summary. */
  revision: number;
}

export const EMPTY_NOTIFICATION_SUMMARY: Readonly<NotificationSummary> = {
  count: 0,
  dot: false,
  active: 0,
  ringing: [],
  paused: false,
  revision: 0,
};
