import type { IncomingMessage } from 'node:http';
import { type Namespace, Server, type Socket } from 'socket.io';
import { transportProfile } from '../sdk/device-links/transport';
import { type RateLimit, rateLimit } from './rate-limit';
import type { Settings } from './settings';
import { Tally } from './tally';
import type { WebServer } from './web-server';

type Session = Socket['conn'];

const JOIN_TIMEOUT_MS = 10_000;
// A relayed sender's answer to our ping waits behind all that it has sent before.
const PING_TIMEOUT_MS = 60_000;
// How long a closing socket waits until what was sent has left. The library would keep one that doesn't read for 30 s.
const LINGER_MS = 2000;
// A Socket.IO packet begins with its type, and a binary one goes on with its number of attachments.
const JOIN_PACKET = /^0/;
const BINARY_PACKET = /^[56]/;
const FRAME_PACKET = /^51-/;
const MAX_KEPT_PACKET_LENGTH = 256;

/** The service's Socket.IO namespaces, over WebSocket alone. A connection joins one, once, and ends with it. */
export class Sockets {
  readonly #web: WebServer;
  readonly #serversByPath = new Map<string, Server>();
  readonly #served = new WeakSet<Namespace>();
  readonly #sessionsByAddress: Tally;
  readonly #limitOpenings: RateLimit;
  readonly #requestsWithSession = new WeakSet<IncomingMessage>();

  constructor(web: WebServer, { maxSocketsPerAddress }: Settings) {
    this.#web = web;
    this.#sessionsByAddress = new Tally(maxSocketsPerAddress);
    this.#limitOpenings = rateLimit(3 * maxSocketsPerAddress, 'minute');
    // The library only half closes an upgrade that it has no use for, which then stays for good.
    web.server.on('upgrade', (request, tcp) => {
      setTimeout(() => this.#requestsWithSession.has(request) || tcp.destroy(), LINGER_MS).unref();
    });
  }

  /** Call it once for each name on a path. */
  namespace(name: string, path = '/socket.io'): Namespace {
    const namespace = (this.#serversByPath.get(path) ?? this.#attach(path)).of(name);
    this.#served.add(namespace);
    return namespace.use((socket, next) => {
      if (socket.request.socket.destroyed) return;
      socket.once('disconnect', () => setImmediate(() => socket.conn.close()));
      next();
    });
  }

  /** The caller's address, by which limits count. */
  addressOf(socket: { request: IncomingMessage }): string {
    return this.#web.addressOf(socket.request);
  }

  async dispose(): Promise<void> {
    const closings = [...this.#serversByPath.values()].map((server) => server.close());
    this.#web.close();
    await Promise.all(closings);
  }

  #attach(path: string): Server {
    const server = new Server(this.#web.server, {
      path,
      transports: ['websocket'],
      serveClient: false,
      maxHttpBufferSize: transportProfile('ws').maxFramePayload,
      connectTimeout: JOIN_TIMEOUT_MS,
      pingTimeout: PING_TIMEOUT_MS,
      allowRequest: (request, decide) =>
        void this.#limitOpenings(this.#web.addressOf(request)).then(
          () => decide(null, true),
          () => decide('Too many requests', false),
        ),
    });
    server.engine.on('connection', (session: Session) => this.#watch(session));
    // The library always has a main namespace, whether or not anybody serves it.
    server.use((socket, next) => (this.#served.has(socket.nsp) ? next() : socket.conn.close(true)));
    this.#serversByPath.set(path, server);
    return server;
  }

  #watch(session: Session): void {
    const tcp = session.request.socket;
    const release = this.#sessionsByAddress.take(this.addressOf(session));
    if (!release) return void tcp.destroy();
    tcp.once('close', release);
    this.#requestsWithSession.add(session.request);
    vetPackets(session);
    session.once('close', () => linger(session));
  }
}

/**
 * The library keeps a join request for the socket's life, and a binary packet until its attachments
 * have come; parsed, either takes twenty times its length. It also repeats every unknown namespace
 * in a refusal, whether or not that is read.
 */
function vetPackets(session: Session): void {
  let joinCount = 0;
  const isAllowed = (packet: string) => {
    const isShort = packet.length <= MAX_KEPT_PACKET_LENGTH;
    if (JOIN_PACKET.test(packet)) return isShort && ++joinCount === 1;
    return !BINARY_PACKET.test(packet) || (isShort && FRAME_PACKET.test(packet));
  };
  session.prependListener('data', (packet) => {
    if (typeof packet === 'string' && !isAllowed(packet)) session.request.socket.destroy();
  });
}

/** Ends a socket in bounded time, also when its peer has stopped reading. */
export function hangUp(socket: Socket): void {
  socket.disconnect(true);
  linger(socket.conn);
}

function linger({ request }: Session): void {
  setTimeout(() => request.socket.destroy(), LINGER_MS).unref();
}
