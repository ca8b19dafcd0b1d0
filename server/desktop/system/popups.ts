import { EventEmitter } from 'node:events';
import { errorMessage } from '../../../sdk/util/errors';
import { withTimeout } from '../../../sdk/util/timers';
import type { Popup, PopupContent, PopupEvents } from '../types';

export type PopupEnd = keyof PopupEvents;

export interface ShownPopup {
  readonly ended: Promise<PopupEnd>;
  close(): Promise<unknown>;
}

/** One way to put a popup on the screen. It answers nothing where that way is not to be had. */
export type PopupService = (content: PopupContent) => Promise<ShownPopup | undefined>;

const CLOSE_TIMEOUT_MS = 1000;

/** The system's notifications, each shown through the first service that can. */
export class Popups {
  readonly #services: readonly PopupService[];
  readonly #closers = new Set<() => Promise<unknown>>();
  #isQuitting = false;

  constructor(services: readonly PopupService[]) {
    this.#services = services;
  }

  /** The popup may be closed before it has appeared. */
  show(content: PopupContent): Popup {
    const shown = this.#showThroughFirst(content).catch((error) => {
      console.warn(`A notification could not be shown: ${errorMessage(error)}`);
      return undefined;
    });
    // Closing fails only for one that has gone already.
    const close = () => shown.then((one) => one?.close()).catch(() => {});
    const popup = Object.assign(new EventEmitter<PopupEvents>(), { close: () => void close() });
    this.#closers.add(close);
    void shown.then(async (one) => {
      const end = (await one?.ended) ?? 'close';
      this.#closers.delete(close);
      popup.emit(end);
    });
    return popup;
  }

  /** Closes every popup before the process ends: they would outlive it, and a click on them do nothing. */
  async closeAll(): Promise<void> {
    this.#isQuitting = true;
    const closings = Promise.all([...this.#closers].map((close) => close()));
    await withTimeout(closings, CLOSE_TIMEOUT_MS, 'Still closing').catch(() => {});
  }

  async #showThroughFirst(content: PopupContent): Promise<ShownPopup | undefined> {
    if (this.#isQuitting) return undefined;
    for (const show of this.#services) {
      const shown = await show(content);
      if (shown) return shown;
    }
    return undefined;
  }
}
