/*
 * Declares the contract for asking which packages provide a contract version and how that version
 * is defined. Both tools take a contract id and version; one answers with the providers, the other
 * with the definition and the active provider's tools and tables. The interfaces type what the
 * definition describes in text, so both change together.
 */
import { contractCatalogContractId, orvelSystemPackageId } from '../../system/ids';
import type { AuthorityPropagation, ContractDefinition, ContractVersion } from '../types';
import { declareSystemContract, tool } from './declare';

export const CONTRACT_CATALOG_VERSION = 1;
export const contractCatalogProviderPackageId = orvelSystemPackageId;

export interface ContractCatalogContract {
  tools: {
    listContractProviders(input: ContractVersion): Promise<{ providers: ListedProvider[] }>;
    getContractDefinition(input: ContractVersion): Promise<DescribedContract>;
  };
}

export interface ListedProvider {
  packageId: string;
  name: string;
  /**
   * Inactive providers are listed too, so a reader must look at this before taking a package for
   * the one that answers.
   */
  active: boolean;
  /** The contracts that it offers through this one. */
  exposes: ContractVersion[];
}

/** `tools` and `tables` tell of the active provider, and are absent without one. */
export interface DescribedContract {
  /**
   * Present even when no provider is active, unlike the two fields below.
   */
  definition: ContractDefinition;
  tools?: { name: string; accessLevel: number; authorityPropagation: AuthorityPropagation }[];
  tables?: { name: string; versionNumber?: number; localOnly?: boolean }[];
}

export const getContractCatalogDefinition = declareSystemContract(
  contractCatalogContractId,
  CONTRACT_CATALOG_VERSION,
  () => {
    // Spread into the inputs of both tools, next to a `contractId` that each describes in its own
    // words.
    const version = { 'version: number': 'The contract version.' };
    // The `?` in the key matches the optional field of `DescribedContract`: without an active
    // provider there is no tool policy to report.
    const tools = { 'tools?: object[]': "Each tool's name, accessLevel and authorityPropagation." };
    const tables = { 'tables?: object[]': "Each table's name, versionNumber and localOnly." };
    return {
      name: 'System Contract Catalog',
      description:
        "Registered contract providers, and contract definitions with the active provider's tool policy.",
      tools: [
        tool(
          'listContractProviders',
          'List every package registered for a contract version, inactive ones included.',
          {
            inputs: { 'contractId: id': 'The contract to look up.', ...version },
            outputs: {
              'providers: object[]':
                'In registration order, each with packageId, name, active and the contracts it exposes through this one.',
            },
          },
        ),
        tool(
          'getContractDefinition',
          'Read a registered contract version, with the access level of each tool on its active provider. Save the result and pass it to "orvel-package contract add <file>" to generate a declaration of the contract.',
          {
            inputs: { 'contractId: id': 'The contract to read.', ...version },
            outputs: {
              'definition: object': 'The registered definition, as Orvel IR.',
              ...tools,
              ...tables,
            },
          },
        ),
      ],
    };
  },
);
