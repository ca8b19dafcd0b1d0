/*
 * Shows one notification as a row with its level, text, source and age. Clicking the row opens it,
 * and a button dismisses it while it is still unhandled. A handled notification is dimmed and says
 * how it ended. One that was just opened also carries a countdown, which only displays the time
 * left: the entry is taken from the list by the timer set in rememberJustOpened.
 */
import { useState } from 'react';
import type { NotificationLevel } from '../../../sdk/data/notifications/notifications';
import { classNames } from '../../base/class-names';
import { actOnNotifications } from '../../clients/notifications';
import { Icon } from '../../components/icon';
import type { ListedNotification } from './just-opened';
import { openNotification } from './open-notification';
import { timeAgo } from './times';

export interface NotificationItemProps extends ListedNotification {
  groupName?: string;
  onOpened?(): void;
}

/**
 * A muted notification gets the background icon whatever its level is.
 */
const ICONS_BY_LEVEL: Record<NotificationLevel, string> = {
  priority: 'bi-alarm-fill text-danger',
  loud: 'bi-bell-fill text-primary',
  quiet: 'bi-bell text-secondary',
  background: 'bi-dot text-secondary',
};
const HANDLED_LABELS = {
  acknowledged: 'Acknowledged',
  dismissed: 'Dismissed',
  opened: 'Opened',
  retracted: 'No longer needed',
};

export function NotificationItem(props: NotificationItemProps) {
  const { notification, groupName, onOpened, countdownUntil } = props;
  const { notificationId, title, body, handledAs, handledAt } = notification;
  const handledLabel = handledAs && HANDLED_LABELS[handledAs];
  // Handled notifications do not count as new, even when they were never marked as seen.
  const isNew = !notification.seenAt && !handledAt;
  // Missing parts are dropped before joining, so no separator is left dangling when there is no
  // name or no group.
  const source = [notification.fromName, groupName].filter(Boolean).join(' · ');
  const standing = [handledLabel, timeAgo(notification.createdAt)].filter(Boolean).join(' · ');

  function open(): void {
    // The caller is told first, without waiting for the notification to open.
    onOpened?.();
    void openNotification(notification);
  }

  return (
    <div
      className={classNames('orvel-notification', handledLabel && 'opacity-75')}
      data-notification-id={notificationId}
    >
      <Icon name={ICONS_BY_LEVEL[notification.muted ? 'background' : notification.level]} />
      <button type="button" className="orvel-notification-main" onClick={open}>
        <span className={classNames('text-truncate', isNew && 'fw-semibold')} dir="auto">
          {title}
        </span>
        {body && (
          <span className="orvel-notification-body small" dir="auto">
            {body}
          </span>
        )}
        <span className={classNames('d-flex small', !handledLabel && 'text-body-secondary')}>
          <span className="text-truncate">{source}</span>
          <span className="orvel-notification-standing">
            {source && ' · '}
            {standing}
          </span>
        </span>
      </button>
      {!handledAt && (
        <button
          type="button"
          className="orvel-tab-close"
          title="Dismiss"
          aria-label={`Dismiss ${title}`}
          onClick={() =>
            void actOnNotifications({ action: 'dismiss', notificationIds: [notificationId] })
          }
        >
          <Icon name="bi-x" />
        </button>
      )}
      {countdownUntil !== undefined && <Countdown key={countdownUntil} until={countdownUntil} />}
    </div>
  );
}

function Countdown({ until }: { until: number }) {
  // Measured once at mount, so later renders leave the running animation's duration alone. Mounted
  // 2 seconds into a 5 second stay, it lasts 3000 ms; a moment already past gives 0. The parent
  // keys it by the end time, so a new end starts a fresh countdown.
  const [leftMs] = useState(() => Math.max(0, until - Date.now()));
  return (
    <div className="orvel-notification-countdown" style={{ animationDuration: `${leftMs}ms` }} />
  );
}
