import { registerIdentityContractResolver } from '../../orvel-device/contracts/identity';
import type { KeyCustody } from '../../orvel-device/identity/account';
import type { DevicePairingController } from '../../orvel-device/pairing/controller';
import { errorMessage } from '../../sdk/util/errors';
import { onNextTurn } from '../../sdk/util/timers';
import { credentialStore } from '../credentials/credential-store';
import { quitApp } from '../lifecycle/exit-path';
import { doInit, signInWithCredentials } from './boot';

const ACCOUNT_WAS_HIDDEN =
  'The keychain answers again, and it already holds an account. Reload the window to open it.';

/** We last said "nobody is signed in" only because the keychain gave no answer. */
let mayHideAccount = false;

const keyCustody: KeyCustody = {
  getStagedKey: (userId) => credentialStore.getStagedKey(userId),
  setStagedKey: (userId, staged) => credentialStore.setStagedKey(userId, staged),
  persistRotatedKey: async (next) => void (await credentialStore.rotateStoredSecretKey(next)),
  completeRewrap: () => credentialStore.completeStoredRewrap(),
  restartAfterRotation: restart,
};

/** Lets the window and the command-line tool ask who is signed in, sign in and sign out. */
export function provideIdentity(controller: DevicePairingController): void {
  registerIdentityContractResolver(() => ({
    controller,
    session: {
      getUserId,
      setUserIdAndSecretKey,
      logout,
      getSecretKey: () => credentialStore.getSecretKey(),
      getPreviousPublicKeys: async () =>
        (await credentialStore.getCredentialRecord())?.previousPublicKeys ?? [],
      getKeyCustody: async () =>
        (await credentialStore.isCredentialStoreMutable()) ? keyCustody : undefined,
    },
  }));
}

/** A keychain that fails counts as signed out: the sign-in is where a person can read its error. */
async function getUserId(): Promise<string | undefined> {
  try {
    const userId = await credentialStore.getUserId();
    mayHideAccount = false;
    // The asker will wait for the runtime, which has not booted if the keychain was locked at first.
    if (userId) void doInit();
    return userId;
  } catch (error) {
    mayHideAccount = true;
    console.warn('Could not read the keychain:', errorMessage(error));
    return undefined;
  }
}

async function setUserIdAndSecretKey(userId: string, secretKey: string): Promise<void> {
  // The new record would replace what may be the only copy of that account's secret key.
  if (mayHideAccount && (await credentialStore.getUserId())) throw new Error(ACCOUNT_WAS_HIDDEN);
  mayHideAccount = false;
  await signInWithCredentials(userId, secretKey);
}

async function logout(): Promise<void> {
  await credentialStore.clearUserIdAndSecretKey();
  restart();
}

export function restart(): void {
  onNextTurn(() => quitApp({ relaunch: true })); // the caller has its answer first
}
