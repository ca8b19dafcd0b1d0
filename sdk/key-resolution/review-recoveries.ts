import type { UserContext } from '../context/user-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { reviewRecovery } from './presented-key';
import { recoveryNoticesOf } from './recovery-notices';

/**
 * Nobody presents a beaten recovery again, and a restart has ended the timers of the others. Of the own
 * account, where one anchor is enough for a notice, the device that watches the anchors sees to them.
 */
export async function reviewAnnouncedRecoveries(userContext: UserContext): Promise<void> {
  const notices = await recoveryNoticesOf(userContext).loadingPromise;
  for (const { userId, pendingPublicKey, own } of notices()) {
    if (own) continue;
    await reviewRecovery({
      dataContext: userContext.userDataContext,
      userId,
      presentedKey: pendingPublicKey,
      presentedBoxKey: derivePublicBoxKey(pendingPublicKey) ?? '',
    });
  }
}
