import { RelayProtocolManager } from '../../orvel-device/cloud-client/relay-protocol-manager';
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import type { NetworkManager } from '../../orvel-device/net/network-manager';
import { ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { createWsProtocolManager } from '../connections/device-client';
import { watchNetwork } from '../connections/network-watch';
import { getDesktop } from '../desktop/current';
import { attachWebRtcSidecar } from './sidecar';

/** Gives the runtime the host's ways to other devices, for as long as its connections live. */
export function onNetworkReady(
  connectionManager: ConnectionManager,
  networkManager: NetworkManager,
): void {
  const { protocolManagers } = networkManager;
  const { power } = getDesktop();
  // Sleep freezes the ping timers, so a link that died meanwhile would still look alive.
  const checkLinks = () => connectionManager.requestResumeCheck();
  power.on('resume', checkLinks);
  const stopWatching = watchNetwork(checkLinks);

  const webSockets = createWsProtocolManager(connectionManager);
  protocolManagers.push(webSockets); // the first in the list is dialled first
  const sidecar = attachWebRtcSidecar(connectionManager, networkManager);
  const relay = ORVEL_SERVICES_URL ? new RelayProtocolManager(connectionManager) : undefined;
  if (relay) protocolManagers.push(relay); // the last resort

  const disposal = connectionManager.onDisposed.subscribe(() => {
    disposal.dispose();
    power.off('resume', checkLinks);
    stopWatching();
    webSockets.dispose();
    sidecar?.dispose();
    relay?.dispose();
  });
}
