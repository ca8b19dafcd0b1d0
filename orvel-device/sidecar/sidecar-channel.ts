import {
  type ChannelReport,
  encodeControlFrame,
  encodeDataFrame,
  MAX_CHANNEL_MESSAGE_BYTES,
  type WebRtcSignal,
} from '../../sdk/device-links/sidecar/sidecar-wire';
import type { BinaryPeerTransport, TransportEvents } from '../../sdk/device-links/transport';
import { deferred } from '../../sdk/util/deferred';
import { errorMessage } from '../../sdk/util/errors';
import { Listeners } from '../../sdk/util/listeners';

export interface ChannelSeam {
  write(frame: Uint8Array): void;
  onClosed(): void;
  /** Takes a signal for the other end. If it throws, the channel closes with that error as the reason. */
  onSignal?(signal: WebRtcSignal): void;
}

const MAX_UNHEARD_MESSAGES = 64;
// Counts as written, like a socket's buffer: else the sender would wait out two process switches
// for every other frame.
const PIPE_WINDOW_BYTES = 512 * 1024;

/**
 * The host's end of a data channel or a WebTransport stream in the sidecar. What is sent before it
 * opens leaves when it does, and what arrives before anybody listens is kept for the first listener.
 */
export class SidecarChannel implements BinaryPeerTransport {
  closeReason: string | undefined;

  readonly #id: number;
  readonly #seam: ChannelSeam;
  readonly #opened = deferred<boolean>();
  readonly #gathered = deferred();
  readonly #described = deferred();
  readonly #listeners: { [Event in keyof TransportEvents]: Listeners<TransportEvents[Event]> } = {
    data: new Listeners('[Sidecar] Error in data handler:'),
    close: new Listeners('[Sidecar] Error in close handler:'),
    drain: new Listeners('[Sidecar] Error in drain handler:'),
  };
  #unheard: Uint8Array[] | undefined = [];
  #bufferedBytes = 0;

  constructor(id: number, seam: ChannelSeam) {
    this.#id = id;
    this.#seam = seam;
  }

  /** Fails with the reason when it closes first. It has no time limit of its own. */
  async whenOpen(): Promise<void> {
    if (!(await this.#opened.promise)) throw new Error(this.closeReason);
  }

  /** Completes when no more local candidates will come. */
  whenGathered(): Promise<void> {
    return this.#gathered.promise;
  }

  /**
   * Completes when the other side's description is set, or the channel has closed. Send it our candidates only then: an
   * end that already knows where to call can start its handshake in the middle of that step, and its certificate is
   * refused.
   */
  whenDescribed(): Promise<void> {
    return this.#described.promise;
  }

  on<Event extends keyof TransportEvents>(
    event: Event,
    handler: (...args: TransportEvents[Event]) => void,
  ): void {
    this.#listeners[event].add(handler);
    if (event === 'data') queueMicrotask(() => this.#deliverUnheard());
    if (event === 'close' && this.closeReason) {
      setImmediate(() => this.#listeners.close.notifyAndClear());
    }
  }

  send(message: Uint8Array): void {
    if (message.length > MAX_CHANNEL_MESSAGE_BYTES) {
      throw new Error(`A message of ${message.length} bytes is too long for a data channel`);
    }
    if (this.closeReason) return;
    this.#bufferedBytes += message.length;
    this.#seam.write(encodeDataFrame(this.#id, message));
  }

  /** The other side's description, or one of its candidates, in any order. */
  signal(signal: WebRtcSignal): void {
    if (!this.closeReason)
      this.#seam.write(encodeControlFrame({ type: 'signal', id: this.#id, signal }));
  }

  getBufferedAmount(): number {
    return Math.max(0, this.#bufferedBytes - PIPE_WINDOW_BYTES);
  }

  /** Closes the channel. Messages that were sent before still leave. */
  destroy(reason = 'The channel was closed'): void {
    if (this.closeReason) return;
    this.closeReason = reason;
    this.#bufferedBytes = 0;
    this.#seam.write(encodeControlFrame({ type: 'close', id: this.#id }));
    this.#seam.onClosed();
    this.#opened.resolve(false);
    this.#gathered.resolve();
    this.#described.resolve();
    this.#listeners.close.notifyAndClear();
  }

  takeReport(report: ChannelReport): void {
    if (report.type === 'opened') this.#opened.resolve(true);
    else if (report.type === 'gathered') this.#gathered.resolve();
    else if (report.type === 'described') this.#described.resolve();
    else if (report.type === 'closed') this.destroy(report.reason);
    else if (report.type === 'signal') this.#passSignal(report.signal);
    else {
      this.#bufferedBytes -= report.byteCount;
      if (this.getBufferedAmount() === 0) this.#listeners.drain.notify();
    }
  }

  takeMessage(message: Uint8Array): void {
    if (!this.#unheard) this.#listeners.data.notify(message);
    else if (this.#unheard.push(message) > MAX_UNHEARD_MESSAGES)
      this.destroy('Too many early messages');
  }

  #deliverUnheard(): void {
    const messages = this.#unheard ?? [];
    this.#unheard = undefined;
    for (const message of messages) this.#listeners.data.notify(message);
  }

  #passSignal(signal: WebRtcSignal): void {
    try {
      this.#seam.onSignal?.(signal);
    } catch (error) {
      this.destroy(errorMessage(error));
    }
  }
}
