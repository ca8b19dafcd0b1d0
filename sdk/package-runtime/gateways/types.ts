import type { PersistentVarScope } from '../../data/settings/names';
import type { DataChangedEvent, Field, Row, TableIndex } from '../../orm/types';

/** The table methods that package code may call. Every other name is refused. */
export const ISOLATED_CONTRACT_TABLE_OPERATIONS = [
  'get',
  'list',
  'count',
  'findOne',
  'save',
  'insert',
  'update',
  'delete',
] as const;
export type IsolatedTableOperation = (typeof ISOLATED_CONTRACT_TABLE_OPERATIONS)[number];

export const ISOLATED_CONTRACT_TABLE_EVENTS = ['dataChanged'] as const;

export function isIsolatedTableOperation(name: unknown): name is IsolatedTableOperation {
  return ISOLATED_CONTRACT_TABLE_OPERATIONS.some((operation) => operation === name);
}

export function savesRow(operation: string): boolean {
  return operation === 'save' || operation === 'insert' || operation === 'update';
}

export interface IsolatedTableRef {
  packageId: string;
  tableName: string;
}

export interface IsolatedTableDeclaration extends IsolatedTableRef {
  description?: string;
  primaryKeyName: string;
  fields: readonly Field[];
  /** 1 when absent. */
  versionNumber?: number;
  localOnly?: boolean;
  indexes?: readonly TableIndex[];
  signedBy?: string;
  signedKey?: string[];
}

/** How to take a build's tables. They replace those of the build before it. */
export interface BuildOptions {
  /** The author is still working on the build, and can mend what the tables' rows would lose. */
  isDraft: boolean;
}

/** A package's way to its own tables. Whatever it answers is a copy made of plain data. */
export interface IsolatedPackageTableGateway {
  register(declaration: IsolatedTableDeclaration): Promise<void>;
  /**
   * All or nothing. `onStaged` runs once the definitions are accepted and before they take effect,
   * and its failure undoes them. Table calls wait for it, so it must not wait for one.
   */
  registerBatch(
    declarations: readonly IsolatedTableDeclaration[],
    onStaged?: () => unknown,
    options?: BuildOptions,
  ): Promise<void>;
  get(table: IsolatedTableRef, id: string): Promise<Row | undefined>;
  save(table: IsolatedTableRef, record: unknown): Promise<Row>;
  /** Refuses a name that is no open operation, and drops the save options that are the host's. */
  call(table: IsolatedTableRef, operation: string, args: unknown[]): Promise<unknown>;
  /** Answers, once the subscription is live, the function that ends it. */
  subscribe(
    table: IsolatedTableRef,
    event: string,
    callback: (change: DataChangedEvent) => void,
  ): Promise<() => void>;
}

export interface IsolatedPersistentVarRef {
  packageId: string;
  scope: PersistentVarScope;
  name: string;
}

/** A package's way to its own settings, the secret ones excepted. */
export interface IsolatedPackagePersistentVarGateway {
  get(ref: IsolatedPersistentVarRef): Promise<unknown>;
  /** Answers the value once it is stored. */
  set(ref: IsolatedPersistentVarRef, value: unknown): Promise<unknown>;
  /** Answers, once the subscription is live, the function that ends it. */
  subscribe(ref: IsolatedPersistentVarRef, callback: (value: unknown) => void): Promise<() => void>;
}
