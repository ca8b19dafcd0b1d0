/*
 * Enters contracts in a tool catalog without loading any package. `publishPackage` wraps one
 * function as each declared tool and registers a resolver for the contract. It then has
 * `publishProvider` put the registration into the catalog of the loader that `loaderOf` finds.
 */
import type { DataContext } from '../../sdk/context/data-context';
import type { ToolCatalog, ToolMetadata } from '../../sdk/contracts/catalog/catalog';
import { membersByName } from '../../sdk/contracts/consumer/consumer';
import { registerContractResolver } from '../../sdk/contracts/provider/resolvers';
import type { ContractRegistration } from '../../sdk/contracts/types';
import { PackageLoader } from '../../sdk/package-loading/package-loader';
import { AccessLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';

export function loaderOf({ packageLoader }: DataContext): PackageLoader {
  if (packageLoader instanceof PackageLoader) return packageLoader;
  throw new Error('The data context has no package loader');
}

/** Makes a package the provider of these contracts, as a runtime does once it has loaded it. */
export async function publishProvider(
  catalog: ToolCatalog,
  packageId: string,
  registrations: ContractRegistration[],
  metadata?: ToolMetadata[],
): Promise<void> {
  // Passed as a callback, so the catalog decides when the registry swaps this package's batch.
  const activate = () => catalog.registry.replaceBatch(packageId, registrations);
  await catalog.publish(packageId, registrations, () => {}, activate, metadata);
}

/** A package whose tools run in this process: one function answers them all, for any Reader. */
export async function publishPackage(
  dataContext: DataContext,
  registration: ContractRegistration,
  run: (input: unknown) => unknown,
  packageId = newid(),
): Promise<string> {
  const { contractId, version, tools: declared } = registration.definition;
  const tools = membersByName(declared, ({ name }) => ({
    tool: { name, accessLevel: AccessLevel.Reader },
    toolFn: run,
  }));
  // The resolver comes before the publication, so whoever finds the contract in the catalog can
  // already have it resolved.
  registerContractResolver(contractId, version, () => ({ contractId, version, tools }), {
    providerPackageId: packageId,
  });
  await publishProvider(loaderOf(dataContext).toolCatalog, packageId, [registration]);
  return packageId;
}
