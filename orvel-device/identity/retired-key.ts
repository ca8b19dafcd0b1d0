// A device whose key was rotated elsewhere signs out and is paired again, and keeps its stores. The
// secrets that it alone holds are wrapped under the old key, so it leaves that key for the new one.
import type { UserContext } from '../../sdk/context/user-context';
import { boxDataWithKeys, type DataBox, openBoxWithSecretKey } from '../../sdk/crypto/boxes';
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import type { RotatedAwayNotice } from '../../sdk/key-resolution/rotated-away';
import type { Account } from './account';
import { rewrapSecrets } from './rewrap';

interface RetiredKey {
  forPublicKey: string;
  box: DataBox;
}

export async function leaveRetiredKey(
  { userContext, keys }: Account,
  { oldPublicKey, newPublicKey }: RotatedAwayNotice,
): Promise<void> {
  const publicBoxKey = derivePublicBoxKey(newPublicKey);
  if (oldPublicKey !== keys.publicKey || !publicBoxKey) return;
  const box = boxDataWithKeys(keys.secretKey, publicBoxKey, keys.secretKey);
  await updateVariable(retiredKeyOf(userContext), (left) =>
    left?.forPublicKey === newPublicKey ? left : { forPublicKey: newPublicKey, box },
  );
}

/** After a failure the box stays, and the next start tries again. */
export async function inheritFromRetiredKey({ userContext, keys }: Account): Promise<void> {
  try {
    const variable = retiredKeyOf(userContext);
    await variable.ensureLoaded();
    const left = variable();
    if (left?.forPublicKey !== keys.publicKey) return;
    const oldSecretKey = openBoxWithSecretKey<string>(left.box, keys.secretKey);
    const change = { oldSecretKey, newSecretKey: keys.secretKey };
    await rewrapSecrets(userContext.userDataContext, change);
    await updateVariable(variable, () => null);
  } catch (error) {
    console.error("Could not move this device's secrets to the new key:", error);
  }
}

function retiredKeyOf(userContext: UserContext) {
  return deviceVar<RetiredKey | null>('identityRetiredKey', { defaultValue: null, userContext });
}
