import { errorMessage } from '../sdk/util/errors';
import { isObject } from '../sdk/util/serial-json';
import { decodeValue, encodeValues } from './socket-attachments';

// A call is one socket event: its name, each argument in serial JSON with bytes attached, and an acknowledgement.

/** What the sockets of the server and of a client have in common. */
export interface CallSocket {
  readonly connected: boolean;
  /** Whether it will reconnect. Only a client's socket ever does. */
  readonly active?: boolean;
  /** What the client has said of itself. Only the server's end has it. */
  readonly handshake?: { readonly auth: { readonly takesAttachments?: unknown } };
  emitWithAck(name: string, ...args: unknown[]): Promise<unknown>;
  on(name: string, listener: (...args: unknown[]) => void): unknown;
  off(name: string, listener: (...args: unknown[]) => void): unknown;
}

export interface ErrorAnswer {
  error: string;
  errorType: 'RPC_ERROR';
}

export interface AnswerOptions {
  /** Refuses a message that asks for no answer. When absent, such a one is handled all the same. */
  requiresAcknowledgement?: boolean;
  onFailure?(error: unknown): void;
}

/** The client library's own words, so that both ends fail alike. */
const DISCONNECTED = 'socket has been disconnected';

const openCallsBySocket = new WeakMap<CallSocket, Set<(error: Error) => void>>();

/** Answers whatever comes back, an error answer too. Fails when the socket goes first. */
export function sendCall(
  socket: CallSocket,
  name: string,
  args: readonly unknown[],
): Promise<unknown> {
  return new Promise((resolve, reject) => {
    if (!socket.connected && !socket.active) throw new Error(DISCONNECTED);
    const acknowledged = socket.emitWithAck(name, ...encodeValues(args, mayAttach(socket)));
    const openCalls = openCallsOf(socket).add(reject);
    acknowledged
      .then((answer) => resolve(decodeValue(answer)))
      .catch(reject)
      .finally(() => openCalls.delete(reject));
  });
}

/** Fails the open calls of a socket that is gone for good: the library would leave them waiting for ever. */
export function failOpenCalls(socket: CallSocket): void {
  for (const fail of openCallsBySocket.get(socket) ?? []) fail(new Error(DISCONNECTED));
  openCallsBySocket.get(socket)?.clear();
}

/** Handles the calls of one name, until the answered function is called. */
export function answerCalls(
  socket: CallSocket,
  name: string,
  handler: (args: unknown[]) => unknown,
  { requiresAcknowledgement, onFailure }: AnswerOptions = {},
): () => void {
  async function answer(message: unknown[]): Promise<void> {
    const last = message.at(-1);
    const acknowledge = typeof last === 'function' ? last : undefined;
    try {
      if (acknowledge) message.pop();
      else if (requiresAcknowledgement) throw new Error('The call carries no acknowledgement');
      const result = await handler(message.map(decodeValue));
      if (result === undefined) acknowledge?.();
      else acknowledge?.(...encodeValues([result], mayAttach(socket)));
    } catch (error) {
      onFailure?.(error);
      acknowledge?.({ error: errorMessage(error), errorType: 'RPC_ERROR' } satisfies ErrorAnswer);
    }
  }
  const listener = (...message: unknown[]) => void answer(message);
  socket.on(name, listener);
  return () => void socket.off(name, listener);
}

/** Answers the other end's calls with these handlers, which may be replaced later. */
export function answerRemoteCalls(socket: CallSocket, handlersByName: object): void {
  for (const name of Object.keys(handlersByName)) {
    answerCalls(socket, name, (args) => Reflect.get(handlersByName, name)(...args), {
      requiresAcknowledgement: true,
      onFailure: (error) => console.error(`Remote call ${name} failed:`, error),
    });
  }
}

/** Makes each of these functions send its call to the other end. */
export function bindRemoteCalls(
  functionsByName: object,
  send: (name: string, args: unknown[]) => Promise<unknown>,
): void {
  for (const name of Object.keys(functionsByName)) {
    Reflect.set(functionsByName, name, (...args: unknown[]) => send(name, args));
  }
}

export function isErrorAnswer(answer: unknown): answer is ErrorAnswer {
  return isObject(answer) && answer.errorType === 'RPC_ERROR';
}

function mayAttach({ handshake }: CallSocket): boolean {
  return !handshake || handshake.auth.takesAttachments === true;
}

function openCallsOf(socket: CallSocket): Set<(error: Error) => void> {
  const known = openCallsBySocket.get(socket);
  if (known) return known;
  const openCalls = new Set<(error: Error) => void>();
  openCallsBySocket.set(socket, openCalls);
  // A socket that reconnects fails the calls in flight by itself, and holds those not yet sent.
  socket.on('disconnect', () => {
    if (!socket.active) failOpenCalls(socket);
  });
  return openCalls;
}
