// The smallest host with a window: the desktop's modules, and no stores.
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { sleep } from '../../sdk/util/timers';
import { CredentialStore } from '../../server/credentials/credential-store';
import { getDesktop } from '../../server/desktop/current';
import type { CaptureOptions, MessageBox, ThemeSource } from '../../server/desktop/types';
import { getWindowState, setWindowState } from '../../server/desktop/window/frame';
import {
  installAppShutdownHandlers,
  quitApp,
  setAppExitHandler,
  shutdownForRestart,
} from '../../server/lifecycle/exit-path';
import { installMainProcessErrorLogging } from '../../server/lifecycle/process-errors';
import { watchProcessesAndPower } from '../../server/lifecycle/process-health';
import { installProtocolHandler } from '../../server/lifecycle/single-instance';
import { followAppearanceSettings } from '../../server/menu/appearance';
import { setupBluetoothHandlers } from '../../server/window/bluetooth';
import { createWindow } from '../../server/window/main-window';
import { handleTrustedRequest } from '../../server/window/registry';
import { BRIDGE_CHANNELS } from '../../shared/desktop-bridge';
import { serveCommands } from '../support/commands';
import { eventually } from '../support/eventually';
import { MemoryKeychain } from '../support/keyring';
import { browserWindow, windowCommands } from '../support/window-commands';
import { serviceCommands } from './service-commands';

const desktop = getDesktop();
/**
 * A function, because the window it asks for does not exist until createWindow has run at the end.
 */
const browser = () => browserWindow().page.browser.pipe.root;
/**
 * Links two runs of this host: restart writes the file, and the process started next finds it in
 * the same home folder.
 */
const relaunchMark = join(homedir(), 'relaunch');
/**
 * Shared by the window, which reads and sets it through the options of createWindow, and the
 * command of the same name, which lets a test see the result.
 */
let isDbAccessEnabled = false;
let laterWindowCount = 0;

const commands = {
  ...windowCommands,
  ...serviceCommands,
  isDbAccessEnabled: () => isDbAccessEnabled,
  copySecret: (text: string) => desktop.clipboard.write(text),
  readClipboard: () => desktop.clipboard.read(),
  clearClipboard: (text: string) => desktop.clipboard.clearIfUnchanged(text),
  showBox: (box: MessageBox) => desktop.dialog.message(box),
  setTheme: (source: ThemeSource) => desktop.theme.set(source),
  reload: () => browserWindow().reload(),
  windowState: () => getWindowState(browserWindow().page),
  minimize: () => setWindowState(browserWindow().page, 'minimized'),
  crashPage: () => browserWindow().page.session.tell('Page.crash'),
  // The void drops the promise, so the command answers without waiting for the window to close.
  closeWindow: () => void browserWindow().close(),
  async dropFile(path: string, x: number, y: number) {
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    // Sends the events in the order of a real drag, each awaited before the next, since a page
    // expects to be entered before anything is dropped on it.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await browserWindow().page.session.send('Input.dispatchDragEvent', { type, x, y, data });
    }
  },
  // Counts from the moment it is called and takes in pages only, not workers or other targets.
  // Call it once: a second listener would count each page twice.
  countLaterWindows() {
    browser().on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page') laterWindowCount++;
    });
  },
  laterWindowCount: () => laterWindowCount,
  openBrowserWindow: () => browser().send('Target.createTarget', { url: 'about:blank' }),
  // Tries again while the capture gives nothing, as assert.fail() makes that round fail. Of the
  // image only the first two bytes are returned, as four hex digits, which is enough to tell the
  // format: ffd8 starts a JPEG and 8950 a PNG.
  async capture(options: CaptureOptions) {
    const { data, ...size } = await eventually(
      async () => (await browserWindow().capture(options)) ?? assert.fail(),
    );
    return { ...size, start: data.toString('hex', 0, 2) };
  },
  async targetUrls() {
    const { targetInfos } = await browser().send('Target.getTargets');
    return targetInfos.filter(({ type }) => type !== 'browser_ui').map(({ url }) => url);
  },
  // Gives the first process of the wanted type, and fails if there is none.
  async processId(wanted: string) {
    const { processInfo } = await browser().send('SystemInfo.getProcessInfo');
    return processInfo.find(({ type }) => type === wanted)!.id;
  },
  // Installs the app's handlers, then has the browser emulate a powered adapter with one known
  // device, so no Bluetooth hardware is needed.
  async offerBluetoothDevice(name: string) {
    setupBluetoothHandlers(browserWindow());
    await browser().send('BluetoothEmulation.enable', { state: 'powered-on', leSupported: true });
    await browser().send('BluetoothEmulation.simulatePreconnectedPeripheral', {
      address: '09:09:09:09:09:09',
      name,
      manufacturerData: [],
      knownServiceUuids: [],
    });
  },
  restart() {
    // The mark must be there before quitting, or the relaunched process would start as a normal
    // host.
    writeFileSync(relaunchMark, '');
    quitApp({ relaunch: true });
  },
  /** As a busy package would. */
  lingerAtExit(lingerMs: number) {
    // The shutdown is finished before the pause, so the process stays alive for lingerMs with only
    // the quitting left to do.
    setAppExitHandler(async () => {
      await shutdownForRestart();
      await sleep(lingerMs);
      desktop.app.quit();
    });
  },
  throwUncaught(times: number) {
    for (let count = 0; count < times; count++) {
      // Each error gets its own tick and so arrives as a separate uncaught exception. Thrown in
      // the loop itself, the first would end the command. With times = 3 there are three
      // exceptions and, from below, one unhandled rejection.
      process.nextTick(() => {
        throw new Error('again');
      });
    }
    void Promise.reject('refused');
  },
};
/**
 * Lets the tests type their calls by the commands that are really served.
 */
export type HostCommands = typeof commands;

// Comes before the other steps, so that errors in them are logged too.
installMainProcessErrorLogging();
followAppearanceSettings();
// In this case and the next the process quits without opening a window or serving commands.
if (!installProtocolHandler()) {
  desktop.app.quit();
} else if (existsSync(relaunchMark)) {
  // This is the relaunched process. It replaces the empty mark with its own arguments as JSON,
  // leaving out the program and the script, so that a test can read what was passed on.
  writeFileSync(relaunchMark, JSON.stringify(process.argv.slice(2)));
  desktop.app.quit();
} else {
  // Fixed answers for the page's requests: a plain value, the arguments sent back as they came,
  // and a failure.
  handleTrustedRequest(BRIDGE_CHANNELS.getClientToken, () => 'the token');
  handleTrustedRequest(BRIDGE_CHANNELS.executeQuery, (...args) => args);
  handleTrustedRequest(BRIDGE_CHANNELS.deleteTable, () =>
    Promise.reject(new Error('No such table')),
  );
  desktop.app.on('windowAllClosed', () => desktop.app.quit());
  installAppShutdownHandlers();
  watchProcessesAndPower();
  if (process.env.TELL_CLIPBOARD_AT_EXIT) {
    setAppExitHandler(async () => {
      // The clipboard is read after the shutdown, so the printed line shows what the shutdown has
      // left in it.
      await shutdownForRestart();
      console.log(`Left behind: "${await desktop.clipboard.read()}"`);
      desktop.app.quit();
    });
  }
  const credentialStore = new CredentialStore(new MemoryKeychain());
  // The user is stored before the window is created, since the window is given this store.
  await credentialStore.setUserIdAndSecretKey('0123456789abcdefghijklmno', 'the secret key');
  await createWindow({
    credentialStore,
    isDbAccessEnabled: () => isDbAccessEnabled,
    setDbAccessEnabled(isEnabled) {
      isDbAccessEnabled = isEnabled;
    },
  });
  // Comes last, because many commands need the window that createWindow has just opened.
  serveCommands(commands);
}
