import type { Caller } from '../../sdk/contracts/types';
import type { Row } from '../../sdk/orm/types';
import { errorMessage } from '../../sdk/util/errors';
import type { IsolateLimits } from '../limits';
import type { WorkerProcess } from '../process/worker-process';
import type { WaitingChanges } from './waiting-changes';

/** Invokes the subscription's handler in the worker. It never fails: a failure is logged. */
export type Deliver = (value: unknown, caller?: Caller) => Promise<void>;

/** Begins a subscription, and answers what ends it once it is live. */
type Begin = (deliver: Deliver) => Promise<() => void>;

interface TableWatch {
  /** Called once, by the first who watches. */
  follow(): WaitingChanges;
  read(recordId: string): Promise<Row | undefined>;
}

/** The subscriptions and watches of one worker, by the name of the handler that each feeds. */
export class Deliveries {
  readonly #worker: WorkerProcess;
  readonly #limits: IsolateLimits;
  readonly #endersByName = new Map<string, Promise<() => void>>();
  #isDisposed = false;

  constructor(worker: WorkerProcess, limits: IsolateLimits) {
    this.#worker = worker;
    this.#limits = limits;
  }

  /** Resolves once the subscription is live. Asking for one again changes nothing. */
  async begin(handlerName: string, begin: Begin): Promise<void> {
    if (this.#isDisposed) throw new Error('The package is stopping');
    const ender = this.#endersByName.get(handlerName) ?? this.#open(handlerName, begin);
    try {
      await ender;
    } catch (error) {
      if (this.#endersByName.get(handlerName) === ender) this.#endersByName.delete(handlerName);
      throw error;
    }
  }

  /** Begins a watch of a table. Each change waits until the one before it has been handled. */
  beginInOrder(handlerName: string, { follow, read }: TableWatch): Promise<void> {
    return this.begin(handlerName, async (deliver) => {
      const changes = follow();
      let isDelivering = false;
      async function deliverAll(): Promise<void> {
        isDelivering = true;
        for (const { op, source, recordId, dataObject: kept } of changes.takeAll()) {
          const dataObject = kept ?? (await read(recordId).catch(() => undefined));
          if (dataObject) await deliver({ op, source, dataObject }); // else its delete comes later
        }
        isDelivering = false;
      }
      changes.onChange = () => {
        if (changes.size > this.#limits.maxWaitingChanges) {
          this.#worker.kill('The package fell too far behind the changes that it watches');
        }
        if (!isDelivering) void deliverAll();
      };
      changes.onChange(); // some may have waited for the watcher
      await changes.whenLive;
      return () => changes.end();
    });
  }

  end(handlerName: string): void {
    const ender = this.#endersByName.get(handlerName);
    this.#endersByName.delete(handlerName);
    ender?.then((end) => end()).catch(() => {}); // one that never began has told its caller
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const handlerName of this.#endersByName.keys()) this.end(handlerName);
  }

  #open(handlerName: string, begin: Begin): Promise<() => void> {
    const { maxSubscriptions } = this.#limits;
    if (this.#endersByName.size >= maxSubscriptions) {
      throw new Error(`A package may hold at most ${maxSubscriptions} subscriptions and watches`);
    }
    const isLive = () => this.#endersByName.get(handlerName) === ender;
    const deliver: Deliver = async (value, caller) => {
      try {
        if (isLive()) await this.#worker.invoke(handlerName, value, { label: 'Delivery', caller });
      } catch (error) {
        if (isLive())
          this.#worker.report(`Delivery to ${handlerName} failed: ${errorMessage(error)}`);
      }
    };
    const ender = Promise.resolve(deliver).then(begin);
    this.#endersByName.set(handlerName, ender);
    return ender;
  }
}
