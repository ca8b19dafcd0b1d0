/*
 * Turns member access into messages on the request channel and routes notifications back by
 * subscription id. Tools, tables, events and observables all end in `#send`, with a call that
 * carries the contract's id and version. A subscription enters its handler in a map shared by the
 * consumers of the transport; an observable joins a subscription, a first get and queued sets into
 * one local copy. Disposal blocks new use, ends the open subscriptions and gives back the share in
 * the listener.
 */
import { lazyMembers } from '../../define/lazy-members';
import type {
  DataChangedEvent,
  DataFilter,
  FindOneOptions,
  QueryOptions,
  Row,
  SaveOptions,
} from '../../orm/types';
import { newid } from '../../util/ids';
import { CONTRACT_REQUEST_CHANNEL } from '../channels';
import type { ContractCall, IContractTransport } from '../types';
import { type ConsumerObservable, mirroredObservable } from './mirrored-observable';
import { type Notifications, releaseNotifications, shareNotifications } from './notifications';

/** Copied into every call. */
export interface ContractConsumerOptions {
  /**
   * An empty string counts as absent here and below: the field is then left out of the calls.
   */
  dataContextId?: string;
  providerPackageId?: string;
}

export interface ContractSubscription {
  /** True once the provider has accepted, false when it refused. Never fails. */
  ready: Promise<boolean>;
  /** False when the subscription had already ended. */
  unsubscribe(): boolean;
}

export interface ConsumerEvent<Payload = unknown> {
  subscribe(handler: (payload: Payload) => unknown): ContractSubscription;
}

export type ConsumerTool = (...args: unknown[]) => Promise<unknown>;

/** A table of the contract. Names that are not listed here are sent as methods too: the provider decides on them. */
export interface ConsumerTable<T = Row> {
  get(id: string): Promise<T | undefined>;
  list(filter?: DataFilter, options?: QueryOptions): Promise<T[]>;
  count(filter?: DataFilter): Promise<number>;
  findOne(filter?: DataFilter, options?: FindOneOptions): Promise<T | undefined>;
  save(record: T, options?: SaveOptions): Promise<T>;
  insert(record: T): Promise<T>;
  update(record: T): Promise<T>;
  delete(idOrRecord: string | T): Promise<void>;
  dataChanged: ConsumerEvent<DataChangedEvent<T>>;
  [method: string]: unknown;
}

export interface ObservableMember {
  observable: ConsumerObservable;
  /** Whether the provider tells of changes. */
  ready: Promise<boolean>;
  /** Settles after the first load, whether or not it succeeded. */
  loaded: Promise<void>;
  /**
   * Loads again into the local copy without telling `follow`. A failure is logged, not thrown.
   */
  refresh(): Promise<void>;
}

type MemberAddress = Pick<ContractCall, 'member' | 'name' | 'event'>;

export function createContractConsumerMembers(
  contractId: string,
  version: number,
  transport: IContractTransport,
  options: ContractConsumerOptions = {},
): ContractConsumerMembers {
  return new ContractConsumerMembers(contractId, version, transport, options);
}

/** Turns the use of a member into calls, and brings notifications to whoever asked for them. */
export class ContractConsumerMembers {
  readonly #target: Pick<ContractCall, 'contractId' | 'version'> & ContractConsumerOptions;
  readonly #transport: IContractTransport;
  readonly #notifications: Notifications;
  /**
   * Those still open, kept so that `dispose` can end them.
   */
  readonly #subscriptions = new Set<Pick<ContractSubscription, 'unsubscribe'>>();
  #isDisposed = false;

  constructor(
    contractId: string,
    version: number,
    transport: IContractTransport,
    { dataContextId, providerPackageId }: ContractConsumerOptions,
  ) {
    // The fields are picked by name, so the extra ones of a wider options object do not reach a
    // call.
    this.#target = { contractId, version };
    if (dataContextId) this.#target.dataContextId = dataContextId;
    if (providerPackageId) this.#target.providerPackageId = providerPackageId;
    this.#transport = transport;
    // Takes a share in the transport's one listener, which `dispose` has to give back.
    this.#notifications = shareNotifications(transport);
  }

  tool(name: string): ConsumerTool {
    return (...args) => this.#call({ member: 'tool', name }, 'run', args);
  }

  table(name: string): ConsumerTable {
    const members = lazyMembers((method) =>
      method === 'dataChanged'
        ? this.tableEvent(name)
        : (...args: unknown[]) => this.callTable(name, method, args),
    );
    return members as ConsumerTable;
  }

  callTable(name: string, method: string, args: unknown[]): Promise<unknown> {
    return this.#call({ member: 'table', name }, method, args);
  }

  tableEvent(name: string): ConsumerEvent {
    const address = { member: 'table', name, event: 'dataChanged' } as const;
    return { subscribe: (handler) => this.#subscribe(address, handler) };
  }

  event(name: string): ConsumerEvent {
    return { subscribe: (handler) => this.#subscribe({ member: 'event', name }, handler) };
  }

  /** `follow` hears each notification and the first load, also when they change nothing here. */
  observable(
    name: string,
    isWritable: boolean,
    queueWrite: (write: () => Promise<unknown>) => void,
    follow?: (value: unknown) => void,
  ): ObservableMember {
    const address = { member: 'observable', name } as const;
    // Local writes and notifications both count. An answer is used only if the count is still the
    // expected one: when a refresh asks at 2 and a notification makes it 3, the answer is dropped.
    let changeCount = 0;
    const { accessor, apply } = mirroredObservable(
      () => {
        this.#assertLive();
        if (!isWritable) throw new Error(`Observable '${name}' is read-only`);
      },
      (value) => {
        // `notifySubscribers` gets here without the writable check, so on a read-only or disposed
        // observable it announces locally and sends nothing.
        if (this.#isDisposed || !isWritable) return;
        changeCount++;
        queueWrite(() => this.setObservable(name, value));
      },
    );
    const take = (value: unknown) => {
      apply(value);
      follow?.(value);
    };
    /** Asks the provider for the value, unless a change arrives before the answer does: that is newer. */
    const load = async (expectedCount: number, use: typeof take, failureText: string) => {
      if (this.#isDisposed) return;
      try {
        const value = await this.#call(address, 'get', []);
        // Checked after the await, because both can change while the answer is on its way.
        if (!this.#isDisposed && changeCount === expectedCount) use(value);
      } catch (error) {
        console.error(failureText, error);
      }
    };

    const { ready } = this.#subscribe(address, (value) => {
      changeCount++;
      take(value);
    });
    // The first load expects 0, not the count at its start, so any change since creation beats it.
    // It also runs after a refused subscription: the value can then be read but does not follow
    // the provider.
    return {
      observable: accessor,
      ready,
      loaded: ready.then(() => load(0, take, 'Contract observable initial get failed')),
      refresh: () => load(changeCount, apply, 'Contract observable get failed'),
    };
  }

  /** Answers the provider's value after the write. */
  setObservable(name: string, value: unknown): Promise<unknown> {
    return this.#call({ member: 'observable', name }, 'set', [value]);
  }

  /** Calls already sent settle as the provider answers. */
  dispose(): void {
    // A second release would take away the share of another consumer on the same transport.
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    // Each unsubscribe deletes from the set that is being walked, which a JavaScript Set allows.
    for (const subscription of this.#subscriptions) subscription.unsubscribe();
    releaseNotifications(this.#transport);
  }

  #subscribe(address: MemberAddress, handler: (value: unknown) => unknown): ContractSubscription {
    this.#assertLive();
    const subscriptionId = newid();
    // Goes past the live check in `#call`, since disposal itself has to send unsubscribes. Being
    // async, it turns a throw of the transport into a rejection.
    const send = async (operation: string) =>
      this.#send({ ...this.#target, ...address, operation, args: [], subscriptionId });
    const { handlersById } = this.#notifications;
    // Deleting from the map answers true only the first time, which keeps an unsubscribe from
    // being sent twice.
    const end = () => {
      this.#subscriptions.delete(subscription);
      return handlersById.delete(subscriptionId);
    };
    const unsubscribe = () => {
      if (!end()) return false;
      // Waits for the provider's answer: after a refusal there is nothing to end, and an accepted
      // subscription must not be overtaken by its own unsubscribe.
      ready
        .then((isAccepted) => isAccepted && send('unsubscribe'))
        .catch((error) => console.error('Contract unsubscribe failed', error));
      return true;
    };

    // The handler is entered before the call, since a notification can overtake the reply.
    handlersById.set(subscriptionId, handler);
    const subscription = { unsubscribe };
    this.#subscriptions.add(subscription);
    const ready = send('subscribe').then(
      () => true,
      (error) => {
        // Takes the refused handler out, so that a later `unsubscribe` answers false and sends
        // nothing.
        end();
        console.error('Contract subscribe failed', error);
        return false;
      },
    );
    return { ready, unsubscribe };
  }

  /**
   * Async, so that a call after disposal rejects, where `#subscribe` throws at once.
   */
  async #call({ member, name }: MemberAddress, operation: string, args: unknown[]) {
    this.#assertLive();
    return this.#send({ member, name, operation, args, ...this.#target });
  }

  #send(call: ContractCall): Promise<unknown> {
    return this.#transport.emit(CONTRACT_REQUEST_CHANNEL, call);
  }

  #assertLive(): void {
    if (!this.#isDisposed) return;
    const { contractId, version } = this.#target;
    throw new Error(`Contract consumer ${contractId} v${version} is disposed`);
  }
}
