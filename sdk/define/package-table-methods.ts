/*
 * Turns a single `call` function into typed table methods. Each method hands its operation and
 * arguments to `send`, which copies them into plain data before the call and casts the answer
 * without checking it. The reading methods then replace an empty answer with undefined, an empty
 * list or 0.
 */
import type { DataFilter, QueryOptions, Row } from '../orm/types';
import { type IsolatedSaveOptions, isolatedTableArgs } from './isolated-table-args';
import { snapshotPackageValue } from './snapshot-package-value';

export interface PackageTableMethods<T = Row> {
  get(id: string): Promise<T | undefined>;
  list(filter?: DataFilter, options?: QueryOptions): Promise<T[]>;
  count(filter?: DataFilter): Promise<number>;
  findOne(filter?: DataFilter): Promise<T | undefined>;
  save(row: T, options?: IsolatedSaveOptions): Promise<T>;
  delete(idOrRow: string | T): Promise<void>;
}

const FILTER_OPERATIONS = new Set(['list', 'count', 'findOne']);

/** A table on the other side of `call`. That its rows are of type `T` is the caller's word. */
export function packageTableMethods<T = Row>(
  call: (operation: string, args: unknown[]) => unknown,
): PackageTableMethods<T> {
  // Being async, this turns a refused argument into a rejected promise instead of a throw at the
  // caller.
  const send = async <Answer>(operation: string, args: unknown[]) =>
    (await call(operation, bridgeTableArgs(operation, args))) as Answer;
  return {
    get: async (id) => (await send<T | null>('get', [id])) ?? undefined,
    async list(filter = {}, options = {}) {
      const rows = await send('list', [filter, options]);
      return Array.isArray(rows) ? rows : [];
    },
    count: async (filter = {}) => Number(await send('count', [filter])),
    findOne: async (filter = {}) => (await send<T | null>('findOne', [filter])) ?? undefined,
    save: (row, options) => send<T>('save', isolatedTableArgs('save', [row, options])),
    async delete(idOrRow) {
      await send('delete', [idOrRow]);
    },
  };
}

/** A filter keeps a missing value as null: left out, the condition would match every row. */
export function bridgeTableArgs(operation: string, args: readonly unknown[]): unknown[] {
  // Only the first argument can be a filter: `list({ owner: undefined }, { page: undefined })`
  // sends `[{ owner: null }, {}]`.
  return args.map((argument, index) =>
    snapshotPackageValue(argument, {
      undefinedFieldsAsNull: index === 0 && FILTER_OPERATIONS.has(operation),
    }),
  );
}
