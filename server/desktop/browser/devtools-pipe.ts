import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
// Types only, generated from the browser's own description of its debugging interface.
import type { Protocol } from '../../../node_modules/playwright-core/types/protocol';

export type { Protocol };

type Method = keyof Protocol.CommandParameters;
type SessionEvents = { [Name in keyof Protocol.Events]: [Protocol.Events[Name]] };

interface Call {
  method: Method;
  session: Session;
  resolve(result: never): void;
  reject(error: Error): void;
}

/** A message of the browser: the answer to a call, or an event. */
type Incoming =
  | { id: number; result: never; error?: { message: string } }
  | { method: keyof SessionEvents; params: never; sessionId?: string };

/** The browser's debugging interface over two pipes: JSON messages, each ended by a zero byte. */
export class ProtocolPipe {
  /** Speaks to the browser itself, and not to one of its pages. */
  readonly root: Session;
  readonly #output: Writable;
  readonly #callsById = new Map<number, Call>();
  readonly #sessionsById = new Map<string | undefined, Session>();
  #unfinished: Buffer[] = [];
  #lastId = 0;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    this.root = this.#openSession(undefined);
    this.root.on('Target.detachedFromTarget', ({ sessionId }) => this.#endSession(sessionId));
    const endAll = () => {
      for (const id of this.#sessionsById.keys()) this.#endSession(id);
    };
    input.on('data', (bytes: Buffer) => this.#read(bytes));
    input.on('close', endAll).on('error', endAll);
    output.on('error', endAll);
  }

  async attach(targetId: string): Promise<Session> {
    const attached = await this.root.send('Target.attachToTarget', { targetId, flatten: true });
    return this.#openSession(attached.sessionId);
  }

  /** The browser never answers what a page was asked before it crashed. */
  failCalls(session: Session, reason: string): void {
    for (const [id, call] of this.#callsById) {
      if (call.session !== session) continue;
      this.#callsById.delete(id);
      call.reject(new Error(`${call.method}: ${reason}`));
    }
  }

  #openSession(sessionId: string | undefined): Session {
    const session: Session = new Session(
      (method, params) =>
        new Promise((resolve, reject) => {
          if (!this.#sessionsById.has(sessionId)) throw new Error(`${method}: the window has gone`);
          const id = ++this.#lastId;
          this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
          this.#callsById.set(id, { method, session, resolve, reject });
        }),
    );
    this.#sessionsById.set(sessionId, session);
    return session;
  }

  #endSession(sessionId: string | undefined): void {
    const session = this.#sessionsById.get(sessionId);
    this.#sessionsById.delete(sessionId);
    if (session) this.failCalls(session, 'the window has gone');
  }

  #read(bytes: Buffer): void {
    let start = 0;
    for (let end = bytes.indexOf(0); end !== -1; end = bytes.indexOf(0, start)) {
      const text = Buffer.concat([...this.#unfinished, bytes.subarray(start, end)]).toString();
      this.#unfinished = [];
      start = end + 1;
      try {
        this.#dispatch(JSON.parse(text));
      } catch (error) {
        // The messages behind it must still be read, or their callers would wait for ever.
        console.error('A message of the window could not be handled:', error);
      }
    }
    if (start < bytes.length) this.#unfinished.push(bytes.subarray(start));
  }

  #dispatch(message: Incoming): void {
    if (!('id' in message)) {
      this.#sessionsById.get(message.sessionId)?.emit(message.method, message.params);
      return;
    }
    const call = this.#callsById.get(message.id);
    this.#callsById.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result);
  }
}

/** The calls and events of the browser, or of one page. */
export class Session extends EventEmitter<SessionEvents> {
  readonly #call: (method: Method, params?: object) => Promise<never>;

  constructor(call: (method: Method, params?: object) => Promise<never>) {
    super();
    this.#call = call;
  }

  send<Name extends Method>(
    method: Name,
    params?: Protocol.CommandParameters[Name],
  ): Promise<Protocol.CommandReturnValues[Name]> {
    return this.#call(method, params);
  }

  /** Sends a command and ignores its failure, which no longer matters once the page has gone. */
  tell<Name extends Method>(method: Name, params?: Protocol.CommandParameters[Name]): void {
    this.#call(method, params).catch(() => {});
  }

  /** Runs an expression as if the user had caused it, waits for it, and answers a copy. */
  async evaluate<Value = unknown>(expression: string): Promise<Value> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    if (!exceptionDetails) return result.value;
    const { exception, text } = exceptionDetails;
    throw new Error(exception?.description ?? exception?.value ?? text);
  }

  /** Runs a function in the page. It travels as text, so it can use nothing but its arguments. */
  run<Args extends unknown[], Value>(
    script: (...args: Args) => Value,
    ...args: Args
  ): Promise<Awaited<Value>> {
    return this.evaluate(`(${script})(...${JSON.stringify(args)})`);
  }
}
