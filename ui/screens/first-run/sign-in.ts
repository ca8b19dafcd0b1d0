import { hydrateKeys, newKeys } from '../../../sdk/crypto/keys';
import { openMessageWithPublicKey, signMessageWithSecretKey } from '../../../sdk/crypto/signatures';
import { accountFromFuture } from '../../../sdk/identity/account-from-future';
import { isid, newid } from '../../../sdk/util/ids';
import { identityContract } from '../../clients/identity';

export interface Credentials {
  userId: string;
  secretKey: string;
}

/** The window keeps nothing of the new credentials: the host stores them. */
export function createAccount(): Promise<void> {
  return signIn('Error creating new user: ', () => ({
    userId: newid(),
    secretKey: newKeys().secretKey,
  }));
}

export async function signInWithKey({ userId, secretKey }: Credentials): Promise<void> {
  if (!userId.trim() || !secretKey.trim()) {
    throw new Error('Please enter both User ID and Secret Key');
  }
  if (!isid(userId)) throw new Error(accountFromFuture(userId) ?? 'Invalid User ID format');
  await signIn('Invalid credentials: ', () => ({
    userId,
    secretKey: checkedSecretKey(secretKey.trim()),
  }));
}

/** `orvel` may have signed somebody in while the first-run screen was open. */
export async function isSomebodySignedIn(): Promise<boolean> {
  return Boolean((await identityContract.tools.getSession()).userId);
}

/** Reloads the window, or fails with the message that the person should read. */
async function signIn(failurePrefix: string, getCredentials: () => Credentials): Promise<void> {
  try {
    const credentials = getCredentials();
    // Then the reload shows their account, which the host would not replace.
    if (!(await isSomebodySignedIn())) await identityContract.tools.signIn(credentials);
  } catch (failure) {
    throw new Error(failurePrefix + String(failure).replace(/\r\n|[\r\n]/g, ' '));
  }
  window.location.reload();
}

/** Proves that the key's two halves belong together. Whose key it is, the host finds out. */
function checkedSecretKey(typedKey: string): string {
  const { secretKey, publicKey } = hydrateKeys(typedKey);
  const challenge = newid();
  const opened = openMessageWithPublicKey(
    signMessageWithSecretKey(challenge, secretKey),
    publicKey,
  );
  if (opened !== challenge) throw new Error('Secret key validation failed');
  return secretKey;
}
