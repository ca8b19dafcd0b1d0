import type { DataContext } from '../context/data-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { findResolution, inTurn } from '../data/key-resolutions';
import { noteUserTrustLevel, UserTrustLevels } from '../data/users/trust-levels';
import { Users } from '../data/users/users';
import { TrustLevel } from '../system/levels';
import { adoptKey } from './adopt-key';
import { removeRecoveryNotice } from './recovery-notices';
import { cancelRecoveryTimer } from './recovery-wait';

/** A person's word that the recovery is genuine. It outweighs the waiting time and any contest. */
export function acceptRecovery(
  dataContext: DataContext,
  userId: string,
  pendingKey: string,
): Promise<void> {
  const claim = { dataContext, userId, presentedKey: pendingKey };
  return inTurn(claim, async () => {
    const stored = await Users(dataContext).get(userId);
    // A key that was adopted elsewhere meanwhile has only its notice left to remove.
    const isAdopted = stored?.publicKey === pendingKey;
    const resolution = await findResolution(claim, isAdopted ? undefined : stored?.publicKey);
    if (resolution?.state !== 'confirmed-recovery') {
      throw new Error('No recovery is waiting for that key');
    }
    if (!stored) throw new Error('No profile is stored for that user');
    const publicBoxKey = derivePublicBoxKey(pendingKey);
    if (!publicBoxKey) throw new Error('The recovered key is not a signing key');

    cancelRecoveryTimer(claim);
    await adoptKey(claim, publicBoxKey);
    // Groups still name a fellow member's earlier key. Once they are a contact, the user's own record goes first.
    if (!(await UserTrustLevels(dataContext).get(userId))) {
      await noteUserTrustLevel(userId, TrustLevel.NewUser, dataContext);
    }
    await removeRecoveryNotice(claim);
  });
}
