// Pairing without a cloud service: the new device is its own signaller, and the other looks for it.
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Server } from 'socket.io';
import { neighbourAddresses, scanHosts } from '../../orvel-device/net/lan-scan';
import { isLoopbackOnly, LOOPBACK_ADDRESS } from '../../orvel-device/net/loopback-only';
import { TransportSetups } from '../../orvel-device/net/transport-setups';
import type { Resource } from '../../orvel-device/pairing/types';
import { STRANGER_ALLOWANCE } from '../../sdk/device-links/wire/receive-limits';
import {
  DEVICE_PAIRING_MAX_SIGNAL_BYTES,
  DEVICE_PAIRING_SIGNALING_NAMESPACE,
  DEVICE_PAIRING_SIGNALING_PATH,
} from '../../sdk/pairing/constants';
import type { PairingSignaller } from '../../sdk/pairing/signaller';
import { servePairingSocket } from '../../sdk/pairing/signaller-socket';
import { errorMessage } from '../../sdk/util/errors';
import { ListenerGuard } from '../connections/listener-guard';
import { getLanIPv4Addresses } from '../connections/local-addresses';

const DEFAULT_PORT = 3334;
// The time for the signaller's last signals, which tell the source why the ceremony has ended.
const LINGER_MS = 1000;

function getPairingPort(): number {
  return Number(process.env.ORVEL_PAIRING_PORT || DEFAULT_PORT);
}

/** Lets others join the rooms that the signaller has, but make none. */
export async function serveLocalSignaller(
  signaller: PairingSignaller,
  port = getPairingPort(),
): Promise<Resource> {
  const httpServer = createServer((_, response) => response.writeHead(404).end());
  const server = new Server(httpServer, {
    path: DEVICE_PAIRING_SIGNALING_PATH,
    transports: ['websocket'],
    serveClient: false,
    // Twice the limit, so that a signal just over it is answered and not just cut off.
    maxHttpBufferSize: 2 * DEVICE_PAIRING_MAX_SIGNAL_BYTES,
  });
  const guard = new ListenerGuard(httpServer, server, new TransportSetups());
  server.of(DEVICE_PAIRING_SIGNALING_NAMESPACE).on('connection', (socket) => {
    const visit = guard.claim(socket.conn);
    if (!visit) return void socket.conn.close(true);
    visit.getAllowedBytes = () => STRANGER_ALLOWANCE.bytes;
    const { address } = socket.handshake;
    servePairingSocket(signaller, socket, {
      address,
      mayCreateRoom: false,
      onSeated: visit.releaseSlot,
    });
  });

  try {
    // IPv4 alone, as the scan is: a neighbour with endless IPv6 addresses would pass every limit.
    await once(
      httpServer.listen(port, isLoopbackOnly() ? LOOPBACK_ADDRESS : '0.0.0.0'),
      'listening',
    );
  } catch (cause) {
    const advice = 'Set ORVEL_PAIRING_PORT to a free port on both devices.';
    throw new Error(`Could not wait for the other device (${errorMessage(cause)}). ${advice}`);
  }
  return {
    dispose() {
      httpServer.close(); // at once, since the next code needs the port
      httpServer.closeAllConnections();
      setTimeout(() => server.engine.close(), LINGER_MS).unref();
    },
  };
}

export function findLocalSignallers(
  signal: AbortSignal,
  onFound: (origin: string) => void,
  port = getPairingPort(),
): Promise<void> {
  const hosts = [LOOPBACK_ADDRESS, ...neighbourAddresses(getLanIPv4Addresses())];
  return scanHosts(hosts, port, signal, (host) => onFound(`http://${host}:${port}`));
}
