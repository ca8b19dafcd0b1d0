import { provideContractCatalog } from './contract-catalog';
import { provideDeviceOperations } from './device-operations';
import { provideHostTools } from './host-tools';
import { provideMentions } from './mentions';
import { provideNetworkControl } from './network-control';
import { provideNetworkDiagnostics } from './network-diagnostics';
import { provideScheduler } from './scheduler';
import { provideSyncCheck } from './sync-check';
import { provideToolCatalog } from './tool-catalog';

/** Registers the providers that need nothing of the host but a running device. */
export function installSystemProviders(): void {
  provideContractCatalog();
  provideDeviceOperations();
  provideHostTools();
  provideScheduler();
  provideToolCatalog();
  provideMentions();
  provideNetworkControl();
  provideNetworkDiagnostics();
  provideSyncCheck();
}
