// The far end of the contracts bench: the real server, and a bare one that gives the same answers.
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Server } from 'socket.io';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { getClientToken } from '../../server/loopback/client-token';
import { setupFrontendServer } from '../../server/loopback/frontend-server';
import { serveCommands } from '../../test/support/commands';
import { provideEcho } from './contracts-provider';

export const commands = {
  async listen(barePort: number) {
    // The user and its echo tool exist before either server listens, so the first call already
    // finds them.
    const userId = await provideEcho();
    await setupFrontendServer({ resolveVariable: async () => '' });
    const httpServer = createServer();
    // The echo tool returns its input, so acknowledging with the first argument gives the same
    // answer without any checks on the way.
    new Server(httpServer, { transports: ['websocket'] }).on('connection', (socket) =>
      socket.on(CONTRACT_REQUEST_CHANNEL, (call, acknowledge) => acknowledge(call.args[0])),
    );
    // Waiting for the port to be bound lets the caller dial as soon as this command answers.
    await once(httpServer.listen(barePort, '127.0.0.1'), 'listening');
    return { userId, token: getClientToken() };
  },
};

serveCommands(commands);
