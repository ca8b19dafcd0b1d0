import type { DataContext } from '../../sdk/context/data-context';
import { decryptData, encryptData } from '../../sdk/crypto/boxes';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';

export interface KeyChange {
  oldSecretKey: string;
  newSecretKey: string;
}

/** A change of key in which the old one has handed over to the new one. */
export interface Rotation extends KeyChange {
  issuedAt: string;
}

/** Moves the personal store's secrets to the new key, and answers how many. Safe to repeat. */
export async function rewrapSecrets(personal: DataContext, keys: KeyChange): Promise<number> {
  const variables = PersistentVars(personal);
  let count = 0;
  for (const row of await variables.list({ isSecret: true })) {
    const rewrapped = rewrap(row.value.value, keys);
    if (rewrapped === undefined) continue;
    await variables.replaceEncryptedValue(row, rewrapped);
    count++;
  }
  return count;
}

/** Encrypts a value under the new key: nothing for one that the old key does not open. */
function rewrap(stored: unknown, keys: KeyChange): string | undefined {
  if (typeof stored !== 'string') return undefined;
  let plain: unknown;
  try {
    plain = decryptData(stored, keys.oldSecretKey);
  } catch {
    return undefined;
  }
  // A secret that was saved again in its stored form is wrapped twice, and is read so.
  return encryptData(rewrap(plain, keys) ?? plain, keys.newSecretKey);
}
