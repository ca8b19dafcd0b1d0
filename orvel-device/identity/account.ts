import type { UserContext } from '../../sdk/context/user-context';
import type { KeySet } from '../../sdk/crypto/keys';
import type { SignedObject } from '../../sdk/crypto/signatures';
import { type User, Users } from '../../sdk/data/users/users';
import type { AccountRequest } from '../../sdk/identity/account-statements';
import type { KeyRotation } from '../../sdk/identity/credential-record';
import type { StagedKey } from '../../sdk/identity/staged-key';

/** The signed-in user, with the keys that this device runs on. */
export interface Account {
  readonly userContext: UserContext;
  readonly keys: KeySet;
}

export const HOLDS_OLD_KEY = 'This device holds an old key. Pair it again.';

/** Keeps the user's keys through a change. A host whose identity is fixed at its start has none. */
export interface KeyCustody {
  getStagedKey(userId: string): Promise<StagedKey | undefined>;
  setStagedKey(userId: string, staged: StagedKey | undefined): Promise<void>;
  /** The point of no return. The retired key is kept until `completeRewrap`. */
  persistRotatedKey(next: KeyRotation): Promise<void>;
  completeRewrap(): Promise<void>;
  restartAfterRotation(): void;
}

export async function readOwnProfile(userContext: UserContext): Promise<User> {
  const profile = await Users(userContext.userDataContext).get(userContext.userId);
  if (!profile) throw new Error('No profile is stored for that user');
  return profile;
}

/** The profile, for a change that only the key on it may make. */
export async function readProfileOfKey({ userContext, keys }: Account): Promise<User> {
  const profile = await readOwnProfile(userContext);
  if (profile.publicKey === keys.publicKey) return profile;
  throw new Error("This device does not hold the account's key on record");
}

/** A request to the registry, with the user's statement of this moment. */
export function signedRequest(
  { userContext: { userId }, keys }: Account,
  sign: (request: AccountRequest, secretKey: string) => SignedObject,
) {
  return { userId, signed: sign({ userId, issuedAt: new Date().toISOString() }, keys.secretKey) };
}
