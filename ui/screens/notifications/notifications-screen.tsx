import { useRef, useState } from 'react';
import type { NotificationQuery } from '../../../sdk/contracts/system/notifications-shape';
import { useObservable } from '../../base/hooks/use-observable';
import { actOnNotifications, useNotifications } from '../../clients/notifications';
import { Icon } from '../../components/icon';
import { Tabs } from '../../components/tabs';
import { justOpenedNotifications, withJustOpened } from './just-opened';
import { NotificationItem } from './notification-item';
import { NotificationSettingsView } from './notification-settings';
import { SmallButton } from './small-button';
import { useGroupNames } from './source-names';

const PAGE_SIZE = 100;

export function NotificationsScreen() {
  return (
    <div className="mx-auto p-1" style={{ maxWidth: '48rem' }}>
      <h1 className="h4 mb-3">Notifications</h1>
      <Tabs
        contentClassName="mt-3"
        tabs={[
          { name: 'Active', content: <ListView activeOnly />, transient: true, active: true },
          { name: 'History', content: <ListView activeOnly={false} />, transient: true },
          { name: 'Settings', content: <NotificationSettingsView />, transient: true },
        ]}
      />
    </div>
  );
}

function ListView({ activeOnly }: { activeOnly: boolean }) {
  const [paging, setPaging] = useState<Pick<NotificationQuery, 'before' | 'beforeId'>>();
  const top = useRef<HTMLDivElement>(null);
  const { notifications, error } = useNotifications({ activeOnly, limit: PAGE_SIZE, ...paging });
  const [justOpened] = useObservable(justOpenedNotifications);
  const groupNames = useGroupNames();
  if (error) {
    return (
      <div className="alert alert-warning d-flex gap-2 py-2" role="alert">
        <Icon name="bi-exclamation-triangle" />
        {error}
      </div>
    );
  }
  if (!notifications) return <p className="text-body-secondary">Loading…</p>;

  const listed = withJustOpened(notifications, activeOnly ? justOpened : []);
  const lastOfFullPage = notifications[PAGE_SIZE - 1];

  /** The button is at the end, where the next page would otherwise open too. */
  function turnTo(page: typeof paging): void {
    setPaging(page);
    top.current?.scrollIntoView();
  }

  return (
    <div ref={top}>
      {activeOnly && notifications.length > 0 && (
        <div className="d-flex justify-content-end gap-2 mb-2">
          <SmallButton onClick={() => void actOnNotifications({ action: 'seen', all: true })}>
            Mark all seen
          </SmallButton>
          <SmallButton onClick={() => void actOnNotifications({ action: 'dismiss', all: true })}>
            Clear all
          </SmallButton>
        </div>
      )}
      <div className="card overflow-hidden">
        {listed.length === 0 && (
          <div className="text-center text-body-secondary px-3 py-5">
            {activeOnly ? "You're all caught up." : 'No notifications yet.'}
          </div>
        )}
        {listed.map((entry) => (
          <NotificationItem
            key={entry.notification.notificationId}
            {...entry}
            groupName={groupNames.get(entry.notification.groupId)}
          />
        ))}
      </div>
      <div className="d-flex gap-2 mt-2">
        {paging && (
          <SmallButton onClick={() => turnTo(undefined)}>Newest notifications</SmallButton>
        )}
        {lastOfFullPage && (
          <SmallButton
            onClick={() =>
              turnTo({
                before: lastOfFullPage.createdAt.getTime(),
                beforeId: lastOfFullPage.notificationId,
              })
            }
          >
            Older notifications
          </SmallButton>
        )}
      </div>
    </div>
  );
}
