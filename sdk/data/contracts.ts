/*
 * Declares two system tables: one holds the shapes of contracts, the other says which packages
 * provide them. Rows of both refer to a contract by its id and version. The row types are inferred
 * from the zod schemas, so a schema change alters the types that callers compile against.
 */
import { z } from 'zod';
import { zodPeerId } from '../orm/schema/field-schemas';
import { Table } from '../orm/table/table';
import { defineSystemTable } from './system-table';

const version = z.number().describe('Contract version (positive integer)');

/**
 * The shape is checked only as text here, so a reader has to parse the JSON and cope with text
 * that does not parse. In the same way devTag accepts any string.
 */
export const contractsSchema = z.object({
  contractId: zodPeerId,
  version,
  devTag: z.string().optional().describe("'dev' if the contract shape is still mutable"),
  name: z.string().describe('Human-readable contract name'),
  description: z.string().describe('Contract description'),
  shape: z.string().describe('JSON-serialized { tables, tools, observables, events }'),
  registeredAt: z.string().describe('ISO 8601 timestamp of first registration'),
});
export type ContractRecord = z.infer<typeof contractsSchema>;

export class ContractsTable extends Table<ContractRecord> {}

export const Contracts = defineSystemTable({
  name: 'Contracts',
  description: 'Persisted contract definition shapes for the contract registry',
  primaryKeyName: 'contractId',
  localOnly: true,
  indexes: [{ fields: ['contractId', 'version'], unique: true }],
  schema: contractsSchema,
  tableClass: ContractsTable,
});
export const contractsMetaData = Contracts.metaData;

export const contractProvidersSchema = z.object({
  contractProviderId: zodPeerId,
  contractId: zodPeerId.describe('Contract this provider implements'),
  version,
  providerPackageId: zodPeerId.describe('Package that provides this contract'),
  isActive: z.boolean().describe('Whether this provider is the current active resolver'),
  registeredAt: z.string().describe('ISO 8601 timestamp of registration'),
});
export type ContractProviderRecord = z.infer<typeof contractProvidersSchema>;

export class ContractProvidersTable extends Table<ContractProviderRecord> {}

/**
 * Rows have an id of their own and neither index is unique, so several packages can provide the
 * same contract and version. Nothing in this definition limits how many of them have isActive set.
 * Unlike Contracts, this table is not marked localOnly.
 */
export const ContractProviders = defineSystemTable({
  name: 'ContractProviders',
  description: 'Maps contracts to their provider packages and active selection',
  primaryKeyName: 'contractProviderId',
  indexes: [{ fields: ['contractId', 'version'] }, { fields: ['providerPackageId'] }],
  schema: contractProvidersSchema,
  tableClass: ContractProvidersTable,
});
export const contractProvidersMetaData = ContractProviders.metaData;
