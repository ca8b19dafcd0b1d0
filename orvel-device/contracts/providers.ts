import { provideMentions } from './mentions';
import { provideNetworkControl } from './network-control';
import { provideNetworkDiagnostics } from './network-diagnostics';
import { provideSyncCheck } from './sync-check';

/** Registers the providers that need nothing of the host but a running device. */
export function installSystemProviders(): void {
  provideMentions();
  provideNetworkControl();
  provideNetworkDiagnostics();
  provideSyncCheck();
}
