/*
 * Draws the strip's bell button and, while its dropdown is open, a popover with the notifications
 * panel. Icon, badge and label are all worked out from the one summary read at the top of a
 * render, so they agree with each other. The dropdown hook holds the open state, and its `close`
 * is handed to the panel.
 */
import { useDropdown } from '../base/hooks/use-dropdown';
import { notificationBadgeLabel, useNotificationSummary } from '../clients/notifications';
import { Icon } from '../components/icon';
import { bellIconOf, NotificationBadge } from '../screens/notifications/notification-badge';
import { NotificationsPanel } from '../screens/notifications/notifications-panel';
import { StripSurface } from './strip-menu';

export function NotificationBell({ compact = false }: { compact?: boolean }) {
  const summary = useNotificationSummary();
  const { isOpen, close, rootProps, toggleProps } = useDropdown();
  // Names the button for screen readers too; the " (paused)" ending goes into the tooltip alone.
  const label = notificationBadgeLabel(summary);
  return (
    <div className="orvel-strip-anchor orvel-bell" {...rootProps}>
      <button
        type="button"
        className="orvel-strip-button position-relative"
        style={compact ? { minWidth: 30 } : undefined}
        title={summary.paused ? `${label} (paused)` : label}
        aria-label={label}
        aria-haspopup="dialog"
        {...toggleProps}
      >
        <Icon name={bellIconOf(summary)} />
        <NotificationBadge summary={summary} />
      </button>
      {isOpen && (
        <StripSurface className="orvel-bell-popover" role="dialog" aria-label="Notifications">
          <NotificationsPanel onClose={close} />
        </StripSurface>
      )}
    </div>
  );
}
