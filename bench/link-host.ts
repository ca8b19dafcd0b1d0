// The far end of the link's bench: the real server, and a bare one that gives the same answers.
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Server } from 'socket.io';
import { rpcServerCalls } from '../sdk/events/rpc';
import { getClientToken } from '../server/loopback/client-token';
import { setupFrontendServer } from '../server/loopback/frontend-server';
import { serveCommands } from '../test/support/commands';

export const commands = {
  async listen(barePort: number) {
    rpcServerCalls.tableMethodCall = async (_context, _table, _method, value) => value;
    await setupFrontendServer();
    const httpServer = createServer();
    new Server(httpServer, { transports: ['websocket'] }).on('connection', (socket) =>
      socket.on('tableMethodCall', (_context, _table, _method, value, acknowledge) =>
        acknowledge(value),
      ),
    );
    await once(httpServer.listen(barePort, '127.0.0.1'), 'listening');
    return getClientToken();
  },
};

serveCommands(commands);
