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

/**
 * Fields by what reads like a signature, each with its description:
 *
 *     { 'groupId: id': 'The group.', 'limit?: number': 'The page size.', 'tags: string[]': 'Its tags.' }
 */
export type Fields = Readonly<
  Record<`${string}: ${FieldType | `${FieldType}[]`}`, string | Partial<Field>>
>;

export function fieldsOf(declared: Fields): Field[] {
  return Object.entries(declared).map(([signature, details]) => {
    const [name = '', type = ''] = signature.split(/\??: /);
    return {
      name,
      type: type.replace('[]', '') as FieldType,
      ...(typeof details === 'string' ? { description: details } : details),
      ...(signature.includes('?: ') && { optional: true }),
      ...(type.endsWith('[]') && { isArray: true }),
    };
  });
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
  { inputs = {}, outputs = {} }: { inputs?: Fields; outputs?: Fields } = {},
): ContractTool {
  return { name, usageDescription, inputFields: fieldsOf(inputs), outputFields: fieldsOf(outputs) };
}
