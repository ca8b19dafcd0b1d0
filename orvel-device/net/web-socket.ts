import { io } from 'socket.io-client';
import { createBinaryPeerSocket } from '../../sdk/device-links/binary-peer-socket';
import type { PeerSocket } from '../../sdk/device-links/peer-socket';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/socket-io-transport';
import { isWebTransportAddress } from '../../sdk/device-links/web-transport-address';
import { mayReachHost } from './loopback-only';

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

export async function openWebSocket(address: string, timeoutMs: number): Promise<PeerSocket> {
  if (!mayReachHost(new URL(address).hostname)) {
    throw new Error(`${address} is not on this machine, and ORVEL_LOOPBACK_ONLY is set`);
  }
  const socket = io(address, {
    transports: ['websocket'],
    forceNew: true,
    reconnection: false,
    timeout: timeoutMs,
  });
  // The library's own limit ends with the upgrade; a listener can still go silent after that.
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise((resolve, reject) => {
      timer = setTimeout(() => reject(new Error(`No answer from ${address}`)), timeoutMs);
      socket.once('connect_error', reject);
      socket.once('connect', () => {
        resolve(createBinaryPeerSocket(socket.id ?? '', wrapSocketIOAsBinaryPeer(socket), 'ws'));
      });
    });
  } catch (error) {
    socket.disconnect();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
