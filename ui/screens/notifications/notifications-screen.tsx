/*
 * Lays out the notifications screen as three tabs: active notifications, history and settings. The
 * first two share one list component, which loads a page of rows and takes the cursor for the next
 * page from the last of them. On the active tab it also mixes in rows that were opened moments
 * ago. Its buttons for marking seen and clearing act on all notifications, not just on the page in
 * view.
 */
import { useRef, useState } from 'react';
import type { NotificationQuery } from '../../../sdk/contracts/system/notifications-shape';
import { useObservable } from '../../base/hooks/use-observable';
import { actOnNotifications, useNotifications } from '../../clients/notifications';
import { ActionButton } from '../../components/action-button';
import { StatusAlert } from '../../components/status-alert';
import { Tabs } from '../../components/tabs';
import { justOpenedNotifications, withJustOpened } from './just-opened';
import { NotificationItem } from './notification-item';
import { NotificationSettingsView } from './notification-settings';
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
  // Undefined stands for the newest page. Otherwise it holds the creation time and id of the last
  // row of the page before; the id goes along because several rows can share one millisecond.
  const [paging, setPaging] = useState<Pick<NotificationQuery, 'before' | 'beforeId'>>();
  const top = useRef<HTMLDivElement>(null);
  const { notifications, error } = useNotifications({ activeOnly, limit: PAGE_SIZE, ...paging });
  const [justOpened] = useObservable(justOpenedNotifications);
  const groupNames = useGroupNames();
  // These early returns must stay below the hooks, since React needs the same hooks in the same
  // order on each render.
  if (error) return <StatusAlert tone="warning">{error}</StatusAlert>;
  if (!notifications) return <p className="text-body-secondary">Loading…</p>;

  // An opened notification may no longer be among the active ones, so it is put back here for a
  // short while. History gets an empty array instead and shows the rows as loaded.
  const listed = withJustOpened(notifications, activeOnly ? justOpened : []);
  // Defined only for a full page, at index 99. With 40 rows there is no button for older ones;
  // with exactly 100 it appears even if the next page turns out empty. It reads the loaded rows
  // and not the merged list, in which extra rows would shift the index and so the cursor.
  const lastOfFullPage = notifications[PAGE_SIZE - 1];

  /** Shows another page from its top. The button is at the end, where the page would open otherwise. */
  function turnTo(page: typeof paging): void {
    setPaging(page);
    top.current?.scrollIntoView();
  }

  return (
    <div ref={top}>
      {activeOnly && notifications.length > 0 && (
        <div className="d-flex justify-content-end gap-2 mb-2">
          <ActionButton
            label="Mark all seen"
            onClick={() => void actOnNotifications({ action: 'seen', all: true })}
          />
          <ActionButton
            label="Clear all"
            onClick={() => void actOnNotifications({ action: 'dismiss', all: true })}
          />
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
        {paging && <ActionButton label="Newest notifications" onClick={() => turnTo(undefined)} />}
        {lastOfFullPage && (
          <ActionButton
            label="Older notifications"
            onClick={() =>
              turnTo({
                before: lastOfFullPage.createdAt.getTime(),
                beforeId: lastOfFullPage.notificationId,
              })
            }
          />
        )}
      </div>
    </div>
  );
}
