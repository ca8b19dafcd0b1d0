import { AsyncEntry } from '@napi-rs/keyring';
import { errorMessage } from '../../sdk/util/errors';
import { hasNoDisplay } from '../desktop/browser/command';

const MAX_TRIES = 5;

/** Secret texts by account name. An operation that cannot reach them fails; it never answers none. */
export interface Keychain {
  get(account: string): Promise<string | undefined>;
  set(account: string, secret: string): Promise<void>;
  delete(account: string): Promise<void>;
}

/** The message tells the person at this machine what to do. The library's own words are its cause. */
export class KeychainError extends Error {
  constructor(cause: unknown) {
    const isLocked = /prompt was dismissed|\blocked\b/i.test(errorMessage(cause));
    const advice = isLocked ? adviceOnLocked() : adviceOnMissing();
    super(`Orvel keeps your keys in the system's keychain, ${advice}`, { cause });
  }
}

function adviceOnLocked(): string {
  const name = process.platform === 'linux' ? 'GNOME Keyring, KWallet or whichever you use' : 'it';
  return `which is locked. Unlock ${name}, and try again.`;
}

function adviceOnMissing(): string {
  if (process.platform !== 'linux') return 'which does not answer. Try again.';
  if (hasNoDisplay()) {
    return 'and finds none. For an account that needs none, see "orvel new-identity --help" in a new terminal.';
  }
  return 'and finds none. Install and start GNOME Keyring, KWallet or another Secret Service, and try again.';
}

/** A keyring can crash when another program that was just asking it is killed. The system then starts it anew. */
function hasEndedMeanwhile(error: unknown): boolean {
  return /disconnected from message bus|session does not exist/.test(errorMessage(error));
}

export function systemKeychain(service: string): Keychain {
  // Names the store: the library would fall back on the kernel's keyring, which a reboot empties, and the key of every
  // database with it.
  async function ask<Answer>(
    account: string,
    question: (entry: AsyncEntry) => Promise<Answer>,
  ): Promise<Answer> {
    for (let tries = 1; ; tries++) {
      try {
        const options = { linux: { store: 'secret-service' } } as const;
        return await question(new AsyncEntry(service, account, options));
      } catch (error) {
        if (tries === MAX_TRIES || !hasEndedMeanwhile(error)) throw new KeychainError(error);
      }
    }
  }
  return {
    get: async (account) => (await ask(account, (entry) => entry.getPassword())) ?? undefined,
    set: (account, secret) => ask(account, (entry) => entry.setPassword(secret)),
    delete: async (account) => void (await ask(account, (entry) => entry.deletePassword())),
  };
}
