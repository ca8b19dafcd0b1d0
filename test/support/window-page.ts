// The built page in a real browser, with this process as its host: real stores, the real loopback
// server and the real Identity provider, without the desktop layer and the keychain.
import '../../sdk/index';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import type { IdentitySession } from '../../orvel-device/contracts/identity';
import { registerIdentityContractResolver } from '../../orvel-device/contracts/identity';
import { buildWindow } from '../../scripts/build-window.mjs';
import { peekUserContext } from '../../sdk/context/current';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { findBrowser } from '../../server/desktop/browser/command';
import { getClientToken } from '../../server/loopback/client-token';
import { setupFrontendServer } from '../../server/loopback/frontend-server';
import { GIVE_UP_MS } from './eventually';
import { freePort } from './free-port';
import { idlePairingController } from './idle-pairing';
import { scratchFolder } from './scratch';

/**
 * Everything a host hands out shares one browser, one built folder and whichever server is running
 * at the time.
 */
export interface WindowHost {
  /**
   * A page is given the port and token that hold at the moment it opens.
   */
  openPage(options?: { platform?: string; width?: number; height?: number }): Promise<Page>;
  /** Cuts every page's link, and listens again. */
  restartServer(): Promise<void>;
  close(): Promise<void>;
}

/** `entry` names a script to run in the page in place of the application's. */
export async function startWindowHost(
  session?: Partial<IdentitySession>,
  entry?: string,
): Promise<WindowHost> {
  const folder = scratchFolder();
  await buildWindow(folder, entry);
  // Rejects, so that a page calling one of these methods sees an error and not a silent success.
  const refuse = () => Promise.reject(new Error('This host has no credential store'));
  // `session` is spread last, so a test can replace the defaults above it one by one.
  registerIdentityContractResolver(() => ({
    controller: idlePairingController,
    session: {
      getUserId: async () => peekUserContext()?.userId,
      setUserIdAndSecretKey: refuse,
      logout: refuse,
      ...session,
    },
  }));
  rpcServerCalls.getOldDataDirInfo = async () => null; // the settings page asks
  // Stays set for the life of the process, so the server made by restartServer asks for the same
  // port and pages that are already open can find it.
  process.env.FRONTEND_PORT = String(await freePort());
  let server = await setupFrontendServer();
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ['--disable-background-networking'],
    ignoreDefaultArgs: ['--hide-scrollbars'],
  });

  return {
    async openPage({ platform = 'linux', width = 1280, height = 800 } = {}) {
      const page = await browser.newPage({ viewport: { width, height } });
      page.setDefaultTimeout(GIVE_UP_MS);
      // Runs before the page's own scripts, so the bridge is there when the application starts.
      await page.addInitScript(installBridge, {
        platform,
        port: server.port,
        token: getClientToken(),
      });
      await page.goto(pathToFileURL(join(folder, 'index.html')).href);
      return page;
    },
    async restartServer() {
      // Both servers want the same port, so the old one has to let go of it first.
      await server.dispose();
      server = await setupFrontendServer();
    },
    async close() {
      await browser.close();
      await server.dispose();
    },
  };
}

/**
 * Playwright sends this function to the page as source text, so it can use its argument and the
 * page's globals but nothing else from this module.
 */
export function installBridge({
  platform,
  port,
  token,
}: {
  platform: string;
  port: number;
  token: string;
}) {
  // The values are fixed when the page opens; a restart of the server does not change them.
  const desktopAPI = { platform, getPort: async () => port, getClientToken: async () => token };
  Object.assign(window, { desktopAPI });
}
