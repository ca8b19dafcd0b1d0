import { derivePublicBoxKey, hydrateKeys } from '../../sdk/crypto/keys';
import type { StagedKey } from '../../sdk/identity/staged-key';
import { anchorsToAsk } from '../../sdk/key-resolution/anchor-hooks';
import { warnOfRecovery } from '../../sdk/key-resolution/recovery-notices';
import { reviewAnnouncedRecoveries } from '../../sdk/key-resolution/review-recoveries';
import {
  detectIdentityRotatedAway,
  identityRotatedAwayEvent,
} from '../../sdk/key-resolution/rotated-away';
import { type Account, readOwnProfile } from './account';
import { addServiceAnchor } from './anchor-list';
import { type AnchorView, viewAnchors } from './anchor-views';
import { leaveRetiredKey } from './retired-key';
import { isServiceAnchor } from './service-anchor';

type StagedKeySource = () => Promise<StagedKey | undefined>;

const HOUR_MS = 60 * 60_000;
const DAY_MS = 24 * HOUR_MS;
/** Each costs a round of the anchors and a stored row, and a document could list hundreds. */
const MAX_UNKNOWN_KEYS = 8;

/**
 * Asks the user's own anchors now and daily. A thief who recovers the account never presents the
 * new key to its owner, who would not hear of it in time to contest. Answers the function that stops.
 */
export function watchOwnAnchors(account: Account, getStagedKey?: StagedKeySource): () => void {
  let answeredAt = 0;
  const report = (error: unknown) => {
    if (!account.userContext.disposed) console.error('Could not check the own anchors:', error);
  };
  // By the clock, not by one long timer, which stands still while the machine sleeps.
  async function checkIfDue(): Promise<void> {
    if (Math.abs(Date.now() - answeredAt) < DAY_MS) return;
    await reviewAnnouncedRecoveries(account.userContext);
    const views = await checkOwnAnchors(account, getStagedKey);
    if (views.some(({ document }) => document)) answeredAt = Date.now();
  }

  const subscription = identityRotatedAwayEvent.event.subscribe((notice) =>
    leaveRetiredKey(account, notice).catch(report),
  );
  const timer = setInterval(() => checkIfDue().catch(report), HOUR_MS).unref();
  checkIfDue().catch(report);
  return () => {
    clearInterval(timer);
    subscription.unsubscribe();
  };
}

/**
 * Raises the notice of a recovery, or of a rotation elsewhere, for a key that is news to us. An
 * account that came back by its kept key alone has lost its anchors. Then the service is asked, whose
 * word is enough to warn the user, and for nothing else.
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
    for (const { publicKey } of keySuccession) unknownKeys.delete(publicKey);
  }
  // A rotation of ours that was cut short is to be run again, not answered by signing out.
  const staged = unknownKeys.size > 0 && (await getStagedKey?.());
  if (staged) unknownKeys.delete(hydrateKeys(staged.secretKey).publicKey);
  for (const publicKey of [...unknownKeys].slice(0, MAX_UNKNOWN_KEYS)) {
    const publicBoxKey = derivePublicBoxKey(publicKey);
    if (!publicBoxKey) continue;
    const me = { userId, publicKey: keys.publicKey };
    const notice = await detectIdentityRotatedAway(
      me,
      { userId, publicKey, publicBoxKey },
      userContext,
    );
    // One anchor is enough to warn: contacts would not take the key, but that anchor will.
    if (!notice) {
      const claim = { dataContext: userContext.userDataContext, userId, presentedKey: publicKey };
      await warnOfRecovery(claim, keys.publicKey);
    }
  }
  if (anchors.length === 0) return views; // nor may the service make itself an anchor

  // Binding an email had to wait for the user to name the service at their https anchors.
  if (documents.some((document) => document.anchors.some(isServiceAnchor))) {
    await addServiceAnchor(account).catch(() => {}); // it is tried again at the next check
  }
  return views;
}
