import { getUserContext } from '../../sdk/context/current';
import { decryptData, encryptData } from '../../sdk/crypto/boxes';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { rpcServerCalls } from '../../sdk/events/rpc';

/** Gives the user's secret key. It is called for each use, since a rotation changes the key. */
export type SecretKeyProvider = () => string | Promise<string>;

/** Answers the remote call that secret variables are saved through. Decrypting is never offered. */
export function installEncryptData(getSecretKey: SecretKeyProvider): void {
  rpcServerCalls.encryptData = async (value, groupId) =>
    encryptData(value, await storeKey(groupId, getSecretKey));
}

export async function decryptDataForGroup<Value = unknown>(
  value: string,
  groupId: string | undefined,
  getSecretKey: SecretKeyProvider,
): Promise<Value> {
  return decryptData<Value>(value, await storeKey(groupId, getSecretKey));
}

/** The user's key for the personal store, which the user id names too; else the group's. */
async function storeKey(
  groupId: string | undefined,
  getSecretKey: SecretKeyProvider,
): Promise<string> {
  const userKey = await getSecretKey();
  if (!groupId) return userKey;
  const userContext = await getUserContext();
  return groupId === userContext.userId
    ? userKey
    : readGroupSecretKey(userContext, groupId, userKey);
}
