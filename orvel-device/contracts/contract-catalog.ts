/*
 * Answers which packages provide a contract, and what the contract looks like together with its
 * active provider's policies. A listing is read from the contract registry, with names from the
 * package table. A description takes the definition first, then asks policiesOf for two lookup
 * functions and applies them to the members by name. Those functions hide where the policies come
 * from: the manifest of a package in the isolated runtime, or the tools and tables that a resolver
 * returns.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { packageLoaderOf, resolverOfProvider } from '../../sdk/contracts/catalog/describe';
import { keyOfContract } from '../../sdk/contracts/contract-key';
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import {
  type ContractCatalogContract,
  type DescribedContract,
  getContractCatalogDefinition,
  type ListedProvider,
} from '../../sdk/contracts/system/contract-catalog';
import type { AuthorityPropagation, ContractVersion } from '../../sdk/contracts/types';
import { Packages } from '../../sdk/data/packages/packages';
import { recordAccessLevel } from '../../sdk/data/tools/tool-access';
import { Table } from '../../sdk/orm/table/table';
import { orvelSystemPackageId } from '../../sdk/system/ids';

/** The policies that a provider states for its members, by their names. */
interface Policies {
  /**
   * Undefined means that the provider states nothing for this name. The description then fills in
   * its defaults.
   */
  ofTool(
    name: string,
  ): { accessLevel?: number; authorityPropagation?: AuthorityPropagation } | undefined;
  ofTable(name: string): { versionNumber?: number; localOnly?: boolean } | undefined;
}

export function provideContractCatalog(): void {
  provideSystemContract<ContractCatalogContract>(getContractCatalogDefinition, (dataContext) => ({
    tools: {
      listContractProviders: readerTool(async (contract) => ({
        providers: await listProviders(dataContext, contract),
      })),
      getContractDefinition: readerTool((contract) => describeContract(dataContext, contract)),
    },
  }));
}

function listProviders(
  dataContext: DataContext,
  { contractId, version }: ContractVersion,
): Promise<ListedProvider[]> {
  const registry = packageLoaderOf(dataContext).contractRegistry;
  // The result keeps the order of the registry's ids, however long each name takes to load.
  return Promise.all(
    registry.getRegisteredProviderIds(contractId, version).map(async (packageId) => ({
      packageId,
      active: packageId === registry.getProviderPackageId(contractId, version),
      exposes: registry.getExposedContracts(contractId, version, packageId),
      name: await packageName(dataContext, packageId),
    })),
  );
}

async function packageName(dataContext: DataContext, packageId: string): Promise<string> {
  if (packageId === orvelSystemPackageId) return 'System';
  return (await Packages(dataContext).get(packageId))?.name ?? packageId;
}

async function describeContract(
  dataContext: DataContext,
  { contractId, version }: ContractVersion,
): Promise<DescribedContract> {
  const registry = packageLoaderOf(dataContext).contractRegistry;
  const active = registry.selectProvider({ contractId, version });
  // Without an active provider, the definition that the registry still holds is used. It can
  // outlast its providers, so a contract may be described that nobody provides now.
  const definition = active?.definition ?? registry.getDefinition(contractId, version);
  if (!definition) throw new Error(`Contract ${contractId} v${version} is not registered here`);
  const policies = active && (await policiesOf(dataContext, definition, active.providerPackageId));
  if (!policies) return { definition };

  const tools = definition.tools.map(({ name }) => {
    const policy = policies.ofTool(name);
    // A tool with no stated propagation is reported as 'cap'.
    const authorityPropagation = policy?.authorityPropagation ?? 'cap';
    return { name, accessLevel: recordAccessLevel(policy), authorityPropagation };
  });
  const tables = definition.tables.map(({ name }) => {
    // The defaults apply field by field: a table that states just localOnly: true is reported with
    // version 1 and localOnly true.
    const { versionNumber = 1, localOnly = false } = policies.ofTable(name) ?? {};
    return { name, versionNumber, localOnly };
  });
  return { definition, tools, tables };
}

async function policiesOf(
  dataContext: DataContext,
  { contractId, version }: ContractVersion,
  packageId: string,
): Promise<Policies | undefined> {
  const loader = packageLoaderOf(dataContext);
  const { isolatedRuntime: runtime, contractRegistry: registry } = loader;
  const manifest = runtime?.getManifest?.(packageId);
  if (manifest) {
    // The provider may be registered under a contract or version other than the one it implements.
    // Its manifest lists the latter, so the entry has to be looked up by that key; with no such
    // record, the requested contract is the key.
    const implemented = registry.getProviderImplementation(contractId, version, packageId) ?? {
      contractId,
      version,
    };
    const provided = manifest.provides.find(
      (each) => keyOfContract(each) === keyOfContract(implemented),
    );
    return {
      // The level is asked for under the requested contract, whereas the propagation comes from
      // the manifest's entry for the implemented one.
      ofTool: (toolName) => ({
        accessLevel: runtime?.getEffectiveToolLevel?.({ contractId, version, toolName }, packageId),
        authorityPropagation: provided?.tools.find(({ name }) => name === toolName)
          ?.authorityPropagation,
      }),
      ofTable: (tableName) => manifest.tables?.find(({ name }) => name === tableName),
    };
  }

  // A provider without a manifest is asked through its resolver. If there is none either, the
  // caller answers with the definition alone.
  const resolver = resolverOfProvider(loader, { contractId, version }, packageId);
  if (!resolver) return undefined;
  const { tools, tables } = await resolver({ dataContext });
  return {
    ofTool: (name) => tools?.[name]?.tool,
    ofTable(name) {
      const table = tables?.[name];
      // Only a Table instance is read for its metadata. Anything else counts as unstated, and so
      // gets version 1 and localOnly false.
      return table instanceof Table ? table.metaData : undefined;
    },
  };
}
