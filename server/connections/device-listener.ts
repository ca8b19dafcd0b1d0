import { once } from 'node:events';
import { createServer, type Server as HttpServer } from 'node:http';
import { Server, type Socket } from 'socket.io';
import { awaitHandshake } from '../../orvel-device/net/accept';
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import { isLoopbackOnly, LOOPBACK_ADDRESS } from '../../orvel-device/net/loopback-only';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getMe } from '../../sdk/data/users/users';
import { Connection } from '../../sdk/device-links/connection';
import { getTrustLevelFn, type TrustFunction } from '../../sdk/device-links/trust';
import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/wire/socket-io-transport';
import { ListenerGuard, type Visit } from './listener-guard';
import { getServerPort } from './local-addresses';

export interface DeviceListenerOptions {
  port: number;
  /** The address to listen on: every interface by default, or loopback alone when the host is kept there. */
  host?: string;
  getTrustLevel: TrustFunction;
}

const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;
/** The library's limit for an answer. A shorter one would take slow lines for dead, and both ends ping anyway. */
const PING_TIMEOUT_MS = 5 * 60_000;

/** Starts the listener for other devices once the runtime has booted. Without its port, this device still dials. */
export async function setupWebsocketConnectionsServer(): Promise<void> {
  const manager = await connectionManagerPromise;
  const me = await getMe();
  if (manager.onDisposed()) return;
  await listenForDevices(manager, { port: getServerPort(), getTrustLevel: getTrustLevelFn(me) });
}

/** Accepts other devices for the manager, until it is disposed. */
export async function listenForDevices(
  manager: ConnectionManager,
  {
    port,
    // Devices publish IPv4 addresses. With IPv6 a neighbour has endless ones, and passes every limit.
    host = isLoopbackOnly() ? LOOPBACK_ADDRESS : '0.0.0.0',
    getTrustLevel,
  }: DeviceListenerOptions,
): Promise<HttpServer> {
  const httpServer = createServer();
  // The library's browser script is no part of the host's bundle, so it cannot be served.
  const server = new Server(httpServer, {
    maxHttpBufferSize: MAX_MESSAGE_BYTES,
    pingTimeout: PING_TIMEOUT_MS,
    serveClient: false,
  });
  const connectionsByDeviceId = new Map<string, Connection>();
  const guard = new ListenerGuard(httpServer, server, manager.transportSetups);
  server.on('connection', (socket) => {
    const visit = guard.claim(socket.conn);
    if (visit) accept(socket, visit, manager, getTrustLevel, connectionsByDeviceId);
    else socket.conn.close(true);
  });

  await once(httpServer.listen(port, host), 'listening');
  const close = () => {
    disposal.dispose();
    server.close().catch((error) => console.error('Could not close the device listener:', error));
    httpServer.closeAllConnections();
  };
  const disposal = manager.onDisposed.subscribe(close);
  if (manager.onDisposed()) close();
  return httpServer;
}

function accept(
  socket: Socket,
  visit: Visit,
  manager: ConnectionManager,
  getTrustLevel: TrustFunction,
  connectionsByDeviceId: Map<string, Connection>,
): void {
  const { releaseSlot } = visit;
  const { address } = socket.handshake;
  console.log('client connected', socket.id, address);

  const peerSocket = createBinaryPeerSocket(socket.id, wrapSocketIOAsBinaryPeer(socket), 'ws');
  const connection = new Connection(peerSocket, manager.localDevice, [socket.id], getTrustLevel);
  visit.getAllowedBytes = () => peerSocket.allowedBytes;
  awaitHandshake(manager, connection, { address, source: address, path: 'websocket' }, releaseSlot);

  let deviceId: string | undefined;
  const addToManager = connection.onHandshakeComplete;
  connection.onHandshakeComplete = (remote) => {
    deviceId = remote.deviceId;
    connectionsByDeviceId.set(deviceId, connection);
    console.log('on handshake complete', remote);
    addToManager?.(remote);
  };

  socket.on('disconnect', (reason) => {
    releaseSlot();
    console.log('client disconnected', socket.id, reason, deviceId);
    socket.removeAllListeners();
    // A peer can leave the namespace and keep the connection under it, where no slot counts it.
    socket.conn.close();
    void manager.removeConnection(connection);
    connection.reset();
    if (deviceId && connectionsByDeviceId.get(deviceId) === connection) {
      connectionsByDeviceId.delete(deviceId);
    }
    console.log('connection count', connectionsByDeviceId.size);
  });
}
