import { Listeners } from '../../util/listeners';
import { onNextTurn } from '../../util/timers';
import type { BinaryPeerTransport, TransportEvents } from '../transport';

/** Either end of a Socket.IO link. */
export interface SocketIOLike {
  on(event: string, handler: (argument: unknown) => void): unknown;
  off(event: string, handler: (argument: unknown) => void): unknown;
  emit(event: string, argument: unknown): unknown;
  /** A server's socket leaves its connection open unless told otherwise. */
  disconnect(closeConnection?: boolean): unknown;
  /** The engine, if this is a server's socket. */
  readonly conn?: object;
  /** Holds the engine, if this is a client's socket. */
  readonly io?: { readonly engine?: object };
}

/** An engine's queues of what it has not written yet. The library's types call them private. */
interface EngineQueues {
  writeBuffer?: { data?: unknown }[];
  transport?: { socket?: { bufferedAmount?: number }; ws?: { bufferedAmount?: number } | null };
}

export const FRAME_EVENT = '_bin';
const DRAINED_BYTES = 1024 * 1024;
const ASSUMED_PACKET_BYTES = 1000;

export function wrapSocketIOAsBinaryPeer(socket: SocketIOLike): BinaryPeerTransport {
  return new SocketIOTransport(socket);
}

class SocketIOTransport implements BinaryPeerTransport {
  readonly #socket: SocketIOLike;
  readonly #listeners: { [Event in keyof TransportEvents]: Listeners<TransportEvents[Event]> } = {
    data: new Listeners('[socket-io-binary] Error in data handler:'),
    close: new Listeners('[socket-io-binary] Error in close handler:'),
    drain: new Listeners('[socket-io-binary] Error in drain handler:'),
  };
  /** During a turn that sends: the queue as first measured, plus all that was sent since. */
  #estimatedBytes: number | undefined;
  #isClosed = false;

  constructor(socket: SocketIOLike) {
    this.#socket = socket;
    socket.on(FRAME_EVENT, this.#receive);
    socket.on('disconnect', this.#close);
  }

  on<Event extends keyof TransportEvents>(
    event: Event,
    handler: (...args: TransportEvents[Event]) => void,
  ): void {
    this.#listeners[event].add(handler);
  }

  send(message: Uint8Array | string): void {
    if (this.#isClosed) return;
    const bytes = typeof message === 'string' ? new TextEncoder().encode(message) : message;
    if (this.#estimatedBytes === undefined) onNextTurn(() => this.#endTurn());
    this.#estimatedBytes = this.getBufferedAmount() + bytes.length;
    this.#socket.emit(FRAME_EVENT, bytes);
  }

  getBufferedAmount(): number {
    return this.#estimatedBytes ?? this.#measureQueue();
  }

  destroy(): void {
    this.#close();
    this.#socket.disconnect(true);
  }

  readonly #receive = (message: unknown): void => {
    if (message instanceof Uint8Array) this.#listeners.data.notify(message);
    else if (message instanceof ArrayBuffer) this.#listeners.data.notify(new Uint8Array(message));
  };

  readonly #close = (): void => {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#socket.off(FRAME_EVENT, this.#receive);
    this.#socket.off('disconnect', this.#close);
    this.#listeners.close.notify();
  };

  #endTurn(): void {
    this.#estimatedBytes = undefined;
    if (this.#measureQueue() < DRAINED_BYTES) this.#listeners.drain.notify();
  }

  // Socket.IO takes whatever it is given: what a slow peer has not read lies in these two places.
  #measureQueue(): number {
    const engine: EngineQueues | undefined = this.#socket.conn ?? this.#socket.io?.engine;
    const { ws, socket } = engine?.transport ?? {};
    let bytes = ws?.bufferedAmount ?? socket?.bufferedAmount ?? 0;
    for (const { data } of engine?.writeBuffer ?? []) {
      bytes += ArrayBuffer.isView(data) ? data.byteLength : ASSUMED_PACKET_BYTES;
    }
    return bytes;
  }
}
