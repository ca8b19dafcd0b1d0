import { useState } from 'react';

export interface IdSet {
  has(id: string): boolean;
  /** Puts an id in or takes it out. When `isIn` is absent, the opposite of what it was. */
  toggle(id: string, isIn?: boolean): void;
}

/** A set of ids as a component's state, such as of the rows that are open, or busy. */
export function useIdSet(initialIds: Iterable<string> = []): IdSet {
  const [ids, setIds] = useState<ReadonlySet<string>>(() => new Set(initialIds));
  return {
    has: (id) => ids.has(id),
    toggle: (id, isIn) =>
      setIds((before) => {
        const after = new Set(before);
        if (isIn ?? !before.has(id)) after.add(id);
        else after.delete(id);
        return after;
      }),
  };
}
