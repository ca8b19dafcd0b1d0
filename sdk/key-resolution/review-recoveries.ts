import type { UserContext } from '../context/user-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { reviewRecovery } from './presented-key';
import { recoveryNoticesOf } from './recovery-notices';

/** Nobody presents a beaten recovery again, and a restart has ended the timers of the others. */
export async function reviewAnnouncedRecoveries(userContext: UserContext): Promise<void> {
  const notices = await recoveryNoticesOf(userContext).loadingPromise;
  for (const { userId, pendingPublicKey, own } of notices()) {
    await reviewRecovery({
      dataContext: userContext.userDataContext,
      userId,
      presentedKey: pendingPublicKey,
      presentedBoxKey: derivePublicBoxKey(pendingPublicKey) ?? '',
      adopt: !own, // this device goes on signing with its own key
    });
  }
}
