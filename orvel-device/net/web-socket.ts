import { io, type Socket } from 'socket.io-client';
import { transportProfile } from '../../sdk/device-links/transport';
import { isWebTransportAddress } from '../../sdk/device-links/web-transport-address';
import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import type { PeerSocket } from '../../sdk/device-links/wire/peer-socket';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/wire/socket-io-transport';
import { withTimeout } from '../../sdk/util/timers';
import { mayReachHost } from './loopback-only';

// Anybody may listen where we dial, and the library parses a message whole before we see it.
const MAX_MESSAGE_BYTES = 2 * transportProfile('ws').maxFramePayload;
// Days of ordinary pings.
const MAX_UNREAD_PONGS = 10_000;
const SOCKET_SCHEMES: Record<string, string> = {
  'http:': 'ws',
  'ws:': 'ws',
  'https:': 'wss',
  'wss:': 'wss',
};

/** "ws://host:port" for an address that another device gave, or nothing when it is no such address. */
export function toWebSocketAddress(address: string): string | undefined {
  if (isWebTransportAddress(address) || !URL.canParse(address)) return undefined;
  const { protocol, host } = new URL(address);
  const scheme = SOCKET_SCHEMES[protocol];
  return scheme && `${scheme}://${host}`;
}

export function openWebSocket(address: string, timeoutMs: number): Promise<PeerSocket> {
  return openSocketIO(address, { timeoutMs }, (socket) =>
    createBinaryPeerSocket(socket.id ?? '', wrapSocketIOAsBinaryPeer(socket), 'ws'),
  );
}

/** The address may end in a namespace. `wrap` gets the socket before its first message is read. */
export async function openSocketIO<Wrapped>(
  address: string,
  { timeoutMs, ...options }: { timeoutMs: number; auth?: Record<string, string>; path?: string },
  wrap: (socket: Socket) => Wrapped,
): Promise<Wrapped> {
  if (!mayReachHost(new URL(address).hostname)) {
    throw new Error(`${address} is not on this machine, and ORVEL_LOOPBACK_ONLY is set`);
  }
  const socket = io(address, {
    transports: ['websocket'],
    forceNew: true,
    reconnection: false,
    timeout: timeoutMs,
    ...options,
    perMessageDeflate: false,
    transportOptions: { websocket: { maxPayload: MAX_MESSAGE_BYTES } },
  });
  boundUnreadPongs(socket);
  const opened = new Promise<Wrapped>((resolve, reject) => {
    socket.once('connect_error', reject);
    socket.once('connect', () => resolve(wrap(socket)));
  });
  try {
    // The library's own limit ends with the upgrade; a listener can still go silent after that.
    return await withTimeout(opened, timeoutMs, `No answer from ${address}`);
  } catch (error) {
    socket.disconnect();
    // The library closes only what has opened, and would keep a silent connection for good.
    socket.io.engine.transport.close();
    throw error;
  }
}

/** The library answers every ping by itself, and keeps the answers that the listener does not read. */
function boundUnreadPongs({ io: { engine } }: Socket): void {
  let unreadCount = 0;
  engine.on('ping', () => {
    const { ws } = Object(engine.transport); // private by its types
    unreadCount = ws?.bufferedAmount > 0 ? unreadCount + 1 : 0;
    if (unreadCount > MAX_UNREAD_PONGS) ws.terminate();
  });
}
