/*
 * Holds the user's notification settings and works out what they mean for a notification. Matching
 * rules are sorted from general to specific, and the level and the leave for priority are then
 * each looked up from the end of that list. Pauses and the away time are read separately, and
 * absent settings lead to defaults throughout.
 */
import { userVar } from '../settings/persistent-var';
import type { NotificationLevel, NotificationRow } from './notifications';

/** Matches a notification that has every named value; a rule that names none matches all. */
export interface NotificationRule {
  /**
   * The first four fields are conditions, and the number of them that are set is the rule's
   * specificity. The last two are what the rule decides.
   */
  packageId?: string;
  groupId?: string;
  kind?: string;
  fromUserId?: string;
  level?: NotificationLevel | 'off';
  allowPriority?: boolean;
}

export interface NotificationSettings {
  rules?: NotificationRule[];
  /** Do not disturb until this time, in milliseconds. */
  pausedUntil?: number;
  /** Minutes without input after which a computer counts the user as away. */
  awayAfterMinutes?: number;
}

export type NotificationRequest = Pick<
  NotificationRow,
  'requestedLevel' | 'sourcePackageId' | 'groupId' | 'kind' | 'fromUserId'
>;

export const NOTIFICATION_SETTINGS_VAR = 'notificationSettings';
export const NOTIFICATION_AWAY_AFTER_MINUTES_DEFAULT = 5;
export const NOTIFICATION_AWAY_AFTER_MINUTES_RANGE = { min: 1, max: 60 } as const;

export const notificationSettingsVar = userVar<NotificationSettings>(NOTIFICATION_SETTINGS_VAR, {
  defaultValue: {},
});

/** The most specific rule that sets a value wins, and of equally specific ones the later. */
export function effectiveNotificationLevel(
  notification: NotificationRequest,
  settings: NotificationSettings | undefined,
  userId: string,
): { level: NotificationLevel; muted: boolean } {
  const rules = matchingRules(notification, settings?.rules ?? []);
  // Searches from the specific end and skips rules without a level, so a rule that just sets
  // `allowPriority` does not hide a more general one's level.
  const level = rules.findLast((rule) => rule.level)?.level ?? notification.requestedLevel;
  if (level === 'off') return { level: 'background', muted: true };

  const { fromUserId } = notification;
  const isFromOther = Boolean(fromUserId) && fromUserId !== userId;
  // Tests for a boolean, not for truth, so that an explicit false counts as a decision.
  const allowsPriority =
    rules.findLast((rule) => typeof rule.allowPriority === 'boolean')?.allowPriority ??
    !isFromOther;
  // This also holds for a priority level that a rule has set: for somebody else's notification it
  // becomes loud unless a rule allows priority.
  return { level: level === 'priority' && !allowsPriority ? 'loud' : level, muted: false };
}

export function notificationsPaused(
  settings: NotificationSettings | undefined,
  now: number,
): boolean {
  // Without an end time this compares `now` with itself, which gives false.
  return (settings?.pausedUntil ?? now) > now;
}

export function notificationAwayAfterMs(settings: NotificationSettings | undefined): number {
  const { min, max } = NOTIFICATION_AWAY_AFTER_MINUTES_RANGE;
  const wanted = settings?.awayAfterMinutes ?? Number.NaN;
  // `Number.isFinite` converts nothing, so the string "7" gives the default of 5. Numbers are
  // rounded and then clamped: 2.4 becomes 2, 0 becomes 1 and 90 becomes 60.
  const minutes = Number.isFinite(wanted)
    ? Math.min(max, Math.max(min, Math.round(wanted)))
    : NOTIFICATION_AWAY_AFTER_MINUTES_DEFAULT;
  return minutes * 60_000;
}

/** Least specific first. */
function matchingRules(
  notification: NotificationRequest,
  rules: readonly NotificationRule[],
): NotificationRule[] {
  // Sorting works on the new array that `map` makes, so the stored rules keep their order. The
  // sort is stable, which is what lets the later of two equally specific rules win.
  return rules
    .map((rule) => {
      // A named condition fails when the notification lacks that value: a rule for a sender does
      // not match one without `fromUserId`.
      const conditions = [
        [rule.packageId, notification.sourcePackageId],
        [rule.groupId, notification.groupId],
        [rule.kind, notification.kind],
        [rule.fromUserId, notification.fromUserId],
      ].filter(([wanted]) => wanted !== undefined);
      return { rule, conditions };
    })
    .filter(({ conditions }) => conditions.every(([wanted, actual]) => wanted === actual))
    .sort((one, other) => one.conditions.length - other.conditions.length)
    .map(({ rule }) => rule);
}
