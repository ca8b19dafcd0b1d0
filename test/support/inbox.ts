import { Inbox } from '../../orvel-device/notifications/inbox';
import type { NotificationsService } from '../../orvel-device/notifications/notifications-service';
import { makeDelivery, parseNotifyInput } from '../../orvel-device/notifications/records';
import type { UserContext } from '../../sdk/context/user-context';

interface OwnNotifications extends Pick<NotificationsService, 'notify' | 'retract'> {
  /** Of those that the user has yet to deal with. */
  openTitles(): Promise<string[]>;
}

/** What the program tells its own user, kept as on a device that has no network. */
export function ownNotifications(userContext: UserContext): OwnNotifications {
  const { userId } = userContext;
  const inbox = new Inbox(userContext);
  const source = { groupId: userId, fromUserId: userId };
  return {
    async notify(input) {
      await inbox.add(makeDelivery(parseNotifyInput(input, source), source, userId), {});
      return 1;
    },
    retract({ key }) {
      const about = { retract: true, recipientUserId: userId, createdAt: Date.now() } as const;
      return inbox.retract({ ...source, ...about, key });
    },
    async openTitles() {
      const open = await inbox.list({ activeOnly: true });
      return open.map(({ title }) => title).sort();
    },
  };
}
