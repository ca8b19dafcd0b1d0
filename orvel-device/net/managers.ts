import { transportToReader } from '../../sdk/contracts/router/remote-answerer';
import {
  setRemoteContractTransportFactory,
  setRemoteDeviceConnector,
} from '../../sdk/contracts/router/remote-endpoint';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import { deferred } from '../../sdk/util/deferred';
import { ConnectionManager, type ConnectionManagerOptions } from './connection-manager';
import { NetworkManager } from './network-manager';

export interface Network {
  readonly connectionManager: ConnectionManager;
  readonly networkManager: NetworkManager;
}

// Never rejected: a boot that fails may be followed by one that succeeds.
const { promise: announced, resolve: announce } = deferred<Network>();

export const connectionManagerPromise = announced.then((network) => network.connectionManager);
export const networkManagerPromise = announced.then((network) => network.networkManager);

/** One device's managers, not dialling yet. Disposing the connection manager ends both. */
export function createNetwork(options: ConnectionManagerOptions): Network {
  const connectionManager = new ConnectionManager(options);
  const network = { connectionManager, networkManager: new NetworkManager(connectionManager) };
  carryContractCalls(network);
  return network;
}

/** Hands the process's network to all who wait for it. Call it when the boot can no longer fail. */
export function announceNetwork(network: Network): void {
  announce(network);
}

function carryContractCalls({ connectionManager, networkManager }: Network): void {
  const { userContext } = connectionManager;
  setRemoteContractTransportFactory(
    async ({ deviceId, dataContextId }) => {
      const link = await connectionManager.findLinkIn(dataContextId, deviceId);
      if (!link) throw new Error(`Device is not connected: ${deviceId}`);
      const transport = connectionContractTransport(link.connection);
      const answerer = { userContext, remoteIdentity: link.device };
      return transportToReader(transport, dataContextId, answerer);
    },
    { userContext },
  );
  setRemoteDeviceConnector(async ({ deviceId, dataContextId }) => {
    const owner = await connectionManager.directory.findOwnerIn(dataContextId, deviceId);
    return networkManager.connectToDevice(deviceId, owner?.userId);
  }, userContext);
}
