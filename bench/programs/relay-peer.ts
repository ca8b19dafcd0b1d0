/*
 * Takes the receiving side of relayed traffic in a process of its own. One command joins by a
 * ticket and counts the bytes that come through a sealed connection; the other answers raw frames,
 * so that the sender can tell how many have been taken.
 */
import { openRelaySocket } from '../../orvel-device/cloud-client/relay-socket';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { openSocketIO } from '../../orvel-device/net/web-socket';
import { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import { FRAME_EVENT } from '../../sdk/device-links/wire/socket-io-transport';
import { serveCommands } from '../../test/support/commands';
import { countBytes } from '../byte-stream';

installHostCodecs();

/** The receiving end, of a relayed link and of a bare one. */
const commands = {
  async join(serviceUrl: string, ticket: string) {
    const socket = await openRelaySocket(serviceUrl, ticket);
    // The sender shakes hands with this same ticket, so both ends must be given the same one.
    countBytes(new Connection(socket, new Device(), [ticket]));
  },
  /** Answers each frame with one byte. */
  joinBare: (address: string, ticket: string) =>
    openSocketIO(address, { timeoutMs: 60_000, auth: { ticket } }, (socket) => {
      socket.on(FRAME_EVENT, () => socket.emit(FRAME_EVENT, new Uint8Array(1)));
    }),
};
export type RelayPeer = typeof commands;
serveCommands(commands);
