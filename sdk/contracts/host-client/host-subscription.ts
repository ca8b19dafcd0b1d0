import { deferred } from '../../util/deferred';
import { unrefTimer } from '../../util/timers';
import type { ContractConsumerMembers, ContractSubscription } from '../consumer/members';
import type { Durable, HostContractLink } from './host-contract-link';

export interface HostSubscribeOptions {
  /** Called whenever the subscription stands again. Nothing was heard in between. */
  onReconnect?(): void;
}

const FIRST_RETRY_MS = 2000;
const LAST_RETRY_MS = 10 * 60_000;

/**
 * Subscribes anew on every connection, but never twice at once, and after a refusal: a group may get an app's release
 * later than the screen that follows the group. `ready` tells the first outcome only.
 */
export function subscribeDurably(
  link: HostContractLink,
  subscribe: (members: ContractConsumerMembers) => ContractSubscription,
  { onReconnect }: HostSubscribeOptions = {},
): ContractSubscription {
  link.disposed.throwIfAborted();
  let attempt: AbortController | undefined;
  let held: ContractSubscription | undefined;
  let wasReported = false;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let retryMs = FIRST_RETRY_MS;
  const { promise: ready, resolve: settleReady } = deferred<boolean>();

  function renew(): void {
    letGo();
    attempt = new AbortController();
    const { signal } = attempt;
    make(signal).catch((error) => {
      if (signal.aborted) return;
      report(false);
      console.error('Host contract subscription failed', error);
    });
  }

  // Every change of the transport aborts the attempt, so one that goes on is on the current one.
  async function make(signal: AbortSignal): Promise<void> {
    const { members } = await link.connect(signal);
    if (signal.aborted) return;
    held = subscribe(members);
    const isAccepted = await held.ready;
    if (signal.aborted) return;
    report(isAccepted);
    if (isAccepted) {
      retryMs = FIRST_RETRY_MS;
      return;
    }
    retry = unrefTimer(setTimeout(renew, retryMs));
    retryMs = Math.min(2 * retryMs, LAST_RETRY_MS);
  }

  function report(isAccepted: boolean): void {
    const isReconnect = isAccepted && wasReported;
    wasReported = true;
    settleReady(isAccepted);
    if (isReconnect) onReconnect?.();
  }

  function renewIfRefused(): void {
    if (retry) renew();
  }

  function letGo(): void {
    clearTimeout(retry);
    retry = undefined;
    attempt?.abort();
    held?.unsubscribe();
    held = undefined;
  }

  function end(): boolean {
    if (!link.durables.delete(durable)) return false;
    letGo();
    settleReady(false);
    return true;
  }

  const durable: Durable = { renew, renewIfRefused, end };
  link.durables.add(durable);
  renew();
  return { ready, unsubscribe: end };
}
