/*
 * Keeps the process's one user context and the factory for package loaders, and settles which
 * store is meant when a caller names none. Asynchronous getters may be called before start-up and
 * wait for `setUserContext`; the synchronous ones return undefined or throw until then.
 */
import type { TableContainer } from '../orm/table/container';
import type { Table } from '../orm/table/table';
import { deferred } from '../util/deferred';
import { platform } from '../util/platform';
import type { DataContext } from './data-context';
import type { PackageLoaderFactory } from './types';
import type { UserContext } from './user-context';

let current: UserContext | undefined;
const { promise: firstUserContext, resolve: releaseEarlyCallers } = deferred<UserContext>();

/** The process's user context, once it has been set and has finished starting. */
export function getUserContext(): Promise<UserContext> {
  // Early callers wait twice: for a context to be set, then for its loading.
  return current?.loadingPromise ?? firstUserContext.then((first) => first.loadingPromise);
}

/**
 * Does not wait, so the context may still be loading.
 */
export function peekUserContext(): UserContext | undefined {
  return current;
}

export function setUserContext(userContext: UserContext): void {
  const { window } = platform;
  // Only a window may replace its context; elsewhere a second call throws and the first context
  // stays.
  if (current && !window) {
    throw new Error('Cannot set user context again after it has already been set');
  }
  current = userContext;
  if (window) Object.assign(window, { userContext });
  // A promise settles once, so on a replacement this does nothing: whoever waited gets the first
  // context.
  releaseEarlyCallers(userContext);
}

export function myUserId(): string {
  if (!current) throw new Error('myUserId called before userContext singleton was initialized');
  return current.userId;
}

export async function getDefaultDataContext(): Promise<DataContext> {
  return (await getUserContext()).defaultDataContext();
}

/** The given data context, else the active one. */
export function resolveDataContext(dataContext?: DataContext): DataContext {
  // Called without an argument, `defaultDataContext` reads the active store; with one, as in
  // `DataContext.setAsDefault`, it sets it.
  const resolved = dataContext ?? current?.defaultDataContext();
  if (!resolved) throw new Error('dataContext not provided and user context singleton not yet set');
  return resolved;
}

export function getTableContainer(dataContext?: DataContext): TableContainer {
  return resolveDataContext(dataContext).tableContainer;
}

/** Every table of the active store, by full name. */
export function getAllTables(): Record<string, Table> {
  const tables = getTableContainer().getAllTables();
  return Object.fromEntries(tables.map((table) => [table.tableName, table]));
}

export async function dataContextOfTable(
  table: Pick<Table, 'dataContext' | 'groupId'>,
): Promise<DataContext> {
  // A table that already has its store is answered without waiting for the user context.
  return table.dataContext ?? (await getUserContext()).getDataContext(table.groupId);
}

/**
 * Each `DataContext` reads this once, in its constructor. One that is built before the factory is
 * set stays without a package loader.
 */
let packageLoaderFactory: PackageLoaderFactory | undefined;

/** The package loader stands on the contexts, and gives itself here before the first is built. */
export function setPackageLoaderFactory(factory: PackageLoaderFactory): void {
  packageLoaderFactory = factory;
}

export function getPackageLoaderFactory(): PackageLoaderFactory | undefined {
  return packageLoaderFactory;
}
