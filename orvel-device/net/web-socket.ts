import { io, type Socket } from 'socket.io-client';
import { type BinaryPeerTransport, transportProfile } from '../../sdk/device-links/transport';
import { isWebTransportAddress } from '../../sdk/device-links/web-transport-address';
import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import type { PeerSocket } from '../../sdk/device-links/wire/peer-socket';
import {
  FRAME_EVENT,
  wrapSocketIOAsBinaryPeer,
} from '../../sdk/device-links/wire/socket-io-transport';
import { withTimeout } from '../../sdk/util/timers';
import { mayReachHost } from './loopback-only';
import { hangUp, vetListener } from './vet-listener';

// Anybody may listen where we dial, and the library parses a message whole before we see it.
const MAX_MESSAGE_BYTES = 2 * transportProfile('ws').maxFramePayload;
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
    createBinaryPeerSocket(socket.id ?? '', framesOf(socket), 'ws'),
  );
}

/** The frames of a device link. Any other event ends the link, since we would parse it outside the allowance. */
export function framesOf(socket: Socket): BinaryPeerTransport {
  socket.onAny((event, ...args) => {
    const isFrame = event === FRAME_EVENT && args.length === 1 && args[0] instanceof Uint8Array;
    if (!isFrame) hangUp(socket);
  });
  return wrapSocketIOAsBinaryPeer(socket);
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
  vetListener(socket, new URL(address).pathname);
  const opened = new Promise<Wrapped>((resolve, reject) => {
    socket.once('connect_error', (error) => reject(toReason(error)));
    // Fails a turn later, as the library closes before it tells why.
    socket.io.engine.once('close', () =>
      queueMicrotask(() => reject(new Error(`${address} closed the connection`))),
    );
    socket.once('connect', () => resolve(wrap(socket)));
  });
  const greeted = new Promise((resolve) => socket.io.engine.once('handshake', resolve));
  const inTime = <Step>(step: Promise<Step>) =>
    withTimeout(step, timeoutMs, `No answer from ${address}`);
  try {
    // Opening takes three round trips, which a line full of traffic stretches to seconds each. So a
    // listener that has answered once gets as long again.
    await inTime(Promise.race([greeted, opened]));
    return await inTime(opened);
  } catch (error) {
    socket.disconnect();
    // The library closes only what has opened, and would keep a silent connection for good.
    socket.io.engine.transport.close();
    throw error;
  }
}

/** What stands in the way, such as an expired certificate. The library's own text is "websocket error" for all of it. */
function toReason(error: Error & { description?: { message?: string } }): Error {
  const reason = error.description?.message;
  return reason ? new Error(reason, { cause: error }) : error;
}
