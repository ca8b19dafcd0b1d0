import type { Field, FieldType } from '../../orm/types';
import type { ContractTool } from '../types';

// The words in which the system contracts are declared.

export function field(name: string, type: FieldType, description: string): Field {
  return { name, type, description };
}

export function optional(name: string, type: FieldType, description: string): Field {
  return { ...field(name, type, description), optional: true };
}

export function list(name: string, type: FieldType, description: string): Field {
  return { ...field(name, type, description), isArray: true };
}

export function tool(
  name: string,
  usageDescription: string,
  { inputs = [], outputs = [] }: { inputs?: Field[]; outputs?: Field[] } = {},
): ContractTool {
  return { name, usageDescription, inputFields: inputs, outputFields: outputs };
}
