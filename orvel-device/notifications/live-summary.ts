/*
 * Keeps the open notifications in memory and boils them down to one observable summary. Rows come
 * in through `note`, which records them and asks the throttle for a `publish`; that drops what has
 * expired, works out what is active and what rings, and arms a single timer for the next moment at
 * which time alone may change the result. The timer leads back to `publish`, so the chain goes on
 * while such a moment lies ahead.
 */
import {
  EMPTY_NOTIFICATION_SUMMARY,
  type NotificationSummary,
} from '../../sdk/contracts/system/notifications-shape';
import {
  NOTIFICATION_FRESH_MS,
  NOTIFICATION_PRIORITY_RING_MS,
  type NotificationAttention,
  notificationAttention,
  notificationBadge,
  notificationStartedAt,
} from '../../sdk/data/notifications/attention';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import {
  type NotificationSettings,
  notificationsPaused,
} from '../../sdk/data/notifications/settings';
import { observable } from '../../sdk/events/observable';
import { Throttle } from '../../sdk/util/throttle';
import { stepTowards, unrefTimer } from '../../sdk/util/timers';

interface OpenNotification {
  readonly row: NotificationRow;
  /** When this device first saw it in this run. */
  readonly freshAt: number;
}

// A device that catches up gets rows by the hundred, and every open list reloads on each summary.
const PUBLISH_INTERVAL_MS = 50;

/** Holds the notifications not dealt with, and publishes their summary whenever a change or time alone alters it. */
export class LiveSummary {
  readonly summary = observable<NotificationSummary>(EMPTY_NOTIFICATION_SUMMARY);
  readonly #getSettings: () => NotificationSettings;
  readonly #openById = new Map<string, OpenNotification>();
  readonly #throttle = new Throttle(() => this.publish(), PUBLISH_INTERVAL_MS);
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(getSettings: () => NotificationSettings) {
    this.#getSettings = getSettings;
  }

  /** Oldest first, so that the newest popup ends up on top. */
  rows(): NotificationRow[] {
    const rows = [...this.#openById.values()].map(({ row }) => row);
    return rows.sort((a, b) => a.createdAt.getTime() - b.createdAt.getTime());
  }

  attention(row: NotificationRow, now: number, isPaused: boolean): NotificationAttention {
    const freshAt = this.#openById.get(row.notificationId)?.freshAt;
    return notificationAttention(row, now, isPaused, freshAt);
  }

  note(row: NotificationRow, isDeleted = false): void {
    const { notificationId } = row;
    // An update keeps the first `freshAt`, so a row that changes again and again does not count as
    // new each time. Once dealt with it is forgotten, and starts afresh if it is opened again.
    const freshAt = this.#openById.get(notificationId)?.freshAt ?? Date.now();
    if (isDeleted || row.handledAt) this.#openById.delete(notificationId);
    else this.#openById.set(notificationId, { row: { ...row }, freshAt });
    this.#throttle.request();
  }

  publish(): void {
    if (this.#isDisposed) return;
    const now = Date.now();
    for (const [id, { row }] of this.#openById) {
      // An expiry at exactly `now` counts as past, in step with the timer, which waits only for
      // times after `now`.
      if (row.expiresAt && row.expiresAt.getTime() <= now) this.#openById.delete(id);
    }
    const settings = this.#getSettings();
    const paused = notificationsPaused(settings, now);
    const rows = this.rows();
    const active = rows.filter((row) => this.attention(row, now, paused).active);
    const ringing = active.filter((row) => this.attention(row, now, paused).interrupt === 'alarm');
    this.#publishAtFirstOf([settings.pausedUntil, ...rows.flatMap(boundariesOf)], now);
    this.summary({
      ...notificationBadge(active, now),
      active: active.length,
      ringing: ringing.map(({ notificationId }) => notificationId),
      paused,
      revision: this.summary().revision + 1,
    });
  }

  dispose(): void {
    // `publish` can still be called from outside after this, and without the flag it would arm a
    // new timer.
    this.#isDisposed = true;
    this.#throttle.dispose();
    clearTimeout(this.#timer);
  }

  #publishAtFirstOf(times: readonly (number | undefined)[], now: number): void {
    clearTimeout(this.#timer);
    // A missing time becomes 0 and so counts as past. With `now` at 1000, the times undefined,
    // 900, 6000 and 4000 give 4000; with none ahead the result stays infinite and no timer is set.
    const first = times.reduce<number>(
      (least, time = 0) => (time > now ? Math.min(least, time) : least),
      Number.POSITIVE_INFINITY,
    );
    if (!Number.isFinite(first)) return;
    // Waking before `first` does no harm: `publish` works everything out again and arms the timer
    // for what is left.
    this.#timer = unrefTimer(setTimeout(() => this.publish(), stepTowards(first)));
  }
}

/** The times at which a row's attention can change by itself. */
function boundariesOf(row: NotificationRow): (number | undefined)[] {
  const startedAt = notificationStartedAt(row);
  const interruptsForMs =
    row.level === 'priority' ? NOTIFICATION_PRIORITY_RING_MS : NOTIFICATION_FRESH_MS;
  return [startedAt, startedAt + interruptsForMs, row.expiresAt?.getTime()];
}
