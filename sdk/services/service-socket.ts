import type { BinaryPeerTransport } from '../device-links/transport';
import { createBinaryPeerSocket } from '../device-links/wire/binary-peer-socket';
import type { PeerSocket } from '../device-links/wire/peer-socket';

const MAX_MESSAGE_BYTES = 1024 * 1024;
const ALLOWANCE_PERIOD_MS = 10_000;

/** Either end of the link between a device and the cloud service, which stay strangers to each other. */
export function createServiceSocket(socketId: string, transport: BinaryPeerTransport): PeerSocket {
  const socket = createBinaryPeerSocket(socketId, transport, 'ws', {
    maxRpcMessageBytes: MAX_MESSAGE_BYTES,
    maxStreamMessageBytes: 1,
    maxInFlightReassemblyBytes: MAX_MESSAGE_BYTES,
  });
  socket.keepAsStranger(ALLOWANCE_PERIOD_MS);
  return socket;
}
