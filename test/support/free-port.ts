import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';

// Below the ports that the system hands out: any outgoing connection could take one of those
// before the program listens, or while it restarts.
const FIRST_PORT = 11_000;
const PORT_COUNT = 10_000;

/**
 * A loopback port for a program that must be told its port. No other test process is given it while
 * this one lives: each claims its ports by listening on their twins, `PORT_COUNT` higher.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = FIRST_PORT + randomInt(PORT_COUNT);
    const claim = await listen(port + PORT_COUNT);
    const trial = claim?.unref() && (await listen(port));
    if (!trial) continue;
    await new Promise((resolve) => trial.close(resolve));
    return port;
  }
}

async function listen(port: number): Promise<Server | undefined> {
  const server = createServer((socket) => socket.destroy()).listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
    return server;
  } catch (error) {
    if (Object(error).code === 'EADDRINUSE') return undefined;
    throw error;
  }
}
