import { createAppUpdatesRelayTools } from '../../orvel-device/contracts/app-updates';
import { registerContractResolver } from '../../sdk/contracts/provider/resolvers';
import { isRemoteCaller, systemResolution } from '../../sdk/contracts/provider/system-provider';
import {
  APP_UPDATES_CONTRACT_VERSION,
  type AppUpdatesContract,
  getAppUpdatesContractDefinition,
} from '../../sdk/contracts/system/app-updates';
import type { ContractResolution } from '../../sdk/contracts/types';
import { appUpdatesContractId, orvelSystemPackageId } from '../../sdk/system/ids';
import { AccessLevel } from '../../sdk/system/levels';
import type { AppUpdateController } from './controller';

/** Takes the place of the device runtime's provider, which only relays. */
export function registerAppUpdatesProvider(getController: () => AppUpdateController): void {
  registerContractResolver(
    appUpdatesContractId,
    APP_UPDATES_CONTRACT_VERSION,
    () => createAppUpdatesResolution(getController()),
    {
      providerPackageId: orvelSystemPackageId,
    },
  );
}

export function createAppUpdatesResolution(
  controller: AppUpdateController,
  relayTools = createAppUpdatesRelayTools(),
): ContractResolution {
  return systemResolution<AppUpdatesContract>(getAppUpdatesContractDefinition(), {
    tools: {
      getUpdateStatus: { accessLevel: AccessLevel.Reader, run: () => controller.status() },
      checkForUpdates: {
        accessLevel: AccessLevel.Owner,
        run: () => controller.checkForUpdates(),
      },
      installUpdateAndRestart: {
        accessLevel: AccessLevel.Self,
        run(_input, context) {
          if (isRemoteCaller(context)) assertRemoteRestartPossible(controller);
          return controller.installUpdateAndRestart();
        },
      },
      ...relayTools,
    },
    observables: { status: controller.status },
    observableWritability: { status: false },
  });
}

function assertRemoteRestartPossible(controller: AppUpdateController): void {
  if (!controller.isRemoteRestartAllowed()) {
    throw new Error(
      'Permission denied: this device does not allow other devices to update and restart it',
    );
  }
  if (controller.needsElevationToInstall()) {
    throw new Error(
      'This device needs an administrator password to install updates; update it locally',
    );
  }
}
