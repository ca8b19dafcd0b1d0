import * as secrets from '../../orvel-device/store/secrets';
import type { CredentialRecord } from '../../sdk/identity/credential-record';
import { credentialStore } from '../credentials/credential-store';

export interface KeyProviders {
  getSecretKey(): Promise<string>;
  getDbSecret(): Promise<string>;
}

let runtimeKeys: KeyProviders = credentialStore;

/**
 * The keys of the runtime that boots on this record. They follow the credential store only while
 * it holds that user: a store made with the key of whoever signed in next would never open again.
 */
export function bindRuntimeKeys(bootRecord: CredentialRecord): KeyProviders {
  async function currentRecord(): Promise<CredentialRecord> {
    const stored = await credentialStore.getCredentialRecord();
    return stored?.userId === bootRecord.userId ? stored : bootRecord;
  }
  runtimeKeys = {
    getSecretKey: async () => (await currentRecord()).secretKey,
    getDbSecret: async () => (await currentRecord()).dbSecret,
  };
  return runtimeKeys;
}

/** Decrypts a value of a group or of the user. No remote call: the answer stays in the host. */
export function decryptDataForGroup(value: string, groupId?: string): Promise<unknown> {
  return secrets.decryptDataForGroup(value, groupId, () => runtimeKeys.getSecretKey());
}
