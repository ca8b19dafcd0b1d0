/*
 * Serves one caller's contract calls at the provider. Ordinary calls go to the dispatch function,
 * while subscribes and unsubscribes are handled here against two maps, one by member and one by
 * subscription id. Subscriptions to the same member share one source, which is attached for the
 * first and detached with the last. A value from the provider fans out to the subscribers of its
 * source, passes the event filter if there is one, and leaves through notify. A session ties such
 * an endpoint to a transport, and a disposed endpoint refuses further calls.
 */
import {
  describeCall,
  duplicateSubscription,
  parseContractCall,
  requireSubscriptionId,
} from '../call';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../channels';
import type {
  ContractCall,
  ContractCallContext,
  ContractEventSource,
  ContractNotify,
  ContractProviderEndpoint,
  ContractResolution,
  IContractTransport,
} from '../types';
import {
  type ContractProvider,
  type ContractProviderOptions,
  createContractProvider,
} from './provider';
import { assertPermitted, assertSameContract, providedMember } from './resolution';

export interface ContractEndpointOptions extends ContractProviderOptions {
  /**
   * A failure here is logged for the one subscription concerned. The value is not sent again, and
   * the subscription stays.
   */
  notify: ContractNotify;
  /** The context of calls that bring none of their own. */
  context?: ContractCallContext;
}

/** One subscription at the provider, shared by all who follow the same member. */
interface LiveSource {
  /** Names the source, here and in its notifications. */
  key: string;
  /** Set for an event, whose values pass the resolution's filter. */
  eventName?: string;
  /**
   * Holds the context given at subscribe time, and the event filter judges later values by it.
   */
  contextsBySubscriptionId: Map<string, ContractCallContext>;
  detach(): void;
}

/**
 * The one event a table can be followed by. A subscribe may name it or leave it out, with the same
 * result.
 */
const TABLE_EVENT = 'dataChanged';

/** Answers the calls of one caller, and keeps its subscriptions. */
export function createContractProviderEndpoint(
  resolution: ContractResolution,
  options: ContractEndpointOptions,
): ContractProviderEndpoint {
  return new ProviderEndpoint(resolution, options);
}

/** An endpoint that is the one handler of a transport's requests. */
export function createContractProviderSession(
  resolution: ContractResolution,
  transport: IContractTransport,
  options: Omit<ContractEndpointOptions, 'notify'> = {},
): { dispose(): void } {
  const endpoint = createContractProviderEndpoint(resolution, {
    ...options,
    // Stands after the spread, so the transport's notify wins over one that came in with the
    // options.
    notify: (notification) => transport.emit(CONTRACT_NOTIFY_CHANNEL, notification),
  });
  // Being async, the handler turns a message that fails to parse into a rejected promise instead
  // of a throw inside the transport.
  const stopListening = transport.on(CONTRACT_REQUEST_CHANNEL, async (message) =>
    endpoint.handleCall(parseContractCall(message)),
  );
  return {
    dispose() {
      // Requests are cut off first, so that none is taken in just to be refused by a disposed
      // endpoint.
      stopListening();
      endpoint.dispose();
    },
  };
}

class ProviderEndpoint implements ContractProviderEndpoint {
  readonly #resolution: ContractResolution;
  readonly #options: ContractEndpointOptions;
  readonly #dispatch: ContractProvider;
  readonly #sourcesByKey = new Map<string, LiveSource>();
  /**
   * An id found here is an active subscription. Ids are unique across the whole endpoint, not per
   * member.
   */
  readonly #sourcesBySubscriptionId = new Map<string, LiveSource>();
  /**
   * Ids whose permission check is still running. They count as taken, though nothing is attached
   * for them yet.
   */
  readonly #subscribingIds = new Set<string>();
  /**
   * Ids that were unsubscribed while still in #subscribingIds. The waiting subscribe reads the
   * mark when it wakes.
   */
  readonly #givenUpIds = new Set<string>();
  #isDisposed = false;

  constructor(resolution: ContractResolution, options: ContractEndpointOptions) {
    this.#resolution = resolution;
    this.#options = options;
    this.#dispatch = createContractProvider(resolution, options);
  }

  async handleCall(call: ContractCall, context = this.#options.context ?? {}): Promise<unknown> {
    this.#assertLive();
    // Event calls take the path below whatever their operation, so that a 'get' on an event is
    // refused as an unsupported subscription operation.
    if (call.member !== 'event' && !isSubscriptionOperation(call)) {
      return this.#dispatch(call, context);
    }
    // Subscription calls bypass #dispatch, so the contract they target has to be compared here.
    assertSameContract(this.#resolution, call);
    assertSubscribable(call);
    const subscriptionId = requireSubscriptionId(call);
    // An unsubscribe passes no permission check, so a caller whose rights have gone can still let
    // go.
    return call.operation === 'subscribe'
      ? this.#subscribe(subscriptionId, call, context)
      : this.#unsubscribe(subscriptionId);
  }

  dispose(): void {
    // Set before the sources go, because subscribes that wait for permission test it when they
    // wake. Deliveries that wait for a filter find their id gone from the map and drop the value.
    this.#isDisposed = true;
    for (const source of this.#sourcesByKey.values()) source.detach();
    this.#sourcesByKey.clear();
    this.#sourcesBySubscriptionId.clear();
  }

  async #subscribe(id: string, call: ContractCall, context: ContractCallContext): Promise<void> {
    // Thrown ahead of the try, so that the finally of a refused duplicate cannot free the id that
    // the first subscribe holds.
    if (this.#sourcesBySubscriptionId.has(id) || this.#subscribingIds.has(id)) {
      throw duplicateSubscription(id);
    }
    this.#subscribingIds.add(id);
    try {
      await assertPermitted(this.#resolution, this.#options.permissionCheck, call, context);
      // The endpoint may have been disposed during the wait. Attaching now would leave a source
      // that no later dispose detaches.
      this.#assertLive();
      // From here to the end nothing is awaited, so no other call can come between attaching the
      // source and recording the subscriber.
      const source = this.#liveSource(call);
      source.contextsBySubscriptionId.set(id, context);
      this.#sourcesBySubscriptionId.set(id, source);
      // The caller left during the check. The subscription is made and undone at once, and the
      // subscribe still resolves without an error.
      if (this.#givenUpIds.has(id)) this.#unsubscribe(id);
    } finally {
      // Runs after a refusal too, so the same id can be tried again.
      this.#subscribingIds.delete(id);
      this.#givenUpIds.delete(id);
    }
  }

  #unsubscribe(id: string): void {
    const source = this.#sourcesBySubscriptionId.get(id);
    if (!source) {
      // An unknown id is ignored, which makes a repeated unsubscribe harmless. One that is still
      // waiting is marked instead.
      if (this.#subscribingIds.has(id)) this.#givenUpIds.add(id);
      return;
    }
    this.#sourcesBySubscriptionId.delete(id);
    source.contextsBySubscriptionId.delete(id);
    if (source.contextsBySubscriptionId.size > 0) return;
    this.#sourcesByKey.delete(source.key);
    source.detach();
  }

  #liveSource(call: ContractCall): LiveSource {
    const { member, name } = call;
    // The 'notes' table gives 'table:notes:dataChanged' and the 'title' observable gives
    // 'observable:title', so members of different kinds can share a name.
    const key = member === 'table' ? `table:${name}:${TABLE_EVENT}` : `${member}:${name}`;
    const existing = this.#sourcesByKey.get(key);
    if (existing) return existing;

    // Made before attaching, because the handler needs the subscriber map before detach exists. A
    // value emitted during attach finds the map empty and reaches nobody.
    const feed: Omit<LiveSource, 'detach'> = {
      key,
      eventName: member === 'event' ? name : undefined,
      contextsBySubscriptionId: new Map(),
    };
    const detach = attach(this.#resolution, call, (value) => {
      // Iterates over a copy, since a delivery may change the map. Deliveries are not awaited, so
      // a slow filter holds up no other subscriber, but two values may then arrive out of order.
      for (const [id, context] of [...feed.contextsBySubscriptionId]) {
        this.#deliver(feed, id, context, value).catch((error) => {
          // A window that closes or reloads leaves some unanswered, which is nobody's fault.
          if (this.#isDisposed) return;
          console.error(`Contract notify failed for subscription '${id}'`, error);
        });
      }
    });
    const source = { ...feed, detach };
    // Reached only if attach succeeded, so an unknown member leaves no entry behind.
    this.#sourcesByKey.set(key, source);
    return source;
  }

  async #deliver(
    { key, eventName }: Pick<LiveSource, 'key' | 'eventName'>,
    subscriptionId: string,
    context: ContractCallContext,
    value: unknown,
  ): Promise<void> {
    const resolution = this.#resolution;
    // Table and observable values have no eventName and skip the filter.
    if (eventName !== undefined && resolution.eventFilter) {
      if (!(await resolution.eventFilter(eventName, value, context))) return;
    }
    // The subscriber may have left while the filter decided, and its id may serve another since.
    if (this.#sourcesBySubscriptionId.get(subscriptionId)?.key !== key) return;
    const { contractId } = resolution;
    await this.#options.notify({ subscriptionId, value, contractId, name: key });
  }

  #assertLive(): void {
    if (!this.#isDisposed) return;
    const { contractId, version } = this.#resolution;
    throw new Error(`Contract provider endpoint ${contractId} v${version} is disposed`);
  }
}

function isSubscriptionOperation({ operation }: ContractCall): boolean {
  return operation === 'subscribe' || operation === 'unsubscribe';
}

function assertSubscribable(call: ContractCall): void {
  const { member, name, operation, event } = call;
  if (member !== 'event' && member !== 'table' && member !== 'observable') {
    throw new Error(`Contract member type '${member}' does not support subscriptions`);
  }
  // Only events can fail here, since handleCall sends other members down this path just for
  // subscribe and unsubscribe.
  if (!isSubscriptionOperation(call)) {
    throw new Error(`Unsupported subscription operation '${operation}' on '${name}'`);
  }
  if (event === undefined) return;
  if (member !== 'table') {
    throw new Error(`Contract ${describeCall(call)} cannot specify a table event`);
  }
  if (event !== TABLE_EVENT) throw new Error(`Unsupported table event '${event}' on '${name}'`);
}

/** Subscribes to the provider's member, and answers the function that lets go of it. */
function attach(
  { tables, observables, events }: ContractResolution,
  { contractId, member, name }: ContractCall,
  handler: (value: unknown) => void,
): () => void {
  if (member === 'observable') {
    const handle = providedMember(contractId, member, observables, name).subscribe(handler);
    return () => handle.dispose();
  }
  // Tables and events hand back a handle with unsubscribe, where an observable's has dispose. The
  // returned function hides the difference.
  const source =
    member === 'table'
      ? tableEvent(providedMember(contractId, member, tables, name), name)
      : providedMember(contractId, member, events, name);
  const handle = source.subscribe(handler);
  return () => handle.unsubscribe();
}

function tableEvent(table: object, tableName: string): ContractEventSource {
  const event = Reflect.get(table, TABLE_EVENT);
  if (typeof event?.subscribe === 'function') return event;
  throw new Error(`Table '${tableName}' does not provide event '${TABLE_EVENT}'`);
}
