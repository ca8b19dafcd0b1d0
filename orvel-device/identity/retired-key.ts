// A device whose key was rotated elsewhere signs out and is paired again, and keeps its stores. The
// secrets that it alone holds are wrapped under the old key, so it leaves that key for the new one.
import type { UserContext } from '../../sdk/context/user-context';
import { boxDataWithKeys, type DataBox, openBoxWithSecretKey } from '../../sdk/crypto/boxes';
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { GROUP_SECRET_KEY_PVAR_PREFIX } from '../../sdk/data/groups/secret-key';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import type { PersistentVarRow } from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import type { RotatedAwayNotice } from '../../sdk/key-resolution/rotated-away';
import { type Account, readOwnProfile } from './account';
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
    const { keySuccession } = await readOwnProfile(userContext);
    const rotatedAt = Date.parse(keySuccession?.at(-1)?.issuedAt ?? '');
    await rewrapSecrets(
      userContext.userDataContext,
      { oldSecretKey, newSecretKey: keys.secretKey },
      (row) => isOursToRewrap(row, rotatedAt),
    );
    await updateVariable(variable, () => null);
  } catch (error) {
    console.error("Could not move this device's secrets to the new key:", error);
  }
}

/** The rest arrives from the device that rotated. Written again here, it would undo edits there. */
function isOursToRewrap({ scope, name, modifiedAt = 0 }: PersistentVarRow, rotatedAt: number) {
  const isOfThisDevice = scope === 'device' || scope === 'groupDevice';
  const neverChanges = name.startsWith(GROUP_SECRET_KEY_PVAR_PREFIX);
  return isOfThisDevice || neverChanges || modifiedAt > rotatedAt;
}

function retiredKeyOf(userContext: UserContext) {
  return deviceVar<RetiredKey | null>('identityRetiredKey', { defaultValue: null, userContext });
}
