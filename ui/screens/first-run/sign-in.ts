import { hydrateKeys, newKeys } from '../../../sdk/crypto/keys';
import { openMessageWithPublicKey, signMessageWithSecretKey } from '../../../sdk/crypto/signatures';
import { isid, newid, newUserId } from '../../../sdk/util/ids';
import { identityContract } from '../../clients/identity';

export interface Credentials {
  userId: string;
  secretKey: string;
}

/** Makes an account and signs it in. The window keeps nothing of its credentials: the host stores them. */
export function createAccount(): Promise<void> {
  const credentials = { userId: newUserId(), secretKey: newKeys().secretKey };
  return orFail('Error creating new user: ', () => signIn(credentials));
}

export async function signInWithKey({ userId, secretKey }: Credentials): Promise<void> {
  if (!userId.trim() || !secretKey.trim()) {
    throw new Error('Please enter both User ID and Secret Key');
  }
  if (!isid(userId)) throw new Error('Invalid User ID format');
  await orFail('Invalid credentials: ', () =>
    signIn({ userId, secretKey: checkedSecretKey(secretKey.trim()) }),
  );
}

async function signIn(credentials: Credentials): Promise<void> {
  // Somebody whom `orvel` has signed in meanwhile is not replaced: the reload shows their account.
  const { userId } = await identityContract.tools.getSession();
  if (!userId) await identityContract.tools.signIn(credentials);
  window.location.reload();
}

/** Runs the work. The message of a failure gets the prefix, and is on one line. */
async function orFail<Result>(prefix: string, work: () => Result): Promise<Awaited<Result>> {
  try {
    return await work();
  } catch (failure) {
    throw new Error(prefix + String(failure).replace(/\r\n|[\r\n]/g, ' '));
  }
}

/** The key in its usual form, if its two halves belong together. Whose key it is, the host finds out. */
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
