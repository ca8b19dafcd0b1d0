import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { Socket as TcpSocket } from 'node:net';
import { callerAddress, toNetwork } from './caller-address';
import { rateLimit } from './rate-limit';
import type { Settings } from './settings';
import { Tally } from './tally';

/** `rest` is what follows a route that ends in "/", still percent-encoded. */
export type Route = (response: ServerResponse, rest: string) => unknown;

const HTTP_OPTIONS = {
  headersTimeout: 10_000,
  requestTimeout: 10_000,
  connectionsCheckingInterval: 5000,
};
const IDLE_TIMEOUT_MS = 60_000;

/** The service's one port: it bounds the connections, and answers GET requests by route. */
export class WebServer {
  readonly server: Server;
  /** Takes the key and the certificate from their files, which are renewed while the service runs. */
  readonly readCertificate: () => void = () => {};
  readonly #isBehindProxy: boolean;
  readonly #routesByPath = new Map<string, Route>();
  readonly #connections = new Set<TcpSocket>();
  readonly #connectionsByAddress: Tally;
  readonly #limitRequests = rateLimit(600, 'minute');

  constructor({ tls, isBehindProxy, maxSockets, maxSocketsPerAddress }: Settings) {
    this.#isBehindProxy = isBehindProxy;
    // Behind a proxy all come from one address, and only their requests tell them apart.
    this.#connectionsByAddress = new Tally(isBehindProxy ? maxSockets : maxSocketsPerAddress);
    if (tls) {
      const handshakeTimeout = HTTP_OPTIONS.headersTimeout;
      const server = createTlsServer({ ...HTTP_OPTIONS, handshakeTimeout });
      this.readCertificate = () =>
        server.setSecureContext({
          key: readFileSync(tls.keyFile),
          cert: readFileSync(tls.certificateFile),
        });
      this.readCertificate();
      this.server = server;
    } else {
      this.server = createServer(HTTP_OPTIONS);
    }
    this.server.maxConnections = maxSockets;
    this.server.timeout = IDLE_TIMEOUT_MS;
    this.server.on('connection', (tcp) => this.#admit(tcp));
    this.server.on('request', (request, response) => void this.#answer(request, response));
  }

  /** A path such as "/ping", or one of the form "/packages/", which takes all below it. */
  get(path: string, route: Route): void {
    this.#routesByPath.set(path, route);
  }

  addressOf(request: IncomingMessage): string {
    return callerAddress(request, this.#isBehindProxy);
  }

  close(): void {
    this.server.close();
    for (const tcp of this.#connections) tcp.destroy();
  }

  #admit(tcp: TcpSocket): void {
    const release = this.#connectionsByAddress.take(toNetwork(tcp.remoteAddress));
    if (!release) return void tcp.destroy();
    this.#connections.add(tcp);
    tcp.once('close', () => {
      release();
      this.#connections.delete(tcp);
    });
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('X-Content-Type-Options', 'nosniff');
    try {
      await this.#limitRequests(this.addressOf(request));
    } catch {
      return answerText(response, 429, 'Too many requests');
    }
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      return answerText(response.setHeader('Allow', 'GET, HEAD'), 405, 'Method not allowed');
    }
    const [path = ''] = (request.url ?? '').split('?');
    const routePath = this.#routesByPath.has(path) ? path : path.slice(0, path.indexOf('/', 1) + 1);
    const route = this.#routesByPath.get(routePath) ?? answerNotFound;
    try {
      // An answer that waits behind another is not told when the caller goes, and would keep its file.
      if (!response.socket) await once(response, 'socket');
      await route(response, path.slice(routePath.length));
    } catch (error) {
      if (response.headersSent || response.destroyed) return void response.destroy();
      console.error(`Could not answer ${routePath}:`, error);
      answerText(response, 500, 'The service failed');
    }
  }
}

export function answerText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(`${text}\n`);
}

export function answerNotFound(response: ServerResponse): void {
  answerText(response, 404, 'Not found');
}
