import { processState } from '../util/process-slot';
import { CONTRACT_REQUEST_CHANNEL } from './channels';
import type { ContractTransportHandler, IContractTransport } from './types';

/** What a transport needs of a device connection. A handler, once given, stays for its life. */
export interface ContractConnection {
  emit(channel: string, ...args: unknown[]): Promise<unknown>;
  on(channel: string, handler: (...args: unknown[]) => Promise<unknown>): unknown;
}

/** One entry for each `on`, so that a function given twice is removed once at a time. */
type Listeners = Set<{ handler: ContractTransportHandler }>;

const listenersByConnection = processState(
  '@orvel-app/orvel-sdk/contract-connection-listeners',
  () => new WeakMap<ContractConnection, Map<string, Listeners>>(),
);

/** All transports over one connection share its one dispatcher for each channel. */
export function connectionContractTransport(connection: ContractConnection): IContractTransport {
  const listenersByChannel = listenersByConnection.get(connection) ?? new Map<string, Listeners>();
  listenersByConnection.set(connection, listenersByChannel);

  function openChannel(channel: string): Listeners {
    const listeners: Listeners = new Set();
    listenersByChannel.set(channel, listeners);
    connection.on(channel, async (...args) => {
      const [reply] = await runAll(listeners, args);
      return channel === CONTRACT_REQUEST_CHANNEL ? reply : undefined;
    });
    return listeners;
  }

  return {
    async emit(channel, ...args) {
      try {
        return await connection.emit(channel, ...args);
      } catch (failure) {
        throw failureToError(failure);
      }
    },
    on(channel, handler) {
      const listeners = listenersByChannel.get(channel) ?? openChannel(channel);
      return listen(listeners, channel, handler, 'one connection-wide provider router');
    },
  };
}

/** What one side emits, the other side's handlers receive. */
export function inProcessTransportPair(): [IContractTransport, IContractTransport] {
  const left = new Map<string, Listeners>();
  const right = new Map<string, Listeners>();
  return [inProcessSide(left, right), inProcessSide(right, left)];
}

function inProcessSide(
  own: Map<string, Listeners>,
  other: Map<string, Listeners>,
): IContractTransport {
  return {
    async emit(channel, ...args) {
      const replies = await runAll(other.get(channel) ?? new Set(), args);
      return replies.length === 1 ? replies[0] : undefined;
    },
    on(channel, handler) {
      const listeners: Listeners = own.get(channel) ?? new Set();
      own.set(channel, listeners);
      return listen(listeners, channel, handler, 'one provider router');
    },
  };
}

function listen(
  listeners: Listeners,
  channel: string,
  handler: ContractTransportHandler,
  remedy: string,
): () => void {
  if (channel === CONTRACT_REQUEST_CHANNEL && listeners.size > 0) {
    throw new Error(`Contract request channel already has a handler; use ${remedy}`);
  }
  const listener = { handler };
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** A handler that throws does not keep the message from the others. */
function runAll(listeners: Listeners, args: unknown[]): Promise<unknown[]> {
  return Promise.all([...listeners].map(async ({ handler }) => handler(...args)));
}

function failureToError(failure: unknown): Error {
  if (failure instanceof Error) return failure;
  const text =
    typeof failure === 'object' && failure !== null && 'error' in failure ? failure.error : failure;
  return new Error(typeof text === 'string' ? text : JSON.stringify(failure));
}
