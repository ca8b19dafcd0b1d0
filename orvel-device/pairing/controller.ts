// Pairing hands a user's identity from a signed-in device, the source, to a new one, the
// destination. The two meet in a room at a signaller (`rendezvous`), turn the code into keys
// (`signal-exchange`), open a channel of their own and confirm who is at its ends (`channel`). Only
// then is the user asked, and only after the approval does a secret move.
import { observable, type Subscribable } from '../../sdk/events/observable';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import { parsePairingCode } from '../../sdk/pairing/code';
import {
  type PairingDevicePresentation,
  type PairingRole,
  pairingDevicePresentationSchema,
} from '../../sdk/pairing/elements';
import { isPairingOver, type PairingState } from '../../sdk/pairing/state';
import { deferred } from '../../sdk/util/deferred';
import { Ceremony } from './ceremony';
import { runDestination, showCode } from './destination';
import { runSource } from './source';
import type { PairingDependencies } from './types';

// The window then goes on from the form to the list of devices.
const SUCCESS_SHOWN_MS = 10_000;

/** Runs one ceremony at a time, and publishes its state. */
export class DevicePairingController {
  readonly #dependencies: PairingDependencies;
  readonly #state = observable<PairingState>({ phase: 'idle' });
  #ceremony: Ceremony | undefined;
  #decision = deferred<boolean>();
  #clearTimer: NodeJS.Timeout | undefined;

  constructor(dependencies: PairingDependencies) {
    this.#dependencies = dependencies;
  }

  get state(): Subscribable<PairingState> {
    return this.#state;
  }

  /** Fails for a text that is no code. Whatever goes wrong later is published. */
  async startSource(text: string): Promise<PairingState> {
    const code = parsePairingCode(text);
    const source = await this.#dependencies.getSourceDependencies();
    if (!source) throw new Error('Only a signed-in device can add another');
    const ceremony = this.#begin('source');
    const isApproved = this.#decision.promise;
    void ceremony.run(() => runSource(ceremony, this.#dependencies, source, code, isApproved));
    return ceremony.state;
  }

  /** Answers once there is a code, or none will come. */
  async startDestination(given: PairingDevicePresentation = {}): Promise<PairingState> {
    const presentation = parseInput(pairingDevicePresentationSchema, given, 'Invalid device');
    const destination = await this.#dependencies.getDestinationDependencies();
    if (!destination) throw new Error('This device is signed in already');
    const ceremony = this.#begin('destination');
    const shown = showCode(ceremony, this.#dependencies, destination);
    void ceremony.run(async () => runDestination(ceremony, await shown, destination, presentation));
    await shown.catch(() => ceremony.outcome);
    return ceremony.state;
  }

  approve(sessionId: string): PairingState {
    const ceremony = this.#awaitingDecision(sessionId);
    ceremony.show('transferring');
    this.#decision.resolve(true);
    return ceremony.state;
  }

  reject(sessionId: string): PairingState {
    const ceremony = this.#awaitingDecision(sessionId);
    ceremony.show('rejected');
    this.#decision.resolve(false);
    return ceremony.state;
  }

  /** Does nothing to a ceremony that has ended, or to a later one. */
  async cancel(sessionId: string): Promise<PairingState> {
    const ceremony = this.#ceremony;
    if (ceremony?.sessionId === sessionId && !isPairingOver(ceremony.state.phase)) {
      ceremony.cancel();
      await ceremony.outcome;
    }
    return this.#state();
  }

  clearResult(): void {
    if (isPairingOver(this.#state().phase)) this.#state({ phase: 'idle' });
  }

  /** Takes over from a running ceremony, whose window may have been reloaded without a word. */
  #begin(role: PairingRole): Ceremony {
    if (this.#state().phase === 'transferring') throw new Error('A pairing is already in progress');
    const previous = this.#ceremony;
    const ceremony: Ceremony = new Ceremony(role, (state) => {
      if (this.#ceremony === ceremony) this.#publish(state);
    });
    this.#ceremony = ceremony;
    this.#decision = deferred();
    previous?.cancel();
    ceremony.show(role === 'source' ? 'connecting' : 'idle');
    return ceremony;
  }

  #publish(state: PairingState): void {
    clearTimeout(this.#clearTimer);
    // A failure stays until the next ceremony: its reader may be busy with the other device.
    if (state.phase === 'complete') {
      this.#clearTimer = setTimeout(() => this.clearResult(), SUCCESS_SHOWN_MS).unref();
    }
    this.#state(state);
  }

  #awaitingDecision(sessionId: string): Ceremony {
    const ceremony = this.#ceremony;
    const isAsking = ceremony?.role === 'source' && ceremony.state.phase === 'waiting-for-approval';
    if (isAsking && ceremony.sessionId === sessionId) return ceremony;
    throw new Error('That pairing is not waiting for approval');
  }
}
