import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import type { PeerSocket } from '../../sdk/device-links/wire/peer-socket';
import { RELAY_NAMESPACE } from '../../sdk/services/calls';
import { framesOf, openSocketIO, toWebSocketAddress } from '../net/web-socket';

// How long opening may take. The device that asked us to come waits longer.
const OPEN_TIMEOUT_MS = 4000;

/** One end of a relayed link. The ticket is the id that both ends share. */
export function openRelaySocket(serverUrl: string, ticket: string): Promise<PeerSocket> {
  return openSocketIO(
    `${toWebSocketAddress(serverUrl)}${RELAY_NAMESPACE}`,
    { timeoutMs: OPEN_TIMEOUT_MS, auth: { ticket } },
    (socket) => createBinaryPeerSocket(ticket, framesOf(socket), 'relay'),
  );
}

/** What a relayed link reports as its address. */
export function toRelayAddress(serverUrl: string): string {
  return `relay://${new URL(serverUrl).host}`;
}
