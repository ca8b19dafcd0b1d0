/*
 * Lets code listen to one table across all stores of a user through a single event subscription.
 * The first `subscribe` opens that subscription, and later ones only add to a map from event-name
 * prefix to handlers. An event's name is cut after its last underscore: the front part finds the
 * handlers, the rest says which store changed.
 */
import { type Subscription, subscribe, subscribePrefix } from '../events/events';
import type { DataChangedEvent, Row } from '../orm/types';
import type { DataContext } from './data-context';
import type { UserContext } from './user-context';

export interface CrossStoreChange<T = Row> {
  readonly name: string;
  readonly userContext: UserContext;
  readonly dataContextId: string;
  /** Made when it is read: listening alone must not open a store. */
  readonly dataContext: DataContext;
  readonly data: DataChangedEvent<T>;
}

export type CrossStoreHandler<T = Row> = (change: CrossStoreChange<T>) => unknown;

const DATA_CHANGED = '_DataChanged_';

/** Hears tables in every store. However many listen, an event costs one test and one look-up. */
export class CrossStoreChanges {
  readonly #userContext: UserContext;
  readonly #handlersByPrefix = new Map<string, Set<CrossStoreHandler>>();
  #subscription?: Subscription;

  constructor(userContext: UserContext) {
    this.#userContext = userContext;
  }

  subscribe(tableName: string, handler: CrossStoreHandler): Subscription {
    const prefix = `${this.#userContext.eventNamePrefix}${tableName}${DATA_CHANGED}`;
    // Held once per handler, and given back once by its `unsubscribe`.
    const dropPrefix = subscribePrefix(prefix);
    // Wrapped, so that a function given twice makes two subscriptions, and fails on its own.
    const entry: CrossStoreHandler = async (change) => handler(change);
    const handlers = this.#handlersByPrefix.get(prefix) ?? new Set();
    this.#handlersByPrefix.set(prefix, handlers.add(entry));
    this.#subscription ??= subscribe<DataChangedEvent>(
      ({ name }) => this.#handlersByPrefix.has(prefixOf(name)),
      ({ name, data }) => this.#deliver(name, data),
    );
    return {
      unsubscribe: () => {
        // A second call finds the entry gone and answers false, so the prefix is not dropped
        // twice.
        if (!handlers.delete(entry)) return false;
        dropPrefix();
        if (handlers.size === 0) this.#handlersByPrefix.delete(prefix);
        return true;
      },
    };
  }

  /**
   * The field stays set, so a `subscribe` after this opens no new subscription: dispose only when
   * done.
   */
  dispose(): void {
    this.#subscription?.unsubscribe();
  }

  async #deliver(name: string, data: DataChangedEvent): Promise<boolean> {
    const userContext = this.#userContext;
    const prefix = prefixOf(name);
    // A name that ends with the underscore bears no store id, and stands for the personal store.
    const dataContextId = name.slice(prefix.length) || userContext.userId;
    const change: CrossStoreChange = {
      name,
      userContext,
      dataContextId,
      get dataContext() {
        return userContext.getDataContext(dataContextId);
      },
      data,
    };
    // Copied, so a handler that unsubscribes during delivery does not disturb the round.
    const handlers = [...(this.#handlersByPrefix.get(prefix) ?? [])];
    const answers = await Promise.all(handlers.map((handler) => handler(change)));
    // Only an explicit false counts as a refusal; a handler that returns nothing agrees.
    return !answers.includes(false);
  }
}

/**
 * `Tasks_DataChanged_g1` gives `Tasks_DataChanged_`, leaving `g1` as the id. This holds only while
 * store ids contain no underscore.
 */
function prefixOf(eventName: string): string {
  return eventName.slice(0, eventName.lastIndexOf('_') + 1);
}
