import type { DataContext } from '../context/data-context';
import type { ContractRegistry } from '../contracts/registry/registry';
import type { ContractVersion } from '../contracts/types';
import { ContractProviders } from '../data/contracts';
import { derivedRowId } from '../data/derived-row-id';
import { AS_FIRST_NOTE } from '../orm/unasked';
import { orvelSystemPackageId } from '../system/ids';
import { errorMessage } from '../util/errors';

/**
 * Settles which of several packages answers for a contract: the one that answered first, on all devices and whichever
 * starts first, since its users' rows are there. Another answers for as long as that one does not.
 */
export async function settleProviders(
  dataContext: DataContext,
  registry: ContractRegistry,
  packageId: string,
): Promise<void> {
  const running = dataContext.packageLoader?.getPackageRuntimeState(packageId)?.running;
  for (const contract of running?.provides ?? []) {
    const { contractId, version } = contract;
    const ids = registry.getRegisteredProviderIds(contractId, version);
    // The system always answers for its own contracts, whatever choice a Writer has stored.
    if (ids.length < 2 || ids.includes(orvelSystemPackageId)) continue;
    await settle(dataContext, registry, contract).catch((error) =>
      console.warn(`Could not settle who provides ${contractId} v${version}:`, errorMessage(error)),
    );
  }
}

async function settle(
  dataContext: DataContext,
  registry: ContractRegistry,
  { contractId, version }: ContractVersion,
): Promise<void> {
  const providers = ContractProviders(dataContext);
  const contractProviderId = derivedRowId(providers.tableName, [contractId, version]);
  const chosen = await providers.get(contractProviderId);
  if (chosen) return void registry.setActiveProvider(contractId, version, chosen.providerPackageId);
  const providerPackageId = registry.getProviderPackageId(contractId, version);
  if (!providerPackageId) return;
  const choice = { contractProviderId, contractId, version, providerPackageId, isActive: true };
  await providers.save({ ...choice, registeredAt: new Date().toISOString() }, AS_FIRST_NOTE);
}
