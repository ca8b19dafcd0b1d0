import type { DataChangedEvent, DataOperation } from '../types';

/** A save learns only from the store whether it inserted or updated. */
export type WriteKind = DataOperation | 'save';

interface RecordWrites<T> {
  readonly pending: WriteKind[];
  /** What the chain has reported meanwhile, oldest first. */
  readonly committed: DataChangedEvent<T>[];
}

/** Tells a table's own writes from the others among those that its chain reports. */
export class OwnWrites<T> {
  readonly #writesById = new Map<string, RecordWrites<T>>();

  begin(id: string, kind: WriteKind): void {
    const writes = this.#writesById.get(id);
    if (writes) writes.pending.push(kind);
    else this.#writesById.set(id, { pending: [kind], committed: [] });
  }

  /** Answers whether a write under way may have caused the event, and then keeps that. */
  claim(id: string, event: DataChangedEvent<T>): boolean {
    const writes = this.#writesById.get(id);
    // Events that follow one of ours are kept too, to be reported after it.
    const follows = writes && writes.committed.length > 0;
    if (!follows && !writes?.pending.some((kind) => causes(kind, event.op))) return false;
    writes.committed.push(event);
    return true;
  }

  takeCommitted(id: string, kind?: WriteKind): DataChangedEvent<T> | undefined {
    const committed = this.#writesById.get(id)?.committed ?? [];
    const index = committed.findIndex(({ op }) => kind === undefined || causes(kind, op));
    return index < 0 ? undefined : committed.splice(index, 1)[0];
  }

  /** Ends a write. After a record's last one, answers the events that were claimed but were somebody else's. */
  end(id: string, kind: WriteKind): readonly DataChangedEvent<T>[] {
    const writes = this.#writesById.get(id);
    if (!writes?.pending.includes(kind)) return [];
    writes.pending.splice(writes.pending.indexOf(kind), 1);
    if (writes.pending.length > 0) return [];
    this.#writesById.delete(id);
    return writes.committed;
  }
}

function causes(kind: WriteKind, op: DataOperation): boolean {
  return kind === op || (kind === 'save' && op !== 'delete');
}
