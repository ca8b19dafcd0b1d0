import type { BinaryPeerTransport } from '../../sdk/device-links/transport';
import { DEVICE_PAIRING_WEBSOCKET_NAMESPACE } from '../../sdk/pairing/constants';
import { framesOf, openSocketIO } from '../net/web-socket';

// All eight addresses of a destination may be dead, and WebRTC must still have its turn.
const OPEN_TIMEOUT_MS = 3000;

/** Dials a destination that takes the pairing's WebSocket itself. */
export function connectPairingWebSocket(url: string, token: string): Promise<BinaryPeerTransport> {
  const address = new URL(url).origin + DEVICE_PAIRING_WEBSOCKET_NAMESPACE;
  const options = { auth: { token }, timeoutMs: OPEN_TIMEOUT_MS };
  return openSocketIO(address, options, framesOf);
}
