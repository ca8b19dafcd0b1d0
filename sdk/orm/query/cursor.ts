/*
 * Builds cursors that give records one at a time, with null for the end, from one source or from
 * several that are joined or merged in order. `Cursor` forwards to the cursor it wraps and adds
 * chaining and iteration. Reading from a source is left to `ReadAheadCursor`, while joined,
 * merged, mapped and filtered cursors are made by `cursorOver`, which holds the current value. A
 * derived cursor pulls from the one it was made of, so reading that one directly takes records
 * away from it.
 */
import type { CursorOptions, DataFilter, ICursor, ListSource } from '../types';
import { ReadAheadCursor } from './cursor-paging';
import { sortLikeSQL, totalOrder } from './sort-order';

/** Walks records one at a time, by `next` or `for await`. Meant for one reader. */
export class Cursor<T> implements ICursor<T>, AsyncIterable<T> {
  readonly #cursor: ICursor<T>;

  constructor(cursor: ICursor<T>) {
    this.#cursor = cursor;
  }

  static from<T>(cursor: ICursor<T>): Cursor<T> {
    return new Cursor(cursor);
  }

  static fromDataSource<T extends object>(
    source: ListSource<T>,
    filter?: DataFilter,
    options?: CursorOptions<T>,
  ): Cursor<T> {
    return dataSourceCursor(source, filter, options);
  }

  static fromDataSources<T extends object>(
    sources: readonly ListSource<T>[],
    filter?: DataFilter,
    options?: CursorOptions<T>,
  ): Cursor<T> {
    return queryMerge(sources, filter, options);
  }

  static union<T>(...cursors: ICursor<T>[]): Cursor<T> {
    return cursorUnion(cursors);
  }

  get value(): T | null {
    return this.#cursor.value;
  }

  next(skipPast?: T): Promise<T | null> {
    return this.#cursor.next(skipPast);
  }

  union(...others: ICursor<T>[]): Cursor<T> {
    return cursorUnion([this, ...others]);
  }

  map<Mapped>(convert: (record: T) => Mapped | Promise<Mapped>): Cursor<Mapped> {
    return cursorMap(this, convert);
  }

  filter(predicate: (record: T) => unknown): Cursor<T> {
    return cursorFilter(this, predicate);
  }

  [Symbol.asyncIterator](): AsyncIterator<T> {
    return iteratorOf(this.#cursor);
  }
}

/** Makes the cursor itself fit for `for await`. */
export function iterableCursor<T>(cursor: ICursor<T>): ICursor<T> & AsyncIterable<T> {
  return Object.assign(cursor, { [Symbol.asyncIterator]: () => iteratorOf(cursor) });
}

/** A record given to its `next` restarts it right after that record. */
export function dataSourceCursor<T extends object>(
  source: ListSource<T>,
  filter?: DataFilter,
  options: CursorOptions<T> = {},
): Cursor<T> {
  return new Cursor(new ReadAheadCursor(source, filter, options));
}

export async function dataSourceCount<T extends object>(
  source: ListSource<T>,
  filter?: DataFilter,
): Promise<number> {
  if (source.count) return source.count(filter);
  console.warn('count is not supported by upstream data-source, falling back to cursor');
  const cursor = dataSourceCursor(source, filter);
  let count = 0;
  while (await cursor.next()) count++;
  return count;
}

export function cursorUnion<T>(cursors: readonly ICursor<T>[]): Cursor<T> {
  // Outlives the calls, so that a cursor that has ended isn't asked again.
  let current = 0;
  return cursorOver(async (skipPast) => {
    for (; current < cursors.length; current++) {
      const record = await cursors[current]!.next(skipPast);
      if (record !== null) return record;
    }
    return null;
  });
}

/** The records of all sources in one order; of equal ones, that of the earlier source first. */
export function queryMerge<T extends object>(
  sources: readonly ListSource<T>[],
  filter?: DataFilter,
  options: CursorOptions<T> = {},
): Cursor<T> {
  // Without a source there is no primary key to sort by; a union of nothing ends at once.
  if (!sources[0]) return cursorUnion([]);
  const sortBy = totalOrder(options.sortBy, sources[0].primaryKeyName);
  // Each cursor must give its records in the order that the merge compares by, so the sources need
  // the same primary key name as the first.
  const cursors = sources.map((source) => dataSourceCursor(source, filter, options));
  let start: Promise<unknown> | undefined;
  return cursorOver(async (skipPast) => {
    // Sets each cursor on its first record, once, as the comparison below looks at `value`.
    start ??= Promise.all(cursors.map((cursor) => cursor.next(skipPast)));
    await start;
    // Heads 3, 1, 1 make the second cursor the leader, as the strict `<` keeps the earlier of two
    // equals. An ended cursor holds null and can't take the lead from another; when all have
    // ended, null comes out and ends the merge.
    const leader = cursors.reduce((best, cursor) =>
      cursor.value && (!best.value || sortLikeSQL(sortBy, cursor.value, best.value) < 0)
        ? cursor
        : best,
    );
    // Taken before `next`, which replaces `value`.
    const record = leader.value;
    await leader.next();
    return record;
  });
}

export function cursorMap<T, Mapped>(
  cursor: ICursor<T>,
  convert: (record: T) => Mapped | Promise<Mapped>,
): Cursor<Mapped> {
  return cursorOver<Mapped>(async (skipPast) => {
    if (skipPast !== undefined) {
      throw new Error(
        'skipPast is not supported for cursorMap since the mapped cursor has a different type than the source cursor',
      );
    }
    const record = await cursor.next();
    // A `convert` that gives null ends the mapped cursor for good, as `cursorOver` takes null for
    // the end.
    return record === null ? null : convert(record);
  });
}

export function cursorFilter<T>(cursor: ICursor<T>, predicate: (record: T) => unknown): Cursor<T> {
  return cursorOver(async (skipPast) => {
    if (skipPast !== undefined) {
      throw new Error(
        'skipPast is not supported for cursorFilter since filtering changes the cursor iteration order',
      );
    }
    for (;;) {
      const record = await cursor.next();
      // The predicate may answer with a promise, which without `await` would be truthy and let the
      // record pass.
      if (record === null || (await predicate(record))) return record;
    }
  });
}

/** A cursor over whatever `produce` gives until its first null. */
export function cursorOver<T>(produce: (skipPast?: T) => Promise<T | null>): Cursor<T> {
  let value: T | null = null;
  let hasEnded = false;
  return new Cursor({
    // A getter, so that readers see the current record and not the null it began with.
    get value() {
      return value;
    },
    async next(skipPast) {
      // If `produce` fails, `value` and `hasEnded` stay as they were, and the next call tries
      // again.
      if (!hasEnded) value = await produce(skipPast);
      hasEnded = value === null;
      return value;
    },
  });
}

/**
 * Has no `return`, so leaving a loop early keeps the cursor where it stands, and another loop goes
 * on from there.
 */
function iteratorOf<T>(cursor: ICursor<T>): AsyncIterator<T> {
  return {
    next: () =>
      cursor
        .next()
        .then((value) =>
          value === null ? { done: true, value: undefined } : { done: false, value },
        ),
  };
}
