import { hostContractConsumer } from '../../sdk/contracts/host-client/host-consumer';
import {
  getNetworkControlContractDefinition,
  getNetworkDiagnosticsContractDefinition,
} from '../../sdk/contracts/system/network';
import type {
  NetworkControlContract,
  NetworkDiagnosticsContract,
} from '../../sdk/contracts/system/network-shape';
import { getSyncCheckContractDefinition } from '../../sdk/contracts/system/sync-check';
import type { SyncCheckContract } from '../../sdk/contracts/system/sync-check-shape';
import { observable } from '../../sdk/events/observable';
import type { NetworkCheckResult } from '../../shared/network-checks';

export const networkDiagnosticsContract = hostContractConsumer<NetworkDiagnosticsContract>(
  getNetworkDiagnosticsContractDefinition(),
);
export const networkControlContract = hostContractConsumer<NetworkControlContract>(
  getNetworkControlContractDefinition(),
);
export const syncCheckContract = hostContractConsumer<SyncCheckContract>(
  getSyncCheckContractDefinition(),
);

// Ask at the moment of each action: a consumer that is kept dies with its link.
export const getNetworkDiagnosticsConsumer = networkDiagnosticsContract.get;
export const getNetworkControlConsumer = networkControlContract.get;
export const getSyncCheckConsumer = syncCheckContract.get;

export type NetworkViewerSection = 'main' | 'sync-recovery';

/** Whoever opens the network viewer chooses here what it shows. */
export const networkViewerSection = observable<NetworkViewerSection>('main');

export interface NetworkViewerPlatformApi {
  runDiagnostics(): Promise<NetworkCheckResult[]>;
}

/** Nothing in a page without the desktop's bridge. */
export function getNetworkViewerPlatformApi(): NetworkViewerPlatformApi | undefined {
  return Reflect.get(window, 'desktopAPI')?.networkViewer;
}
