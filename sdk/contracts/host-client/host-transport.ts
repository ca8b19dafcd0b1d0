import { unlessAborted } from '../../util/abort';
import { deferred } from '../../util/deferred';
import { Listeners } from '../../util/listeners';
import { processState } from '../../util/process-slot';
import { withTimeout } from '../../util/timers';
import type { IContractTransport } from '../types';

export type HostTransportListener = (transport: IContractTransport | undefined) => void;

export interface HostTransportWaitOptions {
  /** When absent, there is no limit. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** How long a call waits for the host unless its caller says otherwise. */
export const HOST_TRANSPORT_TIMEOUT_MS = 10_000;

const registry = processState<{
  /** A new object for each registration, so that a late withdrawal can't take a newer one. */
  current?: { transport: IContractTransport };
  listeners: Listeners<Parameters<HostTransportListener>>;
}>('@orvel-app/orvel-sdk/host-contract-transport', () => ({
  listeners: new Listeners('Host contract transport listener failed'),
}));

/** The window calls this on every connection, and the function it answers on the disconnect. */
export function registerHostContractTransport(transport: IContractTransport): () => void {
  const registration = { transport };
  registry.current = registration;
  registry.listeners.notify(transport);
  return () => {
    if (registry.current !== registration) return;
    registry.current = undefined;
    registry.listeners.notify(undefined);
  };
}

export function getHostContractTransport(): IContractTransport | undefined {
  return registry.current?.transport;
}

export function subscribeHostContractTransport(
  listener: HostTransportListener,
  { emitCurrent = true }: { emitCurrent?: boolean } = {},
): () => void {
  const stop = registry.listeners.add((transport) => listener(transport));
  if (emitCurrent) listener(getHostContractTransport());
  return stop;
}

/** The current transport, or the next one that is registered. */
export async function waitForHostContractTransport({
  timeoutMs,
  signal,
}: HostTransportWaitOptions = {}): Promise<IContractTransport> {
  signal?.throwIfAborted();
  const current = getHostContractTransport();
  if (current) return current;

  const { promise: next, resolve } = deferred<IContractTransport>();
  const stop = subscribeHostContractTransport((transport) => transport && resolve(transport));
  const late = `Timed out waiting for host contract transport after ${timeoutMs}ms`;
  const inTime = timeoutMs === undefined ? next : withTimeout(next, timeoutMs, late);
  return unlessAborted(inTime, ...(signal ? [signal] : [])).finally(stop);
}
