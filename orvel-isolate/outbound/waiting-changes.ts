import { recordIdOf } from '../../sdk/orm/record-id';
import type { DataChangedEvent } from '../../sdk/orm/types';
import type { IsolatedPackageTable } from '../../sdk/package-runtime/artifact/types';
import type { IsolatedPackageTableGateway } from '../../sdk/package-runtime/gateways/types';

/** Rows beyond these are read once it is their turn: after a large import, all of it would lie in memory. */
const MAX_KEPT_ROWS = 1000;

interface Waiting extends Omit<DataChangedEvent, 'dataObject'> {
  recordId: string;
  dataObject?: DataChangedEvent['dataObject'];
}

/** Follows a package's table, and keeps each change that its watcher has yet to hear, in their order. */
export class WaitingChanges {
  /** Fails if the table cannot be followed. */
  readonly whenLive: Promise<unknown>;
  /** Called after each change. */
  onChange?: () => void;
  readonly #subscription: Promise<() => void>;
  readonly #changesByNumber = new Map<number, Waiting>();
  #lastNumber = 0;
  /** Goes on from one to the next: a new one would pass by all that were taken before, again and again. */
  #changes = this.#changesByNumber.entries();

  constructor(
    gateway: IsolatedPackageTableGateway,
    packageId: string,
    { name: tableName, primaryKeyName }: IsolatedPackageTable,
  ) {
    this.#subscription = gateway.subscribe({ packageId, tableName }, 'dataChanged', (change) => {
      const { op, source, dataObject } = change;
      const isKept = op === 'delete' || this.size < MAX_KEPT_ROWS;
      const recordId = recordIdOf(dataObject, primaryKeyName);
      this.#changesByNumber.set(++this.#lastNumber, {
        op,
        source,
        recordId,
        dataObject: isKept ? dataObject : undefined,
      });
      this.onChange?.();
    });
    this.whenLive = this.#subscription;
  }

  get size(): number {
    return this.#changesByNumber.size;
  }

  takeFirst(): Waiting | undefined {
    let next = this.#changes.next();
    if (next.done) {
      this.#changes = this.#changesByNumber.entries(); // the earlier one has ended for good
      next = this.#changes.next();
    }
    if (next.done) return undefined;
    const [number, change] = next.value;
    this.#changesByNumber.delete(number);
    return change;
  }

  end(): void {
    this.#subscription.then((stop) => stop()).catch(() => {}); // `whenLive` has told of it
    this.#changesByNumber.clear();
  }
}
