import { getDefaultDataContext } from '../../sdk/context/current';
import type { ContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { getPackagesContractDefinition } from '../../sdk/contracts/system/packages';
import type { PackagesContract, PackagesTools } from '../../sdk/contracts/system/packages-shape';
import { consumerPerStore } from './per-store';

export const packagesContractFor = consumerPerStore<PackagesContract>(
  getPackagesContractDefinition,
);

/** Of the given store, else of the active one. */
export async function getPackagesConsumer(
  dataContextId?: string,
): Promise<ContractConsumer<PackagesContract>> {
  return packagesContractFor(dataContextId ?? (await getDefaultDataContext()).dataContextId).get();
}

/** Ask at the moment of each action: tools that are kept die with their link. */
export async function packagesTools(dataContextId?: string): Promise<PackagesTools> {
  return (await getPackagesConsumer(dataContextId)).tools;
}
