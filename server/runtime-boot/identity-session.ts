import { registerIdentityContractResolver } from '../../orvel-device/contracts/identity';
import type { KeyCustody } from '../../orvel-device/identity/account';
import type { DevicePairingController } from '../../orvel-device/pairing/controller';
import { getUserContext, peekUserContext } from '../../sdk/context/current';
import { onNextTurn } from '../../sdk/util/timers';
import { ACCOUNT_IS_STORED, credentialStore } from '../credentials/credential-store';
import { quitApp } from '../lifecycle/exit-path';
import { doInit, signInWithCredentials } from './boot';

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

/** Fails with whatever keeps a stored account from running, since its askers would wait for it for ever. */
async function getUserId(): Promise<string | undefined> {
  const userId = await credentialStore.getUserId();
  // `doInit` tries again after a start that found the keychain locked or a store unreadable.
  if (userId) await Promise.race([getUserContext(), doInit()]);
  return userId;
}

async function setUserIdAndSecretKey(userId: string, secretKey: string): Promise<void> {
  // A sign-in may set a store aside that does not open, and only a sign-out is the user's word for that.
  if (!peekUserContext() && (await credentialStore.getUserId())) throw new Error(ACCOUNT_IS_STORED);
  await signInWithCredentials(userId, secretKey);
}

async function logout(): Promise<void> {
  await credentialStore.clearUserIdAndSecretKey();
  restart();
}

export function restart(): void {
  onNextTurn(() => quitApp({ relaunch: true })); // the caller has its answer first
}
