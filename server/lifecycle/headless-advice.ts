import { getStartCommand } from '../cli-installer/installer';
import { credentialStore } from '../credentials/credential-store';
import { KeychainError } from '../credentials/keychain';
import { getDesktop } from '../desktop/current';

/** On a server or in a container nobody can sign in by the window. Says how to go on without it. */
export async function adviseHeadlessUser(): Promise<void> {
  if (!getDesktop().windows.isHeadless) return;
  const found = await credentialStore.getUserId().catch((error) => error);
  if (typeof found === 'string') return;
  const start = `ORVEL_HEADLESS=true ${getStartCommand()}`;
  // Advice on a new account would have the one behind the lock forgotten.
  const isLocked = found instanceof KeychainError && found.isLocked;
  console.log(isLocked ? adviceOnLock(start) : adviceOnNewAccount(start));
}

function adviceOnLock(start: string): string {
  return `
The system's keychain is locked, and this machine has no screen to ask for its password on. For GNOME
Keyring, stop Orvel (Ctrl+C), paste the first line, type the password, and paste the second:

  read -rs password
  printf %s "$password" | dbus-run-session -- sh -c 'gnome-keyring-daemon --unlock --components=secrets; ${start}; sleep infinity'

Once you have quit Orvel, Ctrl+C ends what is left of this. Until then the keychain stays open, also while Orvel
restarts.
`;
}

function adviceOnNewAccount(start: string): string {
  return `
Nobody is signed in, and this machine has no screen to sign in on. To go on without one, stop Orvel
(Ctrl+C) and paste:

  ~/.local/bin/orvel new-identity ~/orvel/identity.env
  set -a; . ~/orvel/identity.env; set +a
  ${start}

Then use it from another terminal. This prints the path of a picture of its window:

  ~/.local/bin/orvel ui screenshot
`;
}
