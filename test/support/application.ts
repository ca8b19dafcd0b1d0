import { buildWindow } from '../../scripts/build-window.mjs';
import { freePort } from './free-port';
import { HEADLESS } from './headless';
import { sharedBuild } from './shared-build';

export const NO_DISPLAY = { ORVEL_HEADLESS: '', DISPLAY: '', WAYLAND_DISPLAY: '' };

/** Ports of its own for a whole host, which stays on loopback. */
export async function hostEnvironment() {
  return {
    ORVEL_LOOPBACK_ONLY: 'true',
    FRONTEND_PORT: String(await freePort()),
    ORVEL_PAIRING_PORT: String(await freePort()),
    SOCKET_SERVER_PORT: String(await freePort()),
  };
}

/** Builds the application's page, and answers what makes a host show it without a display. */
export async function windowEnvironment() {
  return { ...HEADLESS, ORVEL_PUBLIC_DIR: await sharedBuild('window', buildWindow) };
}
