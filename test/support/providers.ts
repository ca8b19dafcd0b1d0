import type { DataContext } from '../../sdk/context/data-context';
import type { ToolCatalog, ToolMetadata } from '../../sdk/contracts/catalog/catalog';
import type { ContractRegistration } from '../../sdk/contracts/types';
import { PackageLoader } from '../../sdk/packages/package-loader';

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
  const activate = () => catalog.registry.replaceBatch(packageId, registrations);
  await catalog.publish(packageId, registrations, () => {}, activate, metadata);
}
