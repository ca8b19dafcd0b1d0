import type {
  IsolatedExecutionMode,
  IsolatedNetworkDeclaration,
} from '../../package-runtime/artifact/types';
import type { AppNav } from '../../system/app-nav';
import { type ContractRef, isContractRef } from '../contract-ref';
import type { GuestContext } from '../guest-interface';
import { isImplementedObservable, isPackageObservable } from '../state/observables';
import type { ContractDeclaration } from './contract';
import type { AnyPackageTable } from './table';

export interface PackageSettings {
  packageId: string;
  version: string;
  /** "privileged" runs outside the sandbox, with all the rights of the user. */
  executionMode?: IsolatedExecutionMode;
  /** The hosts that `SystemHttp` may reach for this package. */
  network?: IsolatedNetworkDeclaration;
  /** The package's tiles in the launcher. */
  appNavs?: readonly AppNav[];
}

export interface ConsumeOptions {
  /** The package starts even while nobody provides the contract. */
  optional?: boolean;
  /** The packages that may answer, in order of preference. */
  providerPackageIds?: readonly string[];
  fallbackToDefaultProvider?: boolean;
}

export interface PackageBuilder {
  provides(contract: ContractDeclaration): void;
  /** Takes a contract's reference, or a declaration that has one. */
  consumes(
    contract: ContractRef<unknown> | { ref: ContractRef<unknown> },
    options?: ConsumeOptions,
  ): void;
  /** Tables that only the package's own handlers reach. */
  tables(...tables: AnyPackageTable[]): void;
  /** The place to watch tables and subscribe to events. It has no caller, so it cannot run others' tools. */
  onStart(hook: (ctx: GuestContext) => unknown): void;
  /** Runs the hook when the package is stopped. It has a few seconds, and can no longer reach the host. */
  onStop(hook: () => unknown): void;
}

export interface PackageDefinition extends PackageSettings {
  readonly kind: 'package';
  readonly appNavs: readonly AppNav[];
  readonly provides: ContractDeclaration[];
  readonly consumes: (ConsumeOptions & { ref: ContractRef<unknown> })[];
  /** The private tables and those of the provided contracts, each once. */
  readonly tables: AnyPackageTable[];
  readonly startHooks: ((ctx: GuestContext) => unknown)[];
  readonly stopHooks: (() => unknown)[];
}

/**
 * The package as a whole: the default export of `src/package.ts`.
 *
 * @example
 * export default definePackage({ packageId, version: '0.0.1' }, (pkg) => {
 *   pkg.provides(listContract);
 *   pkg.consumes(SystemNotifications);
 * });
 */
export function definePackage(
  settings: PackageSettings,
  declare?: (pkg: PackageBuilder) => void,
): PackageDefinition {
  const definition: PackageDefinition = {
    ...settings,
    kind: 'package',
    appNavs: settings.appNavs ?? [],
    provides: [],
    consumes: [],
    tables: [],
    startHooks: [],
    stopHooks: [],
  };

  function addTables(...tables: AnyPackageTable[]): void {
    for (const table of tables) {
      if (table?.kind !== 'table')
        throw new Error('A table must be the result of defineTable(...)');
      if (!definition.tables.includes(table)) definition.tables.push(table);
    }
  }

  declare?.({
    provides(contract) {
      assertImplemented(contract);
      addTables(...(contract.tables ?? []));
      definition.provides.push(contract);
    },
    consumes(contract, options) {
      const ref = typeof contract === 'function' ? contract : contract?.ref;
      if (!isContractRef(ref)) {
        throw new Error(
          'pkg.consumes takes a contract, or a reference from contractRef(contractId, version)',
        );
      }
      definition.consumes.push({ ...options, ref });
    },
    tables: addTables,
    onStart: (hook) => void definition.startHooks.push(hook),
    onStop: (hook) => void definition.stopHooks.push(hook),
  });
  return definition;
}

function assertImplemented(contract: ContractDeclaration): void {
  if (!contract?.contractId)
    throw new Error('pkg.provides takes the result of defineContract(...)');
  const { name, tools = [], observables = [] } = contract;
  for (const tool of tools) {
    if (tool?.kind !== 'tool')
      throw new Error(`Contract ${name} lists a tool that is not the result of defineTool(...)`);
    if (!tool.run) throw new Error(`Contract ${name}: tool ${tool.definition.name} has no handler`);
  }
  for (const observable of observables.filter(isPackageObservable)) {
    if (!isImplementedObservable(observable)) {
      throw new Error(`Contract ${name}: observable ${observable.definition.name} has no source`);
    }
  }
}
