import { AsyncEntry } from '@napi-rs/keyring';

/** Secret texts by account name. An operation that cannot reach them fails; it never answers none. */
export interface Keychain {
  get(account: string): Promise<string | undefined>;
  set(account: string, secret: string): Promise<void>;
  delete(account: string): Promise<void>;
}

/** The operating system's keychain. */
export function systemKeychain(service: string): Keychain {
  // Left to choose, the library falls back on the kernel's keyring, which a reboot empties: the
  // key of every database would go with it.
  const entry = (account: string) =>
    new AsyncEntry(service, account, { linux: { store: 'secret-service' } });
  return {
    get: async (account) => (await entry(account).getPassword()) ?? undefined,
    set: async (account, secret) => entry(account).setPassword(secret),
    delete: async (account) => void (await entry(account).deletePassword()),
  };
}
