import { recordIdOf } from '../../sdk/orm/record-id';
import type { DataChangedEvent } from '../../sdk/orm/types';
import type { IsolatedPackageTable } from '../../sdk/package-runtime/artifact/types';
import type { IsolatedPackageTableGateway } from '../../sdk/package-runtime/gateways/types';

/** Without the row, which is read once it is its turn: after a large import, all of it would lie in memory. */
type Waiting = Omit<DataChangedEvent, 'dataObject'> & Partial<Pick<DataChangedEvent, 'dataObject'>>;

/**
 * Follows a package's table, and keeps what its watcher has yet to hear: one change for each record, in the order of
 * the first.
 */
export class WaitingChanges {
  /** Fails if the table cannot be followed. */
  readonly whenLive: Promise<unknown>;
  /** Called after each change. */
  onChange?: () => void;
  readonly #subscription: Promise<() => void>;
  readonly #changesById = new Map<string, Waiting>();
  /** Goes on from one to the next: a new one would pass by all that were taken before, again and again. */
  #entries = this.#changesById.entries();

  constructor(
    gateway: IsolatedPackageTableGateway,
    packageId: string,
    { name: tableName, primaryKeyName }: IsolatedPackageTable,
  ) {
    this.#subscription = gateway.subscribe({ packageId, tableName }, 'dataChanged', (change) => {
      this.#add(recordIdOf(change.dataObject, primaryKeyName), change);
      this.onChange?.();
    });
    this.whenLive = this.#subscription;
  }

  get size(): number {
    return this.#changesById.size;
  }

  takeFirst(): [recordId: string, change: Waiting] | undefined {
    let next = this.#entries.next();
    if (next.done) {
      this.#entries = this.#changesById.entries(); // the earlier one has ended for good
      next = this.#entries.next();
    }
    if (next.done) return undefined;
    this.#changesById.delete(next.value[0]);
    return next.value;
  }

  end(): void {
    this.#subscription.then((stop) => stop()).catch(() => {}); // `whenLive` has told of it
    this.#changesById.clear();
  }

  #add(recordId: string, { op, source, dataObject }: DataChangedEvent): void {
    const earlierOp = this.#changesById.get(recordId)?.op;
    if (earlierOp === 'insert' && op === 'delete') this.#changesById.delete(recordId);
    else if (op === 'delete') this.#changesById.set(recordId, { op, source, dataObject });
    else {
      const isKnown = earlierOp === 'update' || earlierOp === 'delete';
      this.#changesById.set(recordId, { op: isKnown ? 'update' : (earlierOp ?? op), source });
    }
  }
}
