import type { UserContext } from '../../sdk/context/user-context';
import type { NotifyInput } from '../../sdk/contracts/system/notifications-shape';
import type { PersistentVar } from '../../sdk/data/settings/persistent-var';
import { cutDisplayName, Users } from '../../sdk/data/users/users';
import { type RecoveryNotice, recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { type RotatedAwayNotice, rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { Allowance } from '../../sdk/util/allowance';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { followTimeZone } from '../../sdk/util/time-zone';
import type { NotificationsService } from '../notifications/notifications-service';

interface News extends Pick<NotifyInput, 'level' | 'title' | 'body'> {
  key: string;
  /** The owner of the key, if that is somebody else. */
  userId?: string;
}

/** How many notices one person can cause. Their own anchor could list one key after another. */
const NEWS_OF_A_PERSON_AN_HOUR = 3;
const HOUR_MS = 3_600_000;

/**
 * Tells the user that somebody is taking over the account, that another device has replaced the key of
 * this one, or that the new key of somebody they know is waiting, until that is settled. Answers how to
 * stop, which completes when nothing is being written any more.
 */
export function announceKeyNews(
  userContext: UserContext,
  ownPublicKey: string,
  notifications: Pick<NotificationsService, 'notify' | 'retract'>,
): () => Promise<void> {
  const source = { groupId: userContext.userId };
  const allowance = new Allowance(NEWS_OF_A_PERSON_AN_HOUR, HOUR_MS);
  const turns = new KeyedQueue();

  function follow<Value>(
    variable: PersistentVar<Value>,
    newsOf: (value: Value) => News[] | Promise<News[]>,
    toldBefore: string[] = [],
  ) {
    let toldKeys = toldBefore;
    async function tell(): Promise<void> {
      const news = await newsOf(variable());
      const keys = news.map(({ key }) => key);
      for (const key of toldKeys) {
        if (!keys.includes(key)) await notifications.retract({ key }, source);
      }
      for (const { userId, ...each } of news) {
        if (toldKeys.includes(each.key)) continue;
        if (userId && !allowance.take(userId)) continue;
        await notifications.notify({ ...each, once: true, link: 'identity/account' }, source);
      }
      toldKeys = keys;
    }
    const tellInTurn = () => {
      turns.run('news', tell).catch((error) => {
        if (!userContext.disposed) console.error('Could not tell the news of a key:', error);
      });
    };
    void variable.loadingPromise.then(tellInTurn, () => {});
    return variable.subscribe(tellInTurn);
  }

  const nameOf = async (userId: string) => {
    const user = await Users(userContext.userDataContext).get(userId);
    return cutDisplayName(user?.name || userId);
  };
  const subscriptions = [
    follow(recoveryNoticesOf(userContext), (notices) =>
      Promise.all(
        notices
          .filter(({ contested }) => !contested)
          .map(async (notice) => recoveryToNews(notice, await nameOf(notice.userId))),
      ),
    ),
    // Paired again, this device holds the key of which its earlier self was told.
    follow(rotatedAwayNoticeOf(userContext), rotationToNews, [rotationKey(ownPublicKey)]),
  ];
  return () => {
    for (const subscription of subscriptions) subscription.dispose();
    return turns.idle();
  };
}

function recoveryToNews(
  { userId, own, pendingPublicKey, readyAt }: RecoveryNotice,
  name: string,
): News {
  const key = `recovery:${pendingPublicKey}`;
  followTimeZone();
  const until = new Date(readyAt).toLocaleString();
  if (own) {
    return {
      key,
      level: 'priority',
      title: "Somebody is replacing this account's key",
      body: `If that is not you, contest it before ${until}. After that, your other devices and your contacts may take the new key for yours. If it is you, sign out on this device, and sign in with the new key.`,
    };
  }
  return {
    key,
    userId,
    level: 'quiet',
    title: `${name} has a new key`,
    body: `If they have told you that they recovered their account, accept it now. Otherwise it counts from ${until}, unless the earlier one objects.`,
  };
}

function rotationToNews(notice: RotatedAwayNotice | null): News[] {
  if (!notice) return [];
  return [
    {
      key: rotationKey(notice.newPublicKey),
      level: 'priority',
      title: 'This device must be paired again',
      body: "This account's key has been replaced. Until then, nothing that you change here reaches anybody. If no other device has the new key, sign out and sign in with your copy of it.",
    },
  ];
}

function rotationKey(newPublicKey: string): string {
  return `rotated-away:${newPublicKey}`;
}
