import type { NotificationLevel, NotificationRow } from './notifications';

export type NotificationInterrupt = 'none' | 'alarm' | 'sound' | 'silent';

export interface NotificationAttention {
  active: boolean;
  interrupt: NotificationInterrupt;
  /** Whether it adds to the badge's number. */
  counts: boolean;
  dot: boolean;
}

type Timing = Pick<NotificationRow, 'createdAt' | 'snoozedUntil'>;
type Standing = Timing &
  Pick<NotificationRow, 'level' | 'muted' | 'expiresAt' | 'seenAt' | 'handledAt'>;

/** How long after its start a notification may interrupt: a device that catches up stays calm. */
export const NOTIFICATION_FRESH_MS = 5 * 60_000;
export const NOTIFICATION_PRIORITY_RING_MS = 30 * 60_000;

/** How a notification stands. `quietLoud` is true during a pause; `freshAt` is when this device first had it. */
export function notificationAttention(
  row: Standing,
  now: number,
  quietLoud = false,
  freshAt = now,
): NotificationAttention {
  if (!isActive(row, now)) return { active: false, interrupt: 'none', counts: false, dot: false };
  const level = row.muted ? 'background' : row.level;
  const startedAt = notificationStartedAt(row);
  const ageMs = now - startedAt;
  const isDue =
    level === 'priority'
      ? ageMs < NOTIFICATION_PRIORITY_RING_MS && freshAt - startedAt < NOTIFICATION_FRESH_MS
      : ageMs < NOTIFICATION_FRESH_MS;
  return {
    active: true,
    interrupt: ageMs >= 0 && isDue ? levelToInterrupt(level, quietLoud) : 'none',
    counts: level === 'priority' || level === 'loud',
    dot: level === 'quiet' && !row.seenAt,
  };
}

export function notificationBadge(
  rows: readonly Standing[],
  now: number,
): { count: number; dot: boolean } {
  const attentions = rows.map((row) => notificationAttention(row, now));
  return {
    count: attentions.filter(({ counts }) => counts).length,
    dot: attentions.some(({ dot }) => dot),
  };
}

/** A snooze that ends starts the notification afresh. */
export function notificationStartedAt({ createdAt, snoozedUntil = createdAt }: Timing): number {
  return Math.max(createdAt.getTime(), snoozedUntil.getTime());
}

function isActive({ handledAt, expiresAt, snoozedUntil }: Standing, now: number): boolean {
  if (handledAt || (expiresAt && expiresAt.getTime() <= now)) return false;
  return !snoozedUntil || snoozedUntil.getTime() <= now;
}

function levelToInterrupt(level: NotificationLevel, quietLoud: boolean): NotificationInterrupt {
  switch (level) {
    case 'priority':
      return 'alarm';
    case 'loud':
      return quietLoud ? 'silent' : 'sound';
    case 'quiet':
      return 'silent';
    case 'background':
      return 'none';
  }
}
