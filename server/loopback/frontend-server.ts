import { once } from 'node:events';
import {
  createServer,
  type Server as HttpServer,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import type { Socket as TcpSocket } from 'node:net';
import { Server, type Socket } from 'socket.io';
import { type ServerOptions, WebSocketServer } from 'ws';
import { getUserContext, peekUserContext } from '../../sdk/context/current';
import {
  createLocalUserContextContractProviderRouter,
  type LocalRouterOptions,
} from '../../sdk/contracts/router/local';
import type { IContractTransport } from '../../sdk/contracts/types';
import '../../sdk/events/client-interests'; // answers the calls by which clients ask for events
import { rpcClientCalls, rpcServerCalls } from '../../sdk/events/rpc';
import { HOST_PROOF_PATH, hostProof } from '../../shared/host-proof';
import { LOOPBACK_ADDRESS, MAX_MESSAGE_BYTES, WEBSOCKET_LIMITS } from '../../shared/loopback-wire';
import { answerRemoteCalls, bindRemoteCalls } from '../../shared/socket-calls';
import { socketIoContractTransport } from '../../shared/socket-contract-transport';
import { MachineFault } from '../base/machine-faults';
import { broadcastCall } from './broadcast';
import { getClientToken, isClientToken } from './client-token';

export interface FrontendServerOptions extends Pick<LocalRouterOptions, 'resolveVariable'> {
  /** Serves one client's contract traffic in place of the local router, until that client goes. */
  createRouter?(transport: IContractTransport): { dispose(): unknown };
}

export interface FrontendServer {
  readonly port: number;
  dispose(): Promise<void>;
}

const DEFAULT_PORT = 9337;
/** The longest wait for a client's answer. Both ends are on this machine, so a late one only tells that it is busy. */
const PING_TIMEOUT_MS = 5 * 60_000;
const MAX_BYTES_WITHOUT_TOKEN = 64 * 1024;
/** The most sockets without a token. They use up the files that this process may have open, as stores do. */
const MAX_SOCKETS_WITHOUT_TOKEN = 1000;
/** A web page can try thousands of times a second, and each try would be a line of output. */
const REFUSAL_WARNING_INTERVAL_MS = 10_000;

export function getFrontendPort(): number {
  return Number(process.env.FRONTEND_PORT) || DEFAULT_PORT;
}

/** Opens the one door into the host. Completes once it listens, and fails when the port of `FRONTEND_PORT` is taken. */
export async function setupFrontendServer(
  options: FrontendServerOptions = {},
): Promise<FrontendServer> {
  const httpServer = createServer(answerProof);
  const server = new Server(httpServer, {
    transports: ['websocket'],
    allowEIO3: false,
    serveClient: false,
    maxHttpBufferSize: MAX_MESSAGE_BYTES,
    pingTimeout: PING_TIMEOUT_MS,
    wsEngine: LargeMessageServer,
  });
  cutOffStrangers(httpServer, server);
  server.use(admissionByToken());
  server.on('connection', (socket) => serveClient(socket, options));
  // All that waits leaves in one write: an open list hears of each row of a catch-up.
  server.engine.on('flush', ({ request }) => request.socket.cork());
  server.engine.on('drain', ({ request }) => request.socket.uncork());
  bindRemoteCalls(rpcClientCalls, (name, args) =>
    broadcastCall(server.sockets.sockets.values(), name, args),
  );

  const port = await listen(httpServer);
  console.log(`Frontend server listening on ${LOOPBACK_ADDRESS}:${port}`);
  return { port, dispose: () => server.close() };
}

function answerProof({ url = '' }: IncomingMessage, response: ServerResponse): void {
  if (!url.startsWith(HOST_PROOF_PATH)) response.writeHead(404).end();
  else response.end(hostProof(getClientToken(), url.slice(HOST_PROOF_PATH.length)));
}

/** Answers the port. When the usual one is taken, any other does as well, since every client is told it. */
async function listen(httpServer: HttpServer): Promise<number> {
  const port = getFrontendPort();
  try {
    await once(httpServer.listen(port, LOOPBACK_ADDRESS), 'listening');
  } catch (error) {
    if (Object(error).code !== 'EADDRINUSE') throw error;
    if (process.env.FRONTEND_PORT) {
      throw new MachineFault(
        `Port ${port} is in use by another program, and FRONTEND_PORT allows no other, so Orvel's window stays empty.`,
      );
    }
    await once(httpServer.listen(0, LOOPBACK_ADDRESS), 'listening');
  }
  return Object(httpServer.address()).port;
}

/** Bounds clients without a token: any program or web page can connect, and messages are parsed whole. */
function cutOffStrangers(httpServer: HttpServer, server: Server): void {
  /** Oldest first. */
  const strangers = new Set<TcpSocket>();
  server.on('connection', (socket) => strangers.delete(socket.request.socket));
  httpServer.on('connection', (tcp) => {
    strangers.add(tcp);
    tcp.once('close', () => strangers.delete(tcp));
    const [oldest] = strangers;
    if (strangers.size > MAX_SOCKETS_WITHOUT_TOKEN && oldest) {
      strangers.delete(oldest);
      oldest.destroy();
    }
    let bytes = 0;
    tcp.on('data', ({ length }) => {
      bytes += length;
      if (bytes > MAX_BYTES_WITHOUT_TOKEN && strangers.has(tcp)) tcp.destroy();
    });
  });
}

function admissionByToken(): (socket: Socket, next: (refusal?: Error) => void) => void {
  let nextWarningAt = 0;
  return (socket, next) => {
    if (isClientToken(socket.handshake.auth.token)) return next();
    if (performance.now() >= nextWarningAt) {
      nextWarningAt = performance.now() + REFUSAL_WARNING_INTERVAL_MS;
      console.warn('Unauthorized access attempt on frontend server');
    }
    next(new Error('unauthorized'));
  };
}

function serveClient(socket: Socket, options: FrontendServerOptions): void {
  const transport = socketIoContractTransport(socket);
  const router =
    options.createRouter?.(transport) ??
    createLocalUserContextContractProviderRouter(transport, {
      getUserContext,
      peekUserContext,
      resolveVariable: options.resolveVariable,
    });
  answerRemoteCalls(socket, rpcServerCalls);
  socket.on('disconnect', () => router.dispose());
}

class LargeMessageServer extends WebSocketServer {
  constructor(options: ServerOptions) {
    super({ ...options, ...WEBSOCKET_LIMITS });
  }
}
