import { getUserContext } from '../../context/current';
import { onAbort, unlessAborted } from '../../util/abort';
import { processSlot } from '../../util/process-slot';
import { type ContractConsumerMembers, createContractConsumerMembers } from '../consumer/members';
import type { ContractVersion, IContractTransport } from '../types';
import {
  getHostContractTransport,
  HOST_TRANSPORT_TIMEOUT_MS,
  subscribeHostContractTransport,
  waitForHostContractTransport,
} from './host-transport';

export type DataContextIdSupplier = () => string | undefined | Promise<string | undefined>;

export interface HostContractOptions {
  providerPackageId?: string;
  /** How long a call or a write waits for the host. Subscriptions wait without limit. */
  timeoutMs?: number;
  /** Asked once for each transport. */
  dataContextId?: DataContextIdSupplier;
}

export interface HostConnection {
  members: ContractConsumerMembers;
  /** Aborts when the transport changes or the link is disposed. */
  signal: AbortSignal;
}

/** The time between two changes of the transport, and what is valid for just as long. */
interface Period {
  end: AbortController;
  dataContextId?: Promise<string | undefined>;
  connection?: HostConnection;
}

/** What has to be made again on each new connection. */
export interface Durable {
  renew(): void;
  /** Does not wait for the next attempt. */
  renewIfRefused(): void;
  end(): void;
}

const defaultDataContextId = processSlot<DataContextIdSupplier>(
  '@orvel-app/orvel-sdk/default-host-data-context-id',
);

/** Chooses the store of calls that name none. When absent, that is the active group's, or else the personal one. */
export function setDefaultHostDataContextId(supplier?: DataContextIdSupplier): void {
  defaultDataContextId.set(supplier);
}

/** One contract version's way to the host, over whichever transport is the current one. */
export class HostContractLink {
  readonly durables = new Set<Durable>();

  readonly #contract: ContractVersion;
  readonly #options: HostContractOptions;
  readonly #disposal = new AbortController();
  #period: Period = { end: new AbortController() };
  #stopWatching?: () => void;
  /** Whether the last call failed, as each does while the provider is missing. */
  #isFailing = false;

  constructor(contract: ContractVersion, options: HostContractOptions) {
    this.#contract = contract;
    this.#options = options;
  }

  get disposed(): AbortSignal {
    return this.#disposal.signal;
  }

  /** Aborts with the next change of the transport. */
  get changed(): AbortSignal {
    return this.#period.end.signal;
  }

  /** One call on the current connection. Once sent it is never sent again: it may have run. */
  async call<Result>(send: (members: ContractConsumerMembers) => Promise<Result>): Promise<Result> {
    for (;;) {
      const { members, signal } = await this.connectInTime();
      if (!signal.aborted) return this.#follow(whileConnected(signal, () => send(members)));
    }
  }

  /** An answer after a failure tells that the provider has come, also for subscriptions that it had to refuse. */
  async #follow<Result>(reply: Promise<Result>): Promise<Result> {
    try {
      const result = await reply;
      if (this.#isFailing) for (const durable of this.durables) durable.renewIfRefused();
      this.#isFailing = false;
      return result;
    } catch (error) {
      this.#isFailing = true;
      throw error;
    }
  }

  connectInTime(signal = this.disposed): Promise<HostConnection> {
    return this.connect(signal, this.#options.timeoutMs ?? HOST_TRANSPORT_TIMEOUT_MS);
  }

  async connect(signal: AbortSignal, timeoutMs?: number): Promise<HostConnection> {
    for (;;) {
      this.disposed.throwIfAborted();
      signal.throwIfAborted();
      if (this.#period.connection) return this.#period.connection;
      this.#stopWatching ??= subscribeHostContractTransport(() => this.#startOver(), {
        emitCurrent: false,
      });

      const transport = await waitForHostContractTransport({ timeoutMs, signal });
      this.disposed.throwIfAborted();
      if (transport === getHostContractTransport()) await this.#open(transport, signal);
    }
  }

  dispose(reason = new Error(`Host contract ${this.#label()} is disposed`)): void {
    if (this.disposed.aborted) return;
    this.#disposal.abort(reason);
    this.#period.end.abort(reason);
    for (const durable of this.durables) durable.end();
    this.#stopWatching?.();
    this.#period.connection?.members.dispose();
  }

  /** Leaves a connection in the period, unless the period ends first. */
  async #open(transport: IContractTransport, signal: AbortSignal): Promise<void> {
    const period = this.#period;
    const ended = period.end.signal;
    period.dataContextId ??= this.#findDataContextId().catch((error) => {
      period.dataContextId = undefined;
      throw error;
    });
    const dataContextId = await unlessAborted(period.dataContextId, ended, signal).catch(
      (error) => {
        if (!ended.aborted) throw error;
        return undefined;
      },
    );
    if (ended.aborted) return;

    const { contractId, version } = this.#contract;
    const options = { dataContextId, providerPackageId: this.#options.providerPackageId };
    period.connection ??= {
      members: createContractConsumerMembers(contractId, version, transport, options),
      signal: ended,
    };
  }

  async #findDataContextId(): Promise<string | undefined> {
    const supplier = this.#options.dataContextId ?? defaultDataContextId.get();
    if (supplier) return supplier();
    const userContext = await getUserContext();
    return userContext.currentlyActiveGroupId() || userContext.userId;
  }

  #startOver(): void {
    const { end, connection } = this.#period;
    this.#period = { end: new AbortController() };
    end.abort(new Error(`Host connection for ${this.#label()} was lost or replaced`));
    connection?.members.dispose();
    for (const durable of this.durables) durable.renew();
  }

  #label(): string {
    return `${this.#contract.contractId} v${this.#contract.version}`;
  }
}

/** Answers a call's outcome, or fails a turn after its connection ended: a reply on its way in still wins. */
export function whileConnected<Result>(
  signal: AbortSignal,
  send: () => Promise<Result>,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const reply = send();
    const stopWatching = onAbort(signal, () => setTimeout(() => reject(signal.reason), 0));
    reply.then(
      (result) => {
        stopWatching();
        resolve(result);
      },
      (error) => {
        stopWatching();
        // A closing socket fails its calls in words of its own.
        reject(signal.aborted ? signal.reason : error);
      },
    );
  });
}
