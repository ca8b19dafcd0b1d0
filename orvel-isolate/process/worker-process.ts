import type { ChildProcess } from 'node:child_process';
import { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import type { Duplex } from 'node:stream';
import type { Caller } from '../../sdk/contracts/types';
import type { IsolatedExecutionMode } from '../../sdk/package-runtime/artifact/types';
import { deferred } from '../../sdk/util/deferred';
import { errorMessage } from '../../sdk/util/errors';
import { cutText } from '../../sdk/util/text';
import { followTimeZone } from '../../sdk/util/time-zone';
import { withTimeout } from '../../sdk/util/timers';
import { type CodecLimits, MAX_PACKAGE_VALUES, type WireValue } from '../../worker/codec/format';
import { WIRE_DIALECT } from '../../worker/codec/wire-codec';
import { roughCharsOf, writeCopy } from '../../worker/codec/write';
import {
  cutOutputLine,
  type EnvelopeOf,
  INIT_ERROR_ID,
  type IsolationEnvelope,
  isBrowserOutput,
  isGuestCall,
  nextGuestCallId,
  nextIsolationRequestId,
  type OutputStream,
  parseIsolationMessage,
  UNHANDLED_ERROR_ID,
  ISOLATION_PROTOCOL_VERSION as v,
} from '../../worker/protocol';
import { normalizeWireError, wireErrorToError } from '../../worker/wire-error';
import { CODEC_LIMITS, type IsolateLimits } from '../limits';
import { exitReasonOf, OUT_OF_MEMORY } from './exit-reason';
import { sealOff } from './guard';
import { Inbox } from './inbox';
import { messagePipeOf } from './launcher';
import { watchMemory } from './memory-watch';
import { readMessages, sendMessage } from './message-pipe';
import type { TimeZoneNotice } from './prelude';

export interface WorkerOptions {
  mode: IsolatedExecutionMode;
  limits: IsolateLimits;
  onOutput(stream: OutputStream, line: string): void;
  onHostCall(member: string, args: WireValue, origin: InvocationOrigin): Promise<unknown>;
  isForUser(callerUserId?: string): boolean;
}

/** The invocation that led the package to a host call. */
export interface InvocationOrigin {
  /** The person for whom that invocation acts, as long as it is open. */
  readonly caller?: Caller;
  /** The worker names an invocation for somebody else than the user, which is over: it now acts for nobody. */
  readonly isAfterGuestCall: boolean;
}

export interface InvokeOptions {
  /** Names the call in the error of a missed deadline. */
  label: string;
  /** The person for whom the handler calls consumed contracts. It cannot call any if this is absent. */
  caller?: Caller;
  timeoutMs?: number;
}

interface OpenRequest {
  resolve(result: WireValue): void;
  reject(error: Error): void;
  caller?: Caller;
  deadline?: NodeJS.Timeout;
}

type PackageScript = Pick<EnvelopeOf<'eval'>, 'source' | 'filename' | 'deviceId'>;

/** The host's rows and results are full of absent members, which the wire does not know. */
const HOST_DIALECT = { ...WIRE_DIALECT, allowsAbsent: true };
/** A package chooses the text of its errors, and they end up in logs and on screens. */
const MAX_ERROR_CHARS = 16_000;
/** The memory that a waiting message takes besides its content. */
const ENVELOPE_SIZE = 1000;
/** No value within the codec's limit takes more than three bytes for each character of its JSON. */
const MAX_MESSAGE_BYTES = 4 * CODEC_LIMITS.maxChars;
/** The host does nothing else while it copies an answer. */
const ANSWER_LIMITS: CodecLimits = { ...CODEC_LIMITS, maxValues: MAX_PACKAGE_VALUES };
/**
 * The limits of what a worker sends. One that exceeds them is in its package's hands, and is ended. The length of the
 * JSON is not measured again here: `MAX_MESSAGE_BYTES` bounds it.
 */
const RECEIVING_LIMITS: CodecLimits = {
  maxDepth: CODEC_LIMITS.maxDepth,
  maxChars: Number.POSITIVE_INFINITY,
  maxValues: MAX_PACKAGE_VALUES,
};

/** The host's end of the conversation with one worker. It trusts nothing that the worker sends. */
export class WorkerProcess {
  readonly #child: ChildProcess;
  readonly #pipe: Duplex;
  readonly #options: WorkerOptions;
  readonly #requestsById = new Map<string, OpenRequest>();
  readonly #inbox = new Inbox();
  /** The worker has made its sandbox. */
  readonly #ready = deferred();
  readonly #ending = deferred<Error>();
  readonly #exit: Promise<void>;
  #endReason?: Error;
  /** The zone that the worker goes by. The first one it finds by itself. */
  #timeZone = followTimeZone();
  #onRequestClosed?: () => void;
  #unreadBytes = 0;
  /** The length of the worker's messages that wait in the inbox, and of its calls that are not answered yet. */
  #unhandledChars = 0;
  #isPinged = false;
  /** The worker has answered a call since the last ping. One in an endless loop cannot. */
  #hasAnswered = false;
  #isDisposing = false;

  constructor(child: ChildProcess, options: WorkerOptions) {
    this.#child = child;
    this.#pipe = messagePipeOf(child);
    this.#options = options;
    this.#exit = exitReasonOf(child).then((reason) => this.kill(reason));
    this.#pipe.on('error', () => {}); // a write fails only when the process has gone, as its exit tells
    readMessages(this.#pipe, {
      maxBytes: MAX_MESSAGE_BYTES,
      onMessage: (message) => this.#receive(message),
      onUnreadable: (error) => this.#breakOff(error),
    });
    if (options.mode === 'privileged') {
      this.#forwardOutput('stdout');
      this.#forwardOutput('stderr');
    } else {
      watchMemory(child, options.limits.maxResidentBytes, () => this.kill(OUT_OF_MEMORY));
    }
    // An idle worker must not keep its host running. The deadline of an open request does.
    child.unref();
    for (const pipe of child.stdio) if (pipe instanceof Socket) pipe.unref();
    this.#send({ v, kind: 'init', codecLimits: CODEC_LIMITS });
  }

  get processId(): number | undefined {
    return this.#child.pid;
  }

  get endReason(): Error | undefined {
    return this.#endReason;
  }

  /** Resolves with the reason, whoever ended it. */
  get ended(): Promise<Error> {
    return this.#ending.promise;
  }

  /** Resolves once the source has run, with the promise of the start hooks that follow it. */
  evaluate(script: PackageScript): Promise<{ started: Promise<unknown> }> {
    const { startTimeoutMs } = this.#options.limits;
    const late = `The package did not load in ${startTimeoutMs} ms`;
    return withTimeout(this.#evaluate(script), startTimeoutMs, late);
  }

  async #evaluate(script: PackageScript) {
    await Promise.race([this.#ready.promise, this.ended]);
    // An ended worker is left alone: its id may be that of another process by now.
    if (this.#options.mode === 'sandbox' && !this.#endReason) await sealOff(this.#child);
    // A failing source is reported before the ping is answered, and a failing start hook after it: so the two must
    // arrive together.
    this.#pipe.cork();
    const started = this.#request({ v, kind: 'eval', id: nextIsolationRequestId(), ...script });
    const pinged = this.#ping();
    this.#pipe.uncork();
    await Promise.race([started, pinged]);
    return { started };
  }

  /** Throws at once when the call cannot be sent. At the deadline the handler keeps running. */
  invoke(member: string, args: unknown, options: InvokeOptions): Promise<WireValue> {
    const { label, caller, timeoutMs = this.#options.limits.callTimeoutMs } = options;
    const copy = writeCopy(args, CODEC_LIMITS, HOST_DIALECT);
    // Callers can outrun an honest worker too, so they are refused well before it would be ended.
    if (this.#unreadBytes > this.#options.limits.maxUnreadBytes / 2) {
      this.killIfStuck();
      throw new Error('The package has too many calls waiting');
    }
    const callerUserId = caller?.callerUserId;
    const isForUser = this.#options.isForUser(callerUserId);
    const id = isForUser ? nextIsolationRequestId() : nextGuestCallId();
    this.#send({ v, kind: 'invoke', id, member, args: copy, callerUserId });
    if (this.#endReason) return Promise.reject(this.#endReason);
    return new Promise((resolve, reject) => {
      const deadline = setTimeout(() => {
        this.#close(id)?.reject(new Error(`${label} timed out after ${timeoutMs} ms`));
        this.killIfStuck();
      }, timeoutMs);
      this.#requestsById.set(id, { resolve, reject, caller, deadline });
    });
  }

  /** Writes a failure that has no caller to hear it into the package's own log. */
  report(failure: string): void {
    this.#options.onOutput('stderr', cutOutputLine(failure));
  }

  /** Ends the worker after a missed deadline if it is in an endless loop. One with a slow handler is left alone. */
  killIfStuck(): void {
    if (this.#isPinged) return;
    this.#isPinged = true;
    this.#hasAnswered = false;
    withTimeout(
      this.#ping(),
      this.#options.limits.pingTimeoutMs,
      'The package stopped responding',
    ).then(
      () => {
        this.#isPinged = false;
      },
      (error) => {
        this.#isPinged = false;
        // The answer may wait behind thousands of saves that the host has yet to handle.
        if (this.#hasAnswered || this.#unhandledChars > 0) this.killIfStuck();
        else this.kill(errorMessage(error));
      },
    );
  }

  /** Lets the open calls finish and the stop hooks run, each for a while. Resolves at the exit. */
  async stop(): Promise<void> {
    const { drainTimeoutMs, stopHooksTimeoutMs } = this.#options.limits;
    await withTimeout(this.#drained(), drainTimeoutMs, 'late').catch(() => {});
    this.#isDisposing = true;
    const disposed = this.#request({ v, kind: 'dispose', id: nextIsolationRequestId() });
    await withTimeout(disposed, stopHooksTimeoutMs, 'late').catch(() => {});
    this.kill('The package was stopped');
    await this.#exit;
  }

  /** Ends the worker at once. Every open request fails with the reason, of which only the first counts. */
  kill(reason: string): void {
    if (this.#endReason) return;
    this.#endReason = new Error(reason);
    this.#child.ref(); // somebody may wait for the exit
    this.#child.kill('SIGKILL');
    this.#inbox.clear();
    this.#ending.resolve(this.#endReason);
    for (const id of this.#requestsById.keys()) this.#close(id)?.reject(this.#endReason);
  }

  #ping(): Promise<unknown> {
    return this.#request({ v, kind: 'ping', id: nextIsolationRequestId() });
  }

  #request(envelope: EnvelopeOf<'eval' | 'ping' | 'dispose'>): Promise<WireValue> {
    if (this.#endReason) return Promise.reject(this.#endReason);
    return new Promise((resolve, reject) => {
      this.#requestsById.set(envelope.id, { resolve, reject });
      this.#send(envelope);
    });
  }

  #close(id: string): OpenRequest | undefined {
    const request = this.#requestsById.get(id);
    this.#requestsById.delete(id);
    clearTimeout(request?.deadline);
    this.#onRequestClosed?.();
    return request;
  }

  /** Resolves once no invocation is open. Start hooks that never end have no deadline, and are not waited for. */
  #drained(): Promise<void> {
    return new Promise((resolve) => {
      this.#onRequestClosed = () => {
        for (const { deadline } of this.#requestsById.values()) if (deadline) return;
        resolve();
      };
      this.#onRequestClosed();
    });
  }

  #send(envelope: IsolationEnvelope): void {
    if (this.#endReason) return;
    this.#tellTimeZone();
    const bytes =
      ENVELOPE_SIZE +
      sendMessage(this.#pipe, envelope, () => {
        this.#unreadBytes -= bytes;
      });
    this.#unreadBytes += bytes;
    if (this.#unreadBytes > this.#options.limits.maxUnreadBytes) {
      this.kill('The package stopped reading its messages');
    }
  }

  /** Sends something only after a change. A sandboxed worker can open no file, and so does not see it by itself. */
  #tellTimeZone(): void {
    const timeZone = followTimeZone();
    if (timeZone === this.#timeZone) return;
    this.#timeZone = timeZone;
    sendMessage(this.#pipe, { timeZone } satisfies TimeZoneNotice);
  }

  #receive(message: unknown): void {
    if (this.#endReason) return;
    let envelope: IsolationEnvelope;
    try {
      envelope = isBrowserOutput(message)
        ? message
        : parseIsolationMessage(message, RECEIVING_LIMITS);
    } catch (error) {
      this.#breakOff(error);
      return;
    }
    this.#admit(envelope);
  }

  #breakOff(error: unknown): void {
    this.kill(`The package's worker sent an unreadable message: ${errorMessage(error)}`);
  }

  #admit(envelope: IsolationEnvelope): void {
    if (envelope.kind === 'response') this.#hasAnswered = true;
    const chars = roughCharsOf(envelope) + ENVELOPE_SIZE;
    this.#unhandledChars += chars;
    if (this.#unhandledChars > this.#options.limits.maxUnhandledChars) {
      this.kill('The package asked more of the host than it could keep up with');
      return;
    }
    const release = () => {
      this.#unhandledChars -= chars;
    };
    this.#inbox.add(() => {
      if (envelope.kind === 'hostCall') return void this.#answer(envelope).then(release);
      release();
      this.#handle(envelope);
    });
  }

  #handle(envelope: IsolationEnvelope): void {
    if (envelope.kind === 'ready') this.#ready.resolve();
    if (envelope.kind === 'output') this.#options.onOutput(envelope.stream, envelope.line);
    if (envelope.kind === 'response') this.#close(envelope.id)?.resolve(envelope.result);
    if (envelope.kind !== 'error') return;
    const { message } = wireErrorToError(envelope.error);
    // Every border that an error has crossed has put its name in front once more.
    const text = cutText(message, MAX_ERROR_CHARS).replace(/^(Error: )+/, 'Error: ');
    if (envelope.id === INIT_ERROR_ID) this.kill(text);
    else if (envelope.id === UNHANDLED_ERROR_ID) this.report(text);
    else this.#close(envelope.id)?.reject(new Error(text));
  }

  async #answer({ id, member, args, invocationId = '' }: EnvelopeOf<'hostCall'>): Promise<void> {
    try {
      if (this.#isDisposing) throw new Error('The package is stopping');
      const { caller } = this.#requestsById.get(invocationId) ?? {};
      const isAfterGuestCall = !caller && isGuestCall(invocationId);
      const result = await this.#options.onHostCall(member, args, { caller, isAfterGuestCall });
      const copy = writeCopy(result, ANSWER_LIMITS, HOST_DIALECT);
      this.#send({ v, kind: 'response', id, result: copy });
    } catch (thrown) {
      this.#send({ v, kind: 'error', id, error: normalizeWireError(thrown) });
    }
  }

  /** Logs what a privileged package, or a program that it runs, writes past the console. */
  #forwardOutput(stream: OutputStream): void {
    createInterface(this.#child[stream]!).on('line', (line) =>
      this.#options.onOutput(stream, cutOutputLine(line)),
    );
  }
}
