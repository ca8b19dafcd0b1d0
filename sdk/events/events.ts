import { savedConsole } from '../util/saved-console';
import { toJSONString } from '../util/serial-json';
import { isWantedByClients } from './client-interests';
import { nameRegistrations } from './host-registrations';
import { onReconnect } from './outages';
import { isClient, isSingleProcessClient, rpcClientCalls } from './rpc';

export { notifyClientConnected, subscribePrefix } from './host-registrations';

export interface NamedEvent<Data = unknown> {
  name: string;
  data: Data;
}

export type EventFilter = (event: NamedEvent) => boolean;

/** Answering false, at once or later, makes `emit` answer false. */
export type EventHandler<Data = unknown> = (event: NamedEvent<Data>) => unknown;

export interface Subscription {
  /** Whether it was still registered. */
  unsubscribe(): boolean;
}

export interface SubscribeOptions {
  /** Called when the link to the host is back after an outage, in which no event was heard. */
  onReconnect?(): unknown;
}

/** What an `Event` and a union of events have in common. */
export interface EventLike<Data = unknown> {
  eventName(): string;
  next(): Promise<Data>;
  union<Other>(other: EventLike<Other>): EventUnion<Data | Other>;
}

export interface EventUnion<Data = unknown> extends EventLike<Data> {
  subscribe(handler: EventHandler<Data>): Subscription;
}

interface Listener {
  handler(event: NamedEvent): unknown;
}

const UNION_SEPARATOR = '|';
const ALL_WELL = Promise.resolve(true);

const listenersByName = new Map<string, Set<Listener>>();
const filtersByListener = new Map<Listener, EventFilter>();

// What the host forwards must never be sent back to it.
if (isClient) rpcClientCalls.emitEvent = (event) => emit(event, true);

/**
 * Hears the events of one name, or all that a filter accepts. In the window, only a name makes the host send its
 * events: a filter sees what others have asked for.
 */
export function subscribe<Data = unknown>(
  nameOrFilter: string | EventFilter,
  handler: EventHandler<Data>,
): Subscription {
  const listener: Listener = { handler };
  if (typeof nameOrFilter === 'string') return subscribeByName(nameOrFilter, listener);
  filtersByListener.set(listener, nameOrFilter);
  return { unsubscribe: () => filtersByListener.delete(listener) };
}

function subscribeByName(name: string, listener: Listener): Subscription {
  const listeners = listenersByName.get(name) ?? new Set();
  listenersByName.set(name, listeners.add(listener));
  const release = nameRegistrations.hold(name);
  return {
    unsubscribe() {
      if (!listeners.delete(listener)) return false;
      if (listeners.size === 0) listenersByName.delete(name);
      release();
      return true;
    },
  };
}

/** Runs the handler with the last event once `delayMs` have passed without another. */
export function subscribeDebounce<Data = unknown>(
  nameOrFilter: string | EventFilter,
  handler: EventHandler<Data>,
  delayMs: number,
): Subscription {
  const listener: Listener = { handler };
  let timer: ReturnType<typeof setTimeout> | undefined;
  return subscribe(nameOrFilter, (event) => {
    clearTimeout(timer);
    timer = setTimeout(() => void deliver(listener, event), delayMs);
  });
}

/** Starts every handler, and never fails. It answers false when a handler answered false or failed. */
export function emit(event: NamedEvent, localOnly = false): Promise<boolean> {
  const answers = listenersOf(event).map((listener) => deliver(listener, event));
  if (!localOnly && !isSingleProcessClient() && isWantedByClients(event.name)) {
    answers.push(forwardToClients(event));
  }
  // A catch-up emits for every row, and promises would cost more than its handlers do.
  if (answers.every((answer) => answer === true)) return ALL_WELL;
  return Promise.all(answers).then((settled) => !settled.includes(false));
}

function listenersOf(event: NamedEvent): Listener[] {
  const listeners = [...(listenersByName.get(event.name) ?? [])];
  for (const [listener, accepts] of filtersByListener) {
    try {
      if (accepts(event)) listeners.push(listener);
    } catch (error) {
      // One broken filter must not keep the event from everybody else.
      listeners.push({ handler: () => Promise.reject(error) });
    }
  }
  return listeners;
}

/** False when the handler answers false or fails. A promise only if the handler gave one. */
function deliver(listener: Listener, event: NamedEvent): boolean | Promise<boolean> {
  try {
    const answer = listener.handler(event);
    if (typeof answer !== 'object' || answer === null) return answer !== false;
    return Promise.resolve<unknown>(answer).then(
      (settled) => settled !== false,
      (error) => reportFailure(event, error),
    );
  } catch (error) {
    return reportFailure(event, error);
  }
}

function reportFailure(event: NamedEvent, error: unknown): false {
  consoleFor(event).error(
    `An unhandled error occurred in a handler while processing event: ${describe(event)}`,
    error,
  );
  return false;
}

async function forwardToClients(event: NamedEvent): Promise<boolean> {
  try {
    return await rpcClientCalls.emitEvent(event);
  } catch (error) {
    consoleFor(event).error('Error while propagating event to client', error);
    return false;
  }
}

/** The console for this event's failures. One of a log row must not become the next log row, and fail in its turn. */
function consoleFor(event: NamedEvent): Pick<Console, 'error'> {
  return event.name.includes('ConsoleLogs_DataChanged_') ? savedConsole : console;
}

function describe(event: NamedEvent): string {
  try {
    return toJSONString({ event });
  } catch {
    return toJSONString({ event: { name: event.name } }); // an invalid date cannot be written
  }
}

/** The listening side of a named event. */
export class Event<Data = unknown> implements EventLike<Data> {
  readonly #name: string;

  constructor(name: string) {
    this.#name = name;
  }

  eventName(): string {
    return this.#name;
  }

  /** A number is the `debounceMs`. The options are those of a contract's event. */
  subscribe(
    handler: (data: Data) => unknown,
    options: number | SubscribeOptions = {},
  ): Subscription {
    const handleEvent: EventHandler<Data> = (event) => handler(event.data);
    const subscription =
      options && typeof options === 'number'
        ? subscribeDebounce(this.#name, handleEvent, options)
        : subscribe(this.#name, handleEvent);
    if (typeof options !== 'object' || !options?.onReconnect) return subscription;
    const stopWatchingLink = onReconnect(options.onReconnect);
    return {
      unsubscribe() {
        stopWatchingLink();
        return subscription.unsubscribe();
      },
    };
  }

  next(): Promise<Data> {
    return nextData(this.#name);
  }

  union<Other>(other: EventLike<Other>): EventUnion<Data | Other> {
    return unionEvents<Data | Other>(this, other);
  }
}

/** The sending side of a named event. */
export class Emitter<Data = unknown> {
  readonly eventName: string;
  readonly event: Event<Data>;

  constructor(name: string) {
    if (name.includes(UNION_SEPARATOR)) {
      throw new Error('Do not use pipes in event names, they are reserved for union events');
    }
    this.eventName = name;
    this.event = new Event(name);
  }

  emit(data: Data): Promise<boolean> {
    return emit({ name: this.eventName, data });
  }
}

export function unionEvents<Data = unknown>(...events: EventLike<Data>[]): EventUnion<Data> {
  const unionName = events.map((event) => event.eventName()).join(UNION_SEPARATOR);
  const names = new Set(unionName.split(UNION_SEPARATOR));
  const isMember: EventFilter = (event) => names.has(event.name);
  return {
    eventName: () => unionName,
    subscribe: (handler) => subscribe(isMember, handler),
    next: () => nextData(isMember),
    union: <Other>(other: EventLike<Other>) => unionEvents<Data | Other>(...events, other),
  };
}

function nextData<Data>(nameOrFilter: string | EventFilter): Promise<Data> {
  return new Promise((resolve) => {
    const subscription = subscribe<Data>(nameOrFilter, (event) => {
      subscription.unsubscribe();
      resolve(event.data);
    });
  });
}
