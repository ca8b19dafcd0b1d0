/*
 * Runs the service in a process of its own, so that its memory can be read apart from that of the
 * devices. Beside it a bare socket server can forward the same frames, as the measure for the
 * relay.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { Server } from 'socket.io';
import { startService } from '../../orvel-services/service';
import { FRAME_EVENT } from '../../sdk/device-links/wire/socket-io-transport';
import { serveCommands } from '../../test/support/commands';

setFlagsFromString('--expose-gc');
/**
 * The flag affects contexts made after it is set. The running one has no gc function, so it is
 * taken from a new context.
 */
const collectGarbage = runInNewContext('gc');

const commands = {
  start: async () => (await startService(process.env)).settings.origin,

  /** Passes every frame on to the other sockets, and does nothing else. Answers its address. */
  async forwardBare() {
    const http = createServer();
    new Server(http).on('connection', (socket) => {
      socket.on(FRAME_EVENT, (frame) => socket.broadcast.emit(FRAME_EVENT, frame));
    });
    await once(http.listen(0, '127.0.0.1'), 'listening');
    return `ws://127.0.0.1:${(http.address() as AddressInfo).port}`;
  },

  memory() {
    // Collecting first leaves in the heap figure what is still held, not what merely awaits
    // collection.
    collectGarbage();
    return process.memoryUsage();
  },
};
export type ServiceHost = typeof commands;
serveCommands(commands);
