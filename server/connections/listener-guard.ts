import type { Server as HttpServer, IncomingMessage } from 'node:http';
import type { Socket as TcpSocket } from 'node:net';
import type { Server, Socket } from 'socket.io';
import { TransportSetups } from '../../orvel-device/net/transport-setups';
import { HANDSHAKE_BYTES, STRANGER_ALLOWANCE } from '../../sdk/device-links/wire/receive-limits';

/** One Engine.IO session, from its first request on. */
export interface Visit {
  readonly releaseSlot: () => void;
  /** How many bytes the session may send as long as nobody has proved who they are. */
  getAllowedBytes: () => number;
}

type Session = Socket['conn'];

// Time for a refusal to leave. Left to the library, a peer that doesn't answer lingers for 30 s.
const LINGER_MS = 1000;

/**
 * Refuses web pages, and bounds what goes on below Socket.IO's namespace, where no connection is
 * watching: sessions that never join it, TCP connections that never ask for a session, and messages
 * that the library gathers and parses whole before anyone else sees them.
 */
export class ListenerGuard {
  readonly #setups: TransportSetups;
  // Slots of their own: every scan of the LAN opens one, and must not push a handshake out.
  readonly #bareConnections = new TransportSetups();
  readonly #releasesByTcp = new WeakMap<TcpSocket, () => void>();
  readonly #visitsByTcp = new Map<TcpSocket, Visit>();
  readonly #visitsBySessionId = new Map<string, Visit>();
  readonly #unclaimedBySession = new WeakMap<Session, Visit>();

  constructor(httpServer: HttpServer, { engine }: Server, setups: TransportSetups) {
    this.#setups = setups;
    httpServer.on('connection', (tcp) => this.#watch(tcp));
    engine.on('connection', (session: Session) => this.#begin(session));
    engine.use((request: IncomingMessage, _: unknown, next: (refusal?: Error) => void) => {
      // Refuses browsers, which alone name an origin: any web page could read who uses this machine.
      if (request.headers.origin !== undefined) return next(new Error('Web pages are refused'));
      // A session that began by polling goes on over other TCP connections.
      const sessionId = new URLSearchParams(request.url?.split('?')[1]).get('sid');
      const visit = this.#visitsBySessionId.get(sessionId ?? '');
      if (visit) this.#attach(request.socket, visit);
      next();
    });
  }

  /** Takes a session's visit, once: one that joined the namespace again would get two links for one slot. */
  claim(session: Session): Visit | undefined {
    const visit = this.#unclaimedBySession.get(session);
    this.#unclaimedBySession.delete(session);
    return visit;
  }

  #watch(tcp: TcpSocket): void {
    const release = this.#bareConnections.incoming(() => tcp.destroy(), tcp.remoteAddress);
    this.#releasesByTcp.set(tcp, release);
    let strangerBytes = 0;
    tcp.on('data', ({ length }) => {
      const visit = this.#visitsByTcp.get(tcp);
      const allowedBytes = visit ? visit.getAllowedBytes() : STRANGER_ALLOWANCE.bytes;
      if (allowedBytes === Number.POSITIVE_INFINITY) return;
      strangerBytes += length;
      if (strangerBytes > allowedBytes) tcp.destroy();
    });
    tcp.once('close', () => {
      release();
      this.#visitsByTcp.delete(tcp);
    });
  }

  #begin(session: Session): void {
    const releaseSlot = this.#setups.incoming(() => session.close(true), session.remoteAddress);
    const visit: Visit = { releaseSlot, getAllowedBytes: () => HANDSHAKE_BYTES };
    const sessionId = session.transport.sid;
    this.#visitsBySessionId.set(sessionId, visit);
    this.#unclaimedBySession.set(session, visit);
    this.#attach(session.request.socket, visit);
    session.once('close', () => {
      releaseSlot();
      this.#visitsBySessionId.delete(sessionId);
      setTimeout(() => this.#hangUp(visit), LINGER_MS).unref();
    });
  }

  #attach(tcp: TcpSocket, visit: Visit): void {
    if (tcp.destroyed) return;
    this.#releasesByTcp.get(tcp)?.();
    this.#visitsByTcp.set(tcp, visit);
  }

  #hangUp(visit: Visit): void {
    for (const [tcp, current] of this.#visitsByTcp) if (current === visit) tcp.destroy();
  }
}
