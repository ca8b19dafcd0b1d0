/*
 * Builds the one WebSocket client that the server side shares, and hands it its sources of
 * addresses: this machine's own, the cloud's and the LAN's. The client exists on import but is set
 * up only once the connection manager is ready; protocol managers are created around the same
 * client.
 */
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { WebSocketConnectionClient } from '../../orvel-device/net/web-socket-client';
import { WebSocketProtocolManager } from '../../orvel-device/net/web-socket-protocol-manager';
import { ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { getAdvertisedPeerAddresses, getLanIPv4Addresses, getServerPort } from './local-addresses';
import { getLocalDeviceServerAddresses } from './server-addresses';

export const webSocketClient = new WebSocketConnectionClient({
  getServerAddresses: () => getLocalDeviceServerAddresses(),
  cloudServerAddresses: ORVEL_SERVICES_URL ? [ORVEL_SERVICES_URL] : [],
  lan: {
    getLanAddresses: () => getLanIPv4Addresses(),
    getPort: getServerPort,
    schemes: ['ws', 'wss'],
    intervalMs: 60_000,
  },
});

/** Starts the LAN scan and the cloud connection as soon as the runtime has booted. */
export function setupWebsocketConnectionsClient(): void {
  connectionManagerPromise
    .then((manager) => webSocketClient.setup(manager))
    .catch((error) => console.error('Could not start the WebSocket client:', error));
}

export function createWsProtocolManager(manager: ConnectionManager): WebSocketProtocolManager {
  return new WebSocketProtocolManager(manager, webSocketClient, () => getAdvertisedPeerAddresses());
}

/**
 * Bound, because these are called as plain functions and would otherwise lose their `this`.
 */
export const getServerIceServers = webSocketClient.getServerIceServers.bind(webSocketClient);
export const onIceServersChanged = webSocketClient.onIceServersChanged.bind(webSocketClient);
export const onCloudServerConnected = webSocketClient.onCloudServerConnected.bind(webSocketClient);
