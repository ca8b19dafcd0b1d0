import type { UserContext } from '../context/user-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { reviewRecovery } from './presented-key';
import { recoveryNoticesOf } from './recovery-notices';

/**
 * Judges each announced recovery of another person anew: a restart has ended its timer, and nobody presents a beaten one
 * again. Those of the own account are left to `checkOwnAnchors`.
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
