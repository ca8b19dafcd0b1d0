/*
 * Turns a provided contract from a manifest into the public definition that consumers read,
 * building new objects property by property so that only the listed ones get through. A contract's
 * tables carry just a name, so their columns come from the package's own table list, which the
 * caller has to pass along with the contract.
 */
import type { ContractDefinition, ContractTable } from '../../contracts/types';
import { findPackageTable } from './lookups';
import type { IsolatedPackageTable, IsolatedProvidedContract } from './types';

/** The definition that consumers see of a provided contract: no private tools, and nothing of how it is served. */
export function isolatedContractToDefinition(
  contract: IsolatedProvidedContract,
  packageTables: readonly IsolatedPackageTable[] = [],
): ContractDefinition {
  const { contractId, version, tools, tables = [], observables = [], events = [] } = contract;
  // A remote access level of 0 is kept, because only undefined leaves the key out.
  return {
    contractId,
    version,
    name: contract.name,
    description: contract.description ?? '',
    tables: tables.map(({ name }) => contractTable(packageTables, name)),
    tools: tools
      .filter((tool) => !tool.private)
      .map(
        ({ name, usageDescription, inputFields = [], outputFields = [], remoteAccessLevel }) => ({
          name,
          usageDescription,
          inputFields,
          outputFields,
          ...(remoteAccessLevel !== undefined && { remoteAccessLevel }),
        }),
      ),
    observables: observables.map(({ name, description, valueType, value, writable }) => ({
      name,
      description,
      valueType,
      ...(value && { value }),
      writable,
    })),
    events: events.map(({ name, description, payloadFields = [] }) => ({
      name,
      description,
      payloadFields,
    })),
  };
}

/**
 * Throws on a name that isn't in the list, so a contract with tables can't be converted with the
 * default empty list.
 */
function contractTable(tables: readonly IsolatedPackageTable[], name: string): ContractTable {
  const table = findPackageTable(tables, name);
  if (!table) throw new Error(`Contract references undeclared package table "${name}"`);
  const { description = '', primaryKeyName, fields } = table;
  return { name, description, primaryKeyName, fields };
}
