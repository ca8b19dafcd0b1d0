import { once } from 'node:events';
import { createServer } from 'node:http';
import { Server, type Socket } from 'socket.io';
import { getClientToken } from '../../server/loopback/client-token';
import { setupFrontendServer } from '../../server/loopback/frontend-server';

/** Starts the real server, and a bare one whose table calls go to `onBareCall`. Answers the token. */
export async function serveLinks(
  barePort: number,
  onBareCall: Parameters<Socket['on']>[1],
): Promise<string> {
  await setupFrontendServer();
  const httpServer = createServer();
  new Server(httpServer, { transports: ['websocket'] }).on('connection', (socket) =>
    socket.on('tableMethodCall', onBareCall),
  );
  await once(httpServer.listen(barePort, '127.0.0.1'), 'listening');
  return getClientToken();
}
