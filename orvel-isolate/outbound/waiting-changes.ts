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
  /** Fails if the table cannot be followed. Gives what ends that. */
  readonly whenLive: Promise<() => void>;
  onChange?: () => void;
  readonly #waiting = new Set<Waiting>();

  constructor(
    gateway: IsolatedPackageTableGateway,
    packageId: string,
    { name: tableName, primaryKeyName }: IsolatedPackageTable,
  ) {
    this.whenLive = gateway.subscribe({ packageId, tableName }, 'dataChanged', (change) => {
      const { op, source, dataObject } = change;
      const isKept = op === 'delete' || this.size < MAX_KEPT_ROWS;
      const recordId = recordIdOf(dataObject, primaryKeyName);
      this.#waiting.add({ op, source, recordId, dataObject: isKept ? dataObject : undefined });
      this.onChange?.();
    });
  }

  get size(): number {
    return this.#waiting.size;
  }

  /** Takes out one change after the other, also those that come meanwhile. */
  *takeAll(): Iterable<Waiting> {
    for (const change of this.#waiting) {
      this.#waiting.delete(change);
      yield change;
    }
  }

  end(): void {
    this.whenLive.then((stop) => stop()).catch(() => {}); // whoever watches is told
    this.#waiting.clear();
  }
}
