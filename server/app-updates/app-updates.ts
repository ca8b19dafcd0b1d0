/*
 * Creates the process's one update controller and connects it to its surroundings: the exit path,
 * two user settings, and the cloud connection that reports the latest version. Settings flow into
 * the controller as they load and change, and failures to load them are logged, not thrown. The
 * stored install setting can also be read directly, in a way that fails when its value can't be
 * known.
 */
import { LATEST_APP_VERSION_RPC } from '../../orvel-device/contracts/app-updates';
import { EXIT_DELAY_MS } from '../../orvel-device/contracts/host-shell';
import type { CloudConnection } from '../../orvel-device/net/cloud-connection';
import { peekUserContext } from '../../sdk/context/current';
import {
  allowRemoteAppUpdateRestart,
  installAppUpdatesOnRestart,
} from '../../sdk/data/settings/app-settings';
import type { PersistentVar } from '../../sdk/data/settings/persistent-var';
import { getPersistentVar } from '../../sdk/data/settings/persistent-vars-table';
import { environmentSetting } from '../../sdk/util/environment';
import { errorMessage } from '../../sdk/util/errors';
import { isObject } from '../../sdk/util/serial-json';
import { sleep } from '../../sdk/util/timers';
import { onCloudServerConnected } from '../connections/device-client';
import { credentialStore } from '../credentials/credential-store';
import { getDesktop } from '../desktop/current';
import { setAppExitHandler, shutdownForRestart } from '../lifecycle/exit-path';
import { createHostUpdateClient } from './client/host-update-client';
import { AppUpdateController } from './controller';
import type { UpdateSettings } from './update-state';

const INSTALL_ON_RESTART_PVAR_NAME = 'installAppUpdatesOnRestart';

let processController: AppUpdateController | undefined;

export function getAppUpdateController(): AppUpdateController {
  // Created at first use, so that importing this module doesn't yet need the desktop.
  processController ??= createController();
  return processController;
}

/** Starts the update controller, which finishes every quit and restart from then on. */
export function startAppUpdates(): AppUpdateController {
  const controller = getAppUpdateController();
  setAppExitHandler((exit) => controller.handleExit(exit));
  credentialStore.getUserId().then(
    // Nothing is stored while nobody is signed in, so the defaults are the real values.
    (userId) =>
      userId || controller.applySettings({ installOnRestart: true, remoteRestartAllowed: true }),
    () => {}, // The start-up has logged that the keychain fails.
  );
  // Not awaited, as it handles its own errors. The controller therefore starts before either
  // stored setting has reached it.
  void mirrorSetting(controller, 'installOnRestart', installAppUpdatesOnRestart);
  void mirrorSetting(controller, 'remoteRestartAllowed', allowRemoteAppUpdateRestart);
  onCloudServerConnected((cloud) => void askLatestVersion(controller, cloud), {
    emitCurrent: true,
  });
  controller.start();
  return controller;
}

/** Fails where the variable would keep its default, and so install what the user has turned off. */
export async function readStoredInstallOnRestart(): Promise<boolean> {
  const userContext = peekUserContext();
  if (!userContext) {
    // No loaded data means the default only if nobody is signed in. With a user id present, the
    // user's choice exists but can't be read yet, so this throws.
    if (await credentialStore.getUserId())
      throw new Error("The signed-in user's data is not loaded");
    return true;
  }
  const row = await getPersistentVar(INSTALL_ON_RESTART_PVAR_NAME, userContext.userDataContext);
  // A missing row, or one of another scope, gives the default of true.
  if (row?.scope !== 'device') return true;
  const stored = row.value.value;
  // Anything but a boolean throws, since taking it for the default could install against the
  // user's choice.
  if (typeof stored !== 'boolean')
    throw new Error(`Stored ${INSTALL_ON_RESTART_PVAR_NAME} is not a boolean`);
  return stored;
}

function createController(): AppUpdateController {
  const { app } = getDesktop();
  // The AppImage runtime sets this to the path of the running image. On Linux without it, the
  // installation counts as one that needs elevation.
  const appImagePath = environmentSetting('APPIMAGE');
  return new AppUpdateController({
    ...createHostUpdateClient(app, appImagePath),
    app,
    platform: app.platform,
    installNeedsElevation: app.platform === 'linux' && !appImagePath,
    appImagePath,
    shutdownForRestart,
    letAnswerLeave: () => sleep(EXIT_DELAY_MS),
    readInstallOnRestart: readStoredInstallOnRestart,
  });
}

async function mirrorSetting(
  controller: AppUpdateController,
  name: keyof UpdateSettings,
  variable: PersistentVar<boolean>,
): Promise<void> {
  // Passes one setting by its name, so the two mirrors don't overwrite each other's value.
  const apply = () => controller.applySettings({ [name]: variable() });
  try {
    // The variable is read only after loading, as before that it would give its default.
    await variable.loadingPromise;
    apply();
    // No await lies between applying and subscribing, so no change can slip in between them.
    variable.subscribe(apply);
  } catch (error) {
    console.error(`[updates] Failed to load ${name} setting`, error);
  }
}

async function askLatestVersion(
  controller: AppUpdateController,
  { connection, serverUrl }: CloudConnection,
): Promise<void> {
  try {
    const answer = await connection.emit(LATEST_APP_VERSION_RPC);
    // An answer of another shape is ignored without a message.
    if (isObject(answer) && typeof answer.version === 'string')
      controller.onServicesVersion(answer.version);
  } catch (error) {
    console.log('[updates] Latest version unavailable from', serverUrl, errorMessage(error));
  }
}
