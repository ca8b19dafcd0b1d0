import type { NotificationSummary } from '../../../sdk/contracts/system/notifications-shape';
import { classNames } from '../../base/class-names';
import { hasNotificationBadge } from '../../clients/notifications';

export interface NotificationBadgeProps {
  summary: NotificationSummary;
  /** Where it stands: "corner" is the upper right one of the positioned element around it. */
  placement?: 'corner' | 'inline';
  testId?: string;
}

const MAX_SHOWN_COUNT = 99;

/** A count or a dot. The label of the button that shows it says the same in words. */
export function NotificationBadge({
  summary,
  placement = 'corner',
  testId = 'notification',
}: NotificationBadgeProps) {
  if (!hasNotificationBadge(summary)) return null;
  const { count } = summary;
  const form = count > 0 ? 'count' : 'dot';
  return (
    <span
      className={classNames(`orvel-notification-${form}`, placement === 'corner' && 'is-corner')}
      data-testid={`${testId}-${form}`}
      aria-hidden
    >
      {count > MAX_SHOWN_COUNT ? `${MAX_SHOWN_COUNT}+` : count || null}
    </span>
  );
}

export function bellIconOf(summary: NotificationSummary): string {
  if (summary.paused) return 'bi-bell-slash';
  return hasNotificationBadge(summary) ? 'bi-bell-fill' : 'bi-bell';
}
