import type { DataChangedEvent } from '../../sdk/orm/types';
import type { IsolatedPackageTableGateway } from '../../sdk/package-runtime/gateways/types';

type Listener = (change: DataChangedEvent) => void;

interface EarlyWatch {
  readonly waiting: DataChangedEvent[];
  listener?: Listener;
  readonly end: Promise<() => void>;
}

/** A night's changes of a busy table. Of more than these, the latest stay. */
const MOST_WAITING = 10_000;

/**
 * Follows a package's tables from its installation on. At a start of the host, what others have written
 * meanwhile arrives before the package's worker runs, and its start hooks would watch too late to hear of it.
 */
export class EarlyChanges {
  readonly #watchesByTableName = new Map<string, EarlyWatch>();

  constructor(
    gateway: IsolatedPackageTableGateway,
    packageId: string,
    tableNames: readonly string[],
  ) {
    for (const tableName of tableNames) {
      const waiting: DataChangedEvent[] = [];
      const hear: Listener = (change) => {
        if (watch.listener) return watch.listener(change);
        waiting.push(change);
        if (waiting.length > MOST_WAITING) waiting.shift();
      };
      const end = gateway.subscribe({ packageId, tableName }, 'dataChanged', hear);
      const watch: EarlyWatch = { waiting, end };
      end.catch(() => this.#watchesByTableName.delete(tableName)); // a watch of its own says why
      this.#watchesByTableName.set(tableName, watch);
    }
  }

  /** Hands over what has waited, and whatever follows. Nothing once somebody else has it. */
  take(tableName: string, listener: Listener): Promise<() => void> | undefined {
    const watch = this.#watchesByTableName.get(tableName);
    if (!watch) return undefined;
    this.#watchesByTableName.delete(tableName);
    watch.listener = listener;
    for (const change of watch.waiting.splice(0)) listener(change);
    return watch.end;
  }

  /** Once the start hooks are over, nobody will ask for the rest. */
  dispose(): void {
    for (const { end } of this.#watchesByTableName.values()) {
      end.then((stop) => stop()).catch(() => {});
    }
    this.#watchesByTableName.clear();
  }
}
