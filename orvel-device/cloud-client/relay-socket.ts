import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import type { PeerSocket } from '../../sdk/device-links/wire/peer-socket';
import { RELAY_NAMESPACE } from '../../sdk/services/calls';
import { framesOf, openSocketIO, toWebSocketAddress } from '../net/web-socket';

/** How long the service may take for each answer. A slow line needs seconds for it, and the ticket ends it in any case. */
const OPEN_TIMEOUT_MS = 10_000;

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
