import { getUserContext } from '../../sdk/context/current';
import type { UserContext } from '../../sdk/context/user-context';
import { decryptData, encryptData } from '../../sdk/crypto/boxes';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { rpcServerCalls } from '../../sdk/events/rpc';

/** Asked each time: the user's key changes when it is rotated. */
export type SecretKeyProvider = () => string | Promise<string>;

/** Answers the remote call that secret variables are saved through. Decrypting is never offered. */
export function installEncryptData(getSecretKey: SecretKeyProvider): void {
  rpcServerCalls.encryptData = (value, groupId) =>
    encryptDataForGroup(value, groupId, getSecretKey);
}

export async function encryptDataForGroup(
  value: unknown,
  groupId: string | undefined,
  getSecretKey: SecretKeyProvider,
  userContext?: UserContext,
): Promise<string> {
  return encryptData(value, await storeKey(groupId, getSecretKey, userContext));
}

export async function decryptDataForGroup<Value = unknown>(
  value: string,
  groupId: string | undefined,
  getSecretKey: SecretKeyProvider,
  userContext?: UserContext,
): Promise<Value> {
  return decryptData<Value>(value, await storeKey(groupId, getSecretKey, userContext));
}

/** The user's key for the personal store, which the user id names too; else the group's. */
async function storeKey(
  groupId: string | undefined,
  getSecretKey: SecretKeyProvider,
  given: UserContext | undefined,
): Promise<string> {
  const userKey = await getSecretKey();
  if (!groupId) return userKey;
  const userContext = given ?? (await getUserContext());
  return groupId === userContext.userId
    ? userKey
    : readGroupSecretKey(userContext, groupId, userKey);
}
