import { setTimeout as sleep } from 'node:timers/promises';
import { ZodError } from 'zod';
import type { PairingRole } from '../../sdk/pairing/elements';
import {
  DEVICE_PAIRING_MAX_TEXT_LENGTH,
  isPairingOver,
  type PairingPhase,
  type PairingState,
} from '../../sdk/pairing/state';
import { onAbort, unlessAborted } from '../../sdk/util/abort';
import { deferred } from '../../sdk/util/deferred';
import { errorMessage } from '../../sdk/util/errors';
import { newid } from '../../sdk/util/ids';
import { cutText } from '../../sdk/util/text';
import { TEXTS } from './texts';
import type { Resource } from './types';

type Details = Pick<PairingState, 'remoteDevice' | 'code' | 'notice' | 'error'>;

const CANCELED = new Error('Pairing was canceled');
const LAST_WORD_WAIT_MS = 5000;
// The room and the other device expire by their own timers, and may be a moment ahead of ours.
const EXPIRY_MARGIN_MS = 1000;

/** The lifetime of one pairing, in either role. The first failure from anywhere interrupts its steps. */
export class Ceremony {
  readonly sessionId = newid();
  readonly role: PairingRole;
  readonly #publish: (state: PairingState) => void;
  readonly #stop = new AbortController();
  readonly #outcome = deferred();
  #state: PairingState = { phase: 'idle' };
  #expiresAt: number | undefined;

  constructor(role: PairingRole, publish: (state: PairingState) => void) {
    this.role = role;
    this.#publish = publish;
  }

  get state(): PairingState {
    return this.#state;
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Completes once the last phase is published. */
  get outcome(): Promise<void> {
    return this.#outcome.promise;
  }

  /** Runs the steps to their end. A failure becomes the phase "error". */
  async run(steps: () => Promise<void>): Promise<void> {
    try {
      await steps();
    } catch (failure) {
      this.#showFailure(this.signal.aborted ? this.signal.reason : failure);
    }
    this.#stop.abort(CANCELED);
    this.#outcome.resolve();
  }

  /** A code or a notice lasts for one phase; the other device's presentation stays. */
  show(phase: PairingPhase, details: Details = {}): void {
    if (isPairingOver(this.#state.phase)) return;
    const { sessionId, role } = this;
    const { remoteDevice } = this.#state;
    const expiresAt = isPairingOver(phase) ? undefined : this.#expiresAt;
    this.#setState({
      sessionId,
      role,
      phase,
      ...(expiresAt && { expiresAt }),
      ...(remoteDevice && { remoteDevice }),
      ...details,
    });
    if (isPairingOver(phase)) this.#outcome.resolve();
  }

  cancel(): void {
    this.#stop.abort(CANCELED);
  }

  readonly fail = (reason: unknown): void => this.#stop.abort(reason);

  expireAt(time: number): void {
    this.#expiresAt = time;
    this.failAfter(time - Date.now(), TEXTS.expired);
  }

  /** Answers the function that lifts the limit. */
  failAfter(delayMs: number, message: string): () => void {
    const timer = setTimeout(() => this.fail(new Error(message)), delayMs).unref();
    return this.hold({ dispose: () => clearTimeout(timer) }).dispose;
  }

  /** Fails once the ceremony is over. The clock is asked too, since timers stand still while the machine sleeps. */
  assertRunning(): void {
    if (this.#hasExpired(0)) this.fail(new Error(TEXTS.expired));
    this.signal.throwIfAborted();
  }

  wait<Result>(work: Promise<Result>): Promise<Result> {
    return unlessAborted(work, this.signal);
  }

  hold<Held extends Resource>(resource: Held): Held {
    onAbort(this.signal, () => resource.dispose());
    return resource;
  }

  /** Waits for a resource, and holds it until the end. One that arrives only after that is released at once. */
  acquire<Held extends Resource>(opening: Promise<Held>): Promise<Held> {
    return this.wait(opening.then((resource) => this.hold(resource)));
  }

  /** Waits for the other device to hang up. If this one did, the room's end could overtake its last word. */
  async linger(): Promise<void> {
    await sleep(LAST_WORD_WAIT_MS, undefined, { signal: this.signal, ref: false }).catch(() => {});
  }

  #showFailure(failure: unknown): void {
    if (isPairingOver(this.#state.phase)) return;
    if (failure === CANCELED) return void this.#setState({ phase: 'idle' });
    const text = this.#hasExpired(EXPIRY_MARGIN_MS) ? TEXTS.expired : toShownText(failure);
    this.show('error', { error: cutText(text, DEVICE_PAIRING_MAX_TEXT_LENGTH) });
  }

  #hasExpired(marginMs: number): boolean {
    return this.#expiresAt !== undefined && Date.now() + marginMs >= this.#expiresAt;
  }

  #setState(state: PairingState): void {
    this.#state = state;
    this.#publish(state);
  }
}

function toShownText(failure: unknown): string {
  const isMalformed = failure instanceof ZodError || failure instanceof SyntaxError;
  return isMalformed ? TEXTS.unexpected : errorMessage(failure);
}
