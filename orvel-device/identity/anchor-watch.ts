import type { UserContext } from '../../sdk/context/user-context';
import { derivePublicBoxKey, hydrateKeys } from '../../sdk/crypto/keys';
import { anchorsToAsk } from '../../sdk/identity/anchor-hooks';
import type { StagedKey } from '../../sdk/identity/staged-key';
import {
  recoveryNoticesOf,
  removeRecoveryNotice,
  warnOfRecovery,
} from '../../sdk/key-resolution/recovery-notices';
import { reviewAnnouncedRecoveries } from '../../sdk/key-resolution/review-recoveries';
import {
  detectIdentityRotatedAway,
  identityRotatedAwayEvent,
} from '../../sdk/key-resolution/rotated-away';
import { Backoff } from '../net/backoff';
import type { NotificationsService } from '../notifications/notifications-service';
import { type Account, readOwnProfile } from './account';
import { addServiceAnchor } from './anchor-list';
import {
  type AnchorView,
  entryIn,
  hasAnswered,
  NO_DOCUMENT,
  viewAnchors,
  viewToOutcome,
} from './anchor-views';
import { leaveRetiredKey } from './retired-key';
import { isOtherService, isServiceAnchor, serviceAnchor } from './service-anchor';

type StagedKeySource = () => Promise<StagedKey | undefined>;
type Notifier = Pick<NotificationsService, 'notify' | 'retract'>;

const HOUR_MS = 60 * 60_000;
/** How many unknown keys are checked. Each costs a round of the anchors, and a document could list hundreds. */
const MAX_UNKNOWN_KEYS = 8;

/**
 * Asks the user's own anchors now and hourly, and sooner after a silence. A thief who recovers the account
 * never presents the new key to its owner, who would not hear of it in time to contest. Answers the function
 * that stops.
 */
export function watchOwnAnchors(
  account: Account,
  notifications: Notifier,
  getStagedKey?: StagedKeySource,
): () => void {
  const report = (error: unknown) => {
    if (!account.userContext.disposed) console.error('Could not check the own anchors:', error);
  };
  async function check(): Promise<boolean> {
    const views = await checkOwnAnchors(account, getStagedKey);
    await remindOfRotation(account, notifications, views, await getStagedKey?.());
    await remindOfEmail(account, notifications, views);
    await reviewAnnouncedRecoveries(account.userContext);
    return views.every(hasAnswered);
  }

  const backoff = new Backoff(HOUR_MS);
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;
  async function keepChecking(): Promise<void> {
    const isDone = await check().catch(report);
    if (isDone) backoff.reset();
    else backoff.fail();
    const pauseMs = isDone ? HOUR_MS : backoff.remainingMs;
    if (!isStopped) timer = setTimeout(keepChecking, pauseMs).unref();
  }

  const subscription = identityRotatedAwayEvent.event.subscribe((notice) =>
    leaveRetiredKey(account, notice).catch(report),
  );
  void keepChecking();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    subscription.unsubscribe();
  };
}

/**
 * Raises the notice of a recovery, or of a rotation elsewhere, for a key that is news to us. One anchor
 * is enough to warn: contacts would not take the key on its word, but that anchor is lost unless the user
 * contests. An account that came back by its kept key alone has no anchors, and the service is asked.
 */
export async function checkOwnAnchors(
  account: Account,
  getStagedKey?: StagedKeySource,
): Promise<AnchorView[]> {
  const { userContext, keys } = account;
  const profile = await readOwnProfile(userContext);
  const { userId, anchors = [], keySuccession = [] } = profile;
  const views = await viewAnchors(anchorsToAsk(profile), userId);
  const documents = views.flatMap(({ document }) => document ?? []);

  const unknownKeys = new Set(documents.flatMap((each) => each.keys.map((key) => key.publicKey)));
  // An earlier key beside ours is an anchor that lags. In place of ours, it is a thief's recovery.
  if (unknownKeys.delete(keys.publicKey)) {
    for (const { publicKey } of [profile, ...keySuccession]) unknownKeys.delete(publicKey);
  }
  // A rotation of ours that was cut short is to be run again, not answered by signing out.
  const staged = unknownKeys.size > 0 && (await getStagedKey?.());
  if (staged) unknownKeys.delete(hydrateKeys(staged.secretKey).publicKey);
  // The profile may have come by way of a group, with the new key that this device does not hold.
  const ownKeys = { publicKey: keys.publicKey, publicBoxKey: keys.publicBoxKey };
  const record = { ...profile, ...ownKeys };
  const me = { userId, publicKey: keys.publicKey, record, outcomes: views.map(viewToOutcome) };
  for (const publicKey of [...unknownKeys].slice(0, MAX_UNKNOWN_KEYS)) {
    const publicBoxKey = derivePublicBoxKey(publicKey);
    if (!publicBoxKey) continue;
    const notice = await detectIdentityRotatedAway(
      me,
      { userId, publicKey, publicBoxKey },
      userContext,
    );
    if (notice) {
      unknownKeys.delete(publicKey); // the notice settles this key: a warning would come too late
    } else {
      const claim = { dataContext: userContext.userDataContext, userId, presentedKey: publicKey };
      await warnOfRecovery(claim, keys.publicKey);
    }
  }
  if (documents.length === views.length) await dropOldNotices(userContext, unknownKeys);
  if (anchors.length === 0) return views; // nor may the service make itself an anchor

  // Binding an email had to wait for the user to name the service at their https anchors.
  const isNamed = documents.some((document) => document.anchors.some(isServiceAnchor));
  if (isNamed && !anchors.some(isServiceAnchor)) {
    await addServiceAnchor(account).catch(() => {}); // tried again at the next check
  }
  return views;
}

/** Reminds the user to finish a rotation that was cut short. Others may refuse the key that this device still has. */
async function remindOfRotation(
  { userContext, keys }: Account,
  notifications: Notifier,
  views: AnchorView[],
  staged?: StagedKey,
): Promise<void> {
  const source = { groupId: userContext.userId };
  await notifications.retract({ key: unfinishedKey(keys.publicKey) }, source);
  const next = staged && hydrateKeys(staged.secretKey).publicKey;
  if (!next || next === keys.publicKey || !views.some((view) => entryIn(view, next))) return;
  const news = {
    level: 'priority',
    title: 'Your key change is not finished',
    body: 'Until it is, what you change may reach nobody. On the device where you began, press "Rotate signing key" again.',
    link: 'identity/account',
  } as const;
  await notifications.notify({ ...news, key: unfinishedKey(next), once: true }, source);
}

/**
 * Reminds the user to bind the recovery email again where the service could not recover the account: it may have moved, or
 * have been put back from a backup. All else works, so they would find out only when they need it.
 */
async function remindOfEmail(
  { userContext }: Account,
  notifications: Notifier,
  views: readonly AnchorView[],
): Promise<void> {
  const { userId, anchors = [] } = await readOwnProfile(userContext);
  const service = serviceAnchor();
  if (!service) return;
  const source = { groupId: userId };
  const key = `recovery-email-at:${service.url}`;
  const former = anchors.find(isOtherService);
  // An account without anchors has asked the service too, where it may never have been.
  const view = anchors.some(isServiceAnchor) ? views.find(isServiceAnchor) : undefined;
  if (!former && view?.error !== NO_DOCUMENT) {
    if (!view?.error) await notifications.retract({ key }, source);
    return;
  }
  const news = former
    ? {
        title: 'Your recovery email is bound at another cloud service',
        // This device cannot tell whether the service has moved, or only this device uses another.
        body: `It is bound at ${former.url}, and this device uses ${service.url}. If your service has moved there, bind the email again. If not, start Orvel here with ORVEL_SERVICES_URL=${former.url}.`,
      }
    : {
        title: 'Your recovery email must be bound again',
        body: `The cloud service at ${service.url} does not know this account any more, and could not recover it.`,
      };
  const terms = { key, level: 'priority', link: 'identity/account', once: true } as const;
  await notifications.notify({ ...news, ...terms }, source);
}

function unfinishedKey(newPublicKey: string): string {
  return `unfinished-rotation:${newPublicKey}`;
}

/** Removes the notices of recoveries that no anchor shows any more. Every anchor must have answered. */
async function dropOldNotices(userContext: UserContext, unknownKeys: Set<string>): Promise<void> {
  const notices = await recoveryNoticesOf(userContext).loadingPromise;
  for (const { own, userId, pendingPublicKey: presentedKey } of notices()) {
    if (!own || unknownKeys.has(presentedKey)) continue;
    await removeRecoveryNotice({ dataContext: userContext.userDataContext, userId, presentedKey });
  }
}
