import type { Field, FieldType } from '../../orm/types';
import { orvelSystemPackageId } from '../../system/ids';
import { registerSystemContract } from '../system-contracts';
import type {
  ContractDefinition,
  ContractObservable,
  ContractResolver,
  ContractTool,
} from '../types';

// The words in which the system contracts are declared.

type Declaration = Pick<ContractDefinition, 'name' | 'description'> & Partial<ContractDefinition>;

/** Lists a system contract, and answers the getter that builds its definition on the first call. */
export function declareSystemContract(
  contractId: string,
  version: number,
  declare: () => Declaration,
  resolve?: ContractResolver,
): () => ContractDefinition {
  let definition: ContractDefinition | undefined;
  const getDefinition = () => {
    const members = { tables: [], tools: [], observables: [], events: [] };
    definition ??= { contractId, version, devTag: 'dev', ...members, ...declare() };
    return definition;
  };
  const providerPackageId = orvelSystemPackageId;
  registerSystemContract({ providerPackageId, contractId, version, getDefinition, resolve });
  return getDefinition;
}

/** Makes a getter that answers a new copy each time, which callers may change. */
export function freshCopies(getDefinition: () => ContractDefinition): () => ContractDefinition {
  return () => structuredClone(getDefinition());
}

export function field(name: string, type: FieldType, description: string): Field {
  return { name, type, description };
}

export function optional(name: string, type: FieldType, description: string): Field {
  return { ...field(name, type, description), optional: true };
}

export function list(name: string, type: FieldType, description: string): Field {
  return { ...field(name, type, description), isArray: true };
}

export function optionalList(name: string, type: FieldType, description: string): Field {
  return { ...list(name, type, description), optional: true };
}

export function readOnly(
  name: string,
  valueType: FieldType,
  description: string,
): ContractObservable {
  return { name, description, valueType, writable: false };
}

export function tool(
  name: string,
  usageDescription: string,
  { inputs = [], outputs = [] }: { inputs?: Field[]; outputs?: Field[] } = {},
): ContractTool {
  return { name, usageDescription, inputFields: inputs, outputFields: outputs };
}
