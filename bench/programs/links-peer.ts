/*
 * Receives bytes on a port that the system picks, for a sender in another process. Each socket
 * serves two routes at once: a plain event that is acknowledged on arrival, and a sealed
 * connection laid over the same socket, whose bytes are counted. One device stands behind all
 * sealed connections.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Server, type Socket } from 'socket.io';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import { createBinaryPeerSocket } from '../../sdk/device-links/wire/binary-peer-socket';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/wire/socket-io-transport';
import { serveCommands } from '../../test/support/commands';
import { countBytes } from '../byte-stream';

installHostCodecs();
const device = new Device();

/** Takes bytes and calls both ways, bare and sealed, on every socket. */
function serve(socket: Socket): void {
  // The bytes are dropped; the acknowledgement alone tells the sender that they arrived.
  socket.on('bare', (_bytes, acknowledge) => acknowledge());
  const peerSocket = createBinaryPeerSocket(socket.id, wrapSocketIOAsBinaryPeer(socket), 'ws');
  countBytes(new Connection(peerSocket, device, [socket.id]));
}

const commands = {
  async listen() {
    const http = createServer();
    // Socket.IO closes a connection whose message exceeds its limit, 1 MB by default, so large
    // bare payloads need this higher one.
    new Server(http, { maxHttpBufferSize: 100 * 1024 * 1024 }).on('connection', serve);
    await once(http.listen(0, '127.0.0.1'), 'listening');
    return (http.address() as AddressInfo).port;
  },
};
export type LinksPeer = typeof commands;
serveCommands(commands);
