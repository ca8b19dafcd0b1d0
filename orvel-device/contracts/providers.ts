/*
 * Brings the system contract providers together behind one function, so that a host can register
 * them with a single call. A registration such as that of mentions hands over a setup function,
 * and the device runtime is looked up inside that function and not here.
 */
import { provideAppUpdatesRelay } from './app-updates';
import { provideContractCatalog } from './contract-catalog';
import { provideStorage } from './database-storage';
import { provideDeviceOperations } from './device-operations';
import { provideFiles } from './file-contents';
import { provideFileStorage } from './file-storage';
import { provideGroupMembers } from './group-members';
import { provideHostShell } from './host-shell';
import { provideHostTools } from './host-tools';
import { provideHttp } from './http';
import { provideInvites } from './invites';
import { provideLocalFolders } from './local-folders';
import { provideMentions } from './mentions';
import { provideNetworkControl } from './network-control';
import { provideNetworkDiagnostics } from './network-diagnostics';
import { provideNotifications } from './notifications';
import { providePackages } from './packages';
import { provideScheduler } from './scheduler';
import { provideSyncCheck } from './sync-check';
import { provideToolCatalog } from './tool-catalog';

/** Registers the providers that need nothing of the host but a running device. */
export function installSystemProviders(): void {
  // Nothing here catches an error: if one registration throws, those after it do not take place.
  provideAppUpdatesRelay();
  provideContractCatalog();
  provideDeviceOperations();
  provideFileStorage();
  provideFiles();
  provideGroupMembers();
  provideHostShell();
  provideHostTools();
  provideHttp();
  provideInvites();
  provideLocalFolders();
  provideMentions();
  provideNetworkControl();
  provideNetworkDiagnostics();
  provideNotifications();
  providePackages();
  provideScheduler();
  provideStorage();
  provideSyncCheck();
  // A new provider needs its call in this list as well as its import above.
  provideToolCatalog();
}
