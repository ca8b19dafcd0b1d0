import type { DataChangedEvent } from '../../sdk/orm/types';

/** Without the row, which is read once it is its turn: after a large import, all of it would lie in memory. */
type Waiting = Omit<DataChangedEvent, 'dataObject'> & Partial<Pick<DataChangedEvent, 'dataObject'>>;

/** What a watcher of a table has yet to hear: one change for each record, in the order of the first. */
export class WaitingChanges {
  readonly #changesById = new Map<string, Waiting>();

  get size(): number {
    return this.#changesById.size;
  }

  add(recordId: string, { op, source, dataObject }: DataChangedEvent): void {
    const earlierOp = this.#changesById.get(recordId)?.op;
    if (earlierOp === 'insert' && op === 'delete') this.#changesById.delete(recordId);
    else if (op === 'delete') this.#changesById.set(recordId, { op, source, dataObject });
    else {
      const isKnown = earlierOp === 'update' || earlierOp === 'delete';
      this.#changesById.set(recordId, { op: isKnown ? 'update' : (earlierOp ?? op), source });
    }
  }

  clear(): void {
    this.#changesById.clear();
  }

  takeFirst(): [recordId: string, change: Waiting] | undefined {
    const [first] = this.#changesById;
    if (first) this.#changesById.delete(first[0]);
    return first;
  }
}
