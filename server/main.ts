// The order is behaviour: modules register their tables, variables and handlers as they load.
import { exitAsFailed } from './lifecycle/error-logging';
import './lifecycle/early-window';
import '../sdk/index';
import { provideDesktopTools } from '../data/system/tools';
import { rpcServerCalls } from '../sdk/events/rpc';
import { errorMessage } from '../sdk/util/errors';
import { nextTurn } from '../sdk/util/timers';
import { getAppUpdateController, startAppUpdates } from './app-updates/app-updates';
import { registerAppUpdatesProvider } from './app-updates/provider';
import { installCliCommand } from './cli-installer/installer';
import { setupWebsocketConnectionsClient } from './connections/device-client';
import { setupWebsocketConnectionsServer } from './connections/device-listener';
import { credentialStore } from './credentials/credential-store';
import { initializeDataExplorerHandlers } from './data-explorer/handlers';
import { getDesktop } from './desktop/current';
import { installPairingHost } from './device-pairing/install';
import { installAppShutdownHandlers } from './lifecycle/exit-path';
import { watchProcessesAndPower } from './lifecycle/process-health';
import { installProtocolHandler } from './lifecycle/single-instance';
import { installCommandLineCalls } from './loopback/command-line-calls';
import {
  initDbAccessFromStorage,
  isDbAccessEnabled,
  setDbAccessEnabled,
} from './loopback/db-access';
import { openLoopback } from './loopback/open-loopback';
import { type AppMenuServices, setupAppMenu } from './menu/app-menu';
import { followAppearanceSettings } from './menu/appearance';
import { assertDataArrived, cleanupOldDataDir, getOldDataDirInfo } from './migration/data-folder';
import { migrateOrvelDirs } from './migration/migrate-folders';
import { startRuntimeHost } from './runtime-boot/boot';
import { resolveLocalContractVariable } from './runtime-boot/contract-variables';
import { initializeNetworkViewerHandlers } from './troubleshooter/troubleshooter';
import { setupBluetoothHandlers } from './window/bluetooth';
import { createWindow } from './window/main-window';
import { ensureWorkspaceFiles } from './workspace/workspace-files';

const { app, windows } = getDesktop();
let isOpeningWindow = false;
const menuServices: AppMenuServices = { credentialStore, isDbAccessEnabled, setDbAccessEnabled };

// A later launch only hands its link over: the keychain and the stores are the first one's.
const isPrimaryInstance = installProtocolHandler();
if (isPrimaryInstance) start();
else app.whenHandedOver().then(quitAsSecond, exitAsFailed);

function quitAsSecond(): void {
  console.log('Orvel is running already, with the settings that it was started with.');
  app.quit();
}

/** Synchronous to its end, so that the runtime boots only once the exit path stands. */
function start(): void {
  migrateOrvelDirs();
  assertDataArrived(); // a failure ends the process, and is told on the screen
  Object.assign(rpcServerCalls, { getOldDataDirInfo, cleanupOldDataDir });
  startRuntimeHost();
  installPairingHost();
  installCommandLineCalls();
  provideDesktopTools();
  followAppearanceSettings();
  registerAppUpdatesProvider(getAppUpdateController);
  void nextTurn().then(runReadySequence);
  app.on('windowAllClosed', () => app.quit());
  installAppShutdownHandlers();
}

/** The window waits for none of the servers. A failure that nothing catches here is logged. */
async function runReadySequence(): Promise<void> {
  watchProcessesAndPower();
  void openLoopback({ resolveVariable: resolveLocalContractVariable });
  initDbAccessFromStorage()
    // The menu is usually built before the setting has loaded, and would show access as off.
    .then(() => setupAppMenu(menuServices))
    .catch((error) => console.error('Failed to load CLI DB access setting:', error));
  void setupWebsocketConnectionsServer();
  installCliCommand().catch((error) => console.error('Failed to install CLI:', error));
  try {
    ensureWorkspaceFiles();
  } catch (error) {
    console.warn('Could not write the ~/orvel workspace files:', error);
  }
  startAppUpdates(); // before the client, so that it sees the first connection to the cloud service
  setupWebsocketConnectionsClient();
  initializeNetworkViewerHandlers();
  initializeDataExplorerHandlers();
  await openWindow();
  // Tries again at the next launch: whatever kept the window away may have been mended since.
  app.on('secondInstance', () => void openWindow());
  if (windows.isHeadless) await adviseWithoutScreen();
}

/** On a server or in a container nobody can sign in by the window. */
async function adviseWithoutScreen(): Promise<void> {
  try {
    if (await credentialStore.getUserId()) return;
    console.log(
      'Nobody is signed in. For an account, see "orvel new-identity --help" in a new terminal.',
    );
  } catch (error) {
    console.log(errorMessage(error));
  }
}

async function openWindow(): Promise<void> {
  if (isOpeningWindow || windows.all().length > 0) return;
  isOpeningWindow = true;
  const window = await createWindow(menuServices).finally(() => {
    isOpeningWindow = false;
  });
  if (window) setupBluetoothHandlers(window);
}
