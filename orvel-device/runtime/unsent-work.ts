import type { UserContext } from '../../sdk/context/user-context';
import { type Group, Groups } from '../../sdk/data/groups/groups';
import { NOTIFICATION_TITLE_MAX } from '../../sdk/data/notifications/notifications';
import type { TransactionalDatabase } from '../../sdk/orm/types';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { cutText } from '../../sdk/util/text';
import { isPackageTableName } from '../files/reference-fields';
import type { NotificationsService } from '../notifications/notifications-service';
import { timeToIdPrefix } from '../store/change';

interface UnsentWorkParts {
  databaseOf(groupId: string): TransactionalDatabase;
  /** Whether a connected device has the group, and so what was written here a moment ago. */
  isOffered(groupId: string): boolean;
  readonly notifications: Pick<NotificationsService, 'notify' | 'retract'>;
}

/**
 * A group that is removed on one device goes from all, and its store is offered to nobody any more. Tells the
 * user when that cuts off what was written on this device while it was away. Answers how to stop, which
 * completes when nothing is being written any more.
 */
export function announceUnsentWork(
  { userId, userDataContext }: UserContext,
  { databaseOf, isOffered, notifications }: UnsentWorkParts,
): () => Promise<void> {
  const source = { groupId: userId };
  const turns = new KeyedQueue();

  async function follow({ groupId, name, disabled }: Group): Promise<void> {
    const key = `unsent:${groupId}`;
    if (!disabled) await notifications.retract({ key }, source);
    else if (!isOffered(groupId) && (await hasUnsentWork(databaseOf(groupId)))) {
      const title = cutText(`Your latest changes in ${name}`, NOTIFICATION_TITLE_MAX - 30);
      await notifications.notify(
        {
          key,
          level: 'quiet',
          title: `${title} may have reached nobody`,
          body: 'The group was removed while the device that has them was away. Restore the group, and keep that device on until another member is connected.',
          link: 'identity/groups',
        },
        source,
      );
    }
  }

  const subscription = Groups(userDataContext).dataChanged.subscribe(({ op, dataObject }) => {
    if (op !== 'update') return;
    turns
      .run(dataObject.groupId, () => follow(dataObject))
      .catch((error) => {
        console.error('Could not look for unsent changes of a removed group:', error);
      });
  });
  return () => {
    subscription.unsubscribe();
    return turns.idle();
  };
}

/**
 * Whoever takes a change from here enters it in their own log, where we then read it. So what was made after
 * the last entry that we have read of anybody has reached nobody.
 */
async function hasUnsentWork(db: TransactionalDatabase): Promise<boolean> {
  const read = await db.get<{ time: number | null }>(
    'SELECT max(timestampAppliedLast) AS time FROM DeviceSyncTracking',
  );
  if (!read?.time) return false; // nobody else has ever had the group
  const written = await db.all<{ tableName: string }>(
    'SELECT DISTINCT tableName FROM ChangeTrackingV2 WHERE changeId >= ?',
    [timeToIdPrefix(read.time + 1)],
  );
  return written.some(({ tableName }) => isPackageTableName(tableName));
}
