import type { UserContext } from '../../sdk/context/user-context';
import type { NotifyInput } from '../../sdk/contracts/system/notifications-shape';
import type { PersistentVar } from '../../sdk/data/settings/persistent-var';
import { type RecoveryNotice, recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { type RotatedAwayNotice, rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import type { NotificationsService } from '../notifications/notifications-service';

type News = Pick<NotifyInput, 'title' | 'body'> & { key: string };

/**
 * Tells the user that somebody is taking over the account, or that another device has replaced the
 * key of this one, until that is settled. Answers how to stop, which completes when nothing is being
 * written any more.
 */
export function announceKeyNews(
  userContext: UserContext,
  ownPublicKey: string,
  notifications: Pick<NotificationsService, 'notify' | 'retract'>,
): () => Promise<void> {
  const source = { groupId: userContext.userId };
  const turns = new KeyedQueue();

  function follow<Value>(
    variable: PersistentVar<Value>,
    newsOf: (value: Value) => News[],
    toldBefore: string[] = [],
  ) {
    let toldKeys = toldBefore;
    async function tell(): Promise<void> {
      const news = newsOf(variable());
      const keys = news.map(({ key }) => key);
      for (const key of toldKeys) {
        if (!keys.includes(key)) await notifications.retract({ key }, source);
      }
      for (const each of news) {
        if (toldKeys.includes(each.key)) continue;
        const request = {
          ...each,
          once: true,
          level: 'priority',
          link: 'identity/account',
        } as const;
        await notifications.notify(request, source);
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

  const subscriptions = [
    follow(recoveryNoticesOf(userContext), (notices) => notices.flatMap(recoveryToNews)),
    // Paired again, this device holds the key of which its earlier self was told.
    follow(rotatedAwayNoticeOf(userContext), rotationToNews, [rotationKey(ownPublicKey)]),
  ];
  return () => {
    for (const subscription of subscriptions) subscription.dispose();
    return turns.idle();
  };
}

function recoveryToNews({ own, contested, pendingPublicKey, readyAt }: RecoveryNotice): News[] {
  if (!own || contested) return [];
  const until = new Date(readyAt).toLocaleString();
  return [
    {
      key: `recovery:${pendingPublicKey}`,
      title: "Somebody is replacing this account's key",
      body: `If that is not you, contest it before ${until}. After that, your other devices and your contacts may take the new key for yours.`,
    },
  ];
}

function rotationToNews(notice: RotatedAwayNotice | null): News[] {
  if (!notice) return [];
  return [
    {
      key: rotationKey(notice.newPublicKey),
      title: 'This device must be paired again',
      body: "Another device has replaced this account's key. Until then, nothing that you change here reaches anybody.",
    },
  ];
}

function rotationKey(newPublicKey: string): string {
  return `rotated-away:${newPublicKey}`;
}
