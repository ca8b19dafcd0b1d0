import { credentialStore } from '../credentials/credential-store';
import { getDesktop } from '../desktop/current';

/** On a server or in a container nobody can sign in by the window. Says how to go on without it. */
export async function adviseHeadlessUser(): Promise<void> {
  const { app, windows } = getDesktop();
  if (!windows.isHeadless) return;
  // A keychain that fails, as where there is none, has been logged.
  if (await credentialStore.getUserId().catch(() => undefined)) return;
  console.log(`
Nobody is signed in, and this machine has no screen to sign in on. To go on without one, stop Orvel
(Ctrl+C) and paste:

  ~/.local/bin/orvel new-identity ~/orvel/identity.env
  set -a; . ~/orvel/identity.env; set +a
  ORVEL_HEADLESS=true ${app.isPackaged ? 'orvel-desktop' : 'npm start'}

Then use it from another terminal. This prints the path of a picture of its window:

  ~/.local/bin/orvel ui screenshot
`);
}
