import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type {
  NetworkControlContract,
  NetworkDiagnosticsContract,
} from '../../sdk/contracts/system/network-shape';
import type { SyncCheckContract } from '../../sdk/contracts/system/sync-check-shape';
import { observable } from '../../sdk/events/observable';
import {
  networkControlContractId,
  networkDiagnosticsContractId,
  syncCheckContractId,
} from '../../sdk/system/ids';
import type { NetworkCheckResult } from '../../shared/network-checks';
import { NO_STORE } from './target-store';

export const networkDiagnosticsContract = hostContract<NetworkDiagnosticsContract>(
  networkDiagnosticsContractId,
  1,
  NO_STORE,
);
export const networkControlContract = hostContract<NetworkControlContract>(
  networkControlContractId,
  1,
  NO_STORE,
);
export const syncCheckContract = hostContract<SyncCheckContract>(syncCheckContractId, 1, NO_STORE);

export type NetworkViewerSection = 'main' | 'sync-recovery';

/** The part of the network viewer that is on show. Whoever opens the viewer chooses it here. */
export const networkViewerSection = observable<NetworkViewerSection>('main');

export interface NetworkViewerPlatformApi {
  runDiagnostics(): Promise<NetworkCheckResult[]>;
}

/** The desktop's troubleshooter; nothing in a page without the desktop's bridge. */
export function getNetworkViewerPlatformApi(): NetworkViewerPlatformApi | undefined {
  return Reflect.get(window, 'desktopAPI')?.networkViewer;
}
