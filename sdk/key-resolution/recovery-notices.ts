import type { UserContext } from '../context/user-context';
import { findResolution, type KeyClaim, type KeyResolution } from '../data/key-resolutions';
import { deviceVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import { recoveryReadyAt } from './recovery-wait';

/** Tells the person at this device that a user's key is about to be replaced without its consent. */
export interface RecoveryNotice {
  userId: string;
  recordPublicKey: string;
  pendingPublicKey: string;
  firstSeenAt: string;
  readyAt: string;
  contested: boolean;
  /** Whether the signed-in user's own identity is being recovered. */
  own: boolean;
}

export const identityRecoveryNoticesVar = recoveryNoticesOf();

/** The notices of this device: those of the given user context, else of the process's. */
export function recoveryNoticesOf(userContext?: UserContext) {
  return deviceVar<RecoveryNotice[]>('identityRecoveryNotices', { defaultValue: [], userContext });
}

export async function writeRecoveryNotice(
  claim: KeyClaim,
  recordPublicKey: string,
  resolution: KeyResolution,
): Promise<void> {
  const { userContext } = claim.dataContext;
  try {
    const notice: RecoveryNotice = {
      userId: claim.userId,
      recordPublicKey,
      pendingPublicKey: claim.presentedKey,
      firstSeenAt: resolution.firstSeenAt,
      readyAt: new Date(recoveryReadyAt(resolution)).toISOString(),
      contested: resolution.contested,
      own: claim.userId === userContext.userId,
    };
    await updateVariable(recoveryNoticesOf(userContext), (notices) => [
      ...withoutNoticeOf(claim, notices),
      notice,
    ]);
  } catch (error) {
    console.error('Could not persist a recovery notice', error);
  }
}

/** Writes the notice for a key that has been presented and judged before. Does nothing for any other. */
export async function warnOfRecovery(claim: KeyClaim, recordPublicKey: string): Promise<void> {
  const resolution = await findResolution(claim, recordPublicKey);
  if (resolution) await writeRecoveryNotice(claim, recordPublicKey, resolution);
}

/** Removes the notice of a recovery whose key has been adopted. A failure does no harm: the notice just stays. */
export async function removeRecoveryNotice(claim: KeyClaim): Promise<void> {
  const variable = recoveryNoticesOf(claim.dataContext.userContext);
  await updateVariable(variable, (notices) => withoutNoticeOf(claim, notices)).catch(() => {});
}

function withoutNoticeOf(claim: KeyClaim, notices: RecoveryNotice[]): RecoveryNotice[] {
  return notices.filter(
    (notice) => notice.userId !== claim.userId || notice.pendingPublicKey !== claim.presentedKey,
  );
}
