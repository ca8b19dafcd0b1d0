/*
 * Shows a short list of active notifications, with ways to clear them, go back to a menu or go on
 * to the full screen. The rows come from a query hook, and an effect reports the unseen ones as
 * seen each time the list changes. Both an opened item and the link to the full screen use
 * onClose, so whoever renders the panel decides how it goes away.
 */
import { useEffect } from 'react';
import { classNames } from '../../base/class-names';
import { plainFailure } from '../../base/plain-failure';
import { actOnNotifications, useNotifications } from '../../clients/notifications';
import { Icon } from '../../components/icon';
import { goToTabPath } from '../../navigation/navigate';
import { NotificationItem } from './notification-item';
import { NOTIFICATIONS_PATH } from './open-notification';
import { useGroupNames } from './source-names';

export interface NotificationsPanelProps {
  onClose(): void;
  /** Leads back to the menu in whose place the panel stands. */
  onBack?(): void;
  /**
   * Lets the list grow within a flex column. Otherwise it scrolls once it is taller than 24rem.
   */
  fillHeight?: boolean;
}

/**
 * Limits what is marked as seen as well as what is shown: with 25 unseen notifications, the first
 * list reports 20.
 */
const PANEL_LIMIT = 20;
const NOTE_CLASS = 'text-center px-3 py-4';
const LINK_CLASS = 'btn btn-sm btn-link text-decoration-none';

/** The newest active notifications. Whatever it lists counts as seen. */
export function NotificationsPanel({ onClose, onBack, fillHeight }: NotificationsPanelProps) {
  const { notifications, error } = useNotifications({ activeOnly: true, limit: PANEL_LIMIT });
  const groupNames = useGroupNames();

  // Runs after the rows are rendered, and again for each new list. Once the rows come back with
  // seenAt set, the filter leaves nothing and no further action is sent, which ends the cycle.
  useEffect(() => {
    const unseen = notifications?.filter(({ seenAt }) => !seenAt) ?? [];
    const notificationIds = unseen.map(({ notificationId }) => notificationId);
    // An empty list of ids is not sent, as happens before loading and when every row has been
    // seen.
    if (notificationIds.length > 0) void actOnNotifications({ action: 'seen', notificationIds });
  }, [notifications]);

  function showScreen(): void {
    onClose();
    goToTabPath(NOTIFICATIONS_PATH);
  }

  // The order of the checks matters. An error wins over rows that are still held, and then an
  // undefined list means loading, while an empty one means that nothing is active.
  function body() {
    if (error) return <div className={`${NOTE_CLASS} text-danger`}>{plainFailure(error)}</div>;
    if (!notifications?.length) {
      const note = notifications ? "You're all caught up." : 'Loading…';
      return <div className={`${NOTE_CLASS} text-body-secondary`}>{note}</div>;
    }
    return notifications.map((notification) => (
      <NotificationItem
        key={notification.notificationId}
        notification={notification}
        groupName={groupNames.get(notification.groupId)}
        onOpened={onClose}
      />
    ));
  }

  return (
    <div className="orvel-notifications-panel">
      <div className="orvel-notifications-head border-bottom">
        {onBack ? <BackButton onClick={onBack} /> : <h2 className="h6 mb-0 px-2">Notifications</h2>}
        {Boolean(notifications?.length) && (
          <button
            type="button"
            className={LINK_CLASS}
            onClick={() => void actOnNotifications({ action: 'dismiss', all: true })}
          >
            Clear all
          </button>
        )}
      </div>
      <div
        className={classNames('overflow-y-auto', fillHeight && 'flex-grow-1')}
        style={{ maxHeight: fillHeight ? undefined : '24rem' }}
      >
        {body()}
      </div>
      <div className="d-grid border-top p-1">
        <button type="button" className={LINK_CLASS} onClick={showScreen}>
          History and settings
        </button>
      </div>
    </div>
  );
}

/**
 * The hidden text makes the button read "Back to the menu: Notifications" to a screen reader,
 * where the eye gets only the chevron and the title.
 */
function BackButton({ onClick }: { onClick(): void }) {
  return (
    // biome-ignore lint/a11y/noAutofocus: the button that had the focus has gone with the menu
    <button type="button" className="btn btn-sm fw-bold" autoFocus onClick={onClick}>
      <Icon name="bi-chevron-left" className="me-2" />
      <span className="visually-hidden">Back to the menu: </span>
      Notifications
    </button>
  );
}
