import type { DataContext } from '../context/data-context';
import type { ContractRegistry } from '../contracts/registry/registry';
import type { ContractVersion } from '../contracts/types';
import { ContractProviders } from '../data/contracts';
import { derivedRowId } from '../data/derived-row-id';
import { Packages } from '../data/packages/packages';
import { AS_FIRST_NOTE, UNASKED } from '../orm/unasked';
import { orvelSystemPackageId } from '../system/ids';
import { errorMessage } from '../util/errors';
import { providesContract } from './requirements';

/**
 * Settles which of several packages answers for a contract: the one that answered first goes on, on all devices and
 * whichever starts first, since its users' rows are there. Another takes over once it is disabled or gone, or offers the
 * contract no more.
 */
export async function settleProviders(
  dataContext: DataContext,
  registry: ContractRegistry,
  packageId: string,
): Promise<void> {
  const { provides = [] } = runningVersionOf(dataContext, packageId) ?? {};
  const choices = await ContractProviders(dataContext)
    .list({ providerPackageId: packageId })
    .catch(() => []); // a damaged store says so elsewhere
  for (const { contractId, version } of [...provides, ...choices]) {
    const ids = registry.getRegisteredProviderIds(contractId, version);
    // The system always answers for its own contracts, whatever choice a Writer has stored.
    if (ids.length < 2 || ids.includes(orvelSystemPackageId)) continue;
    await settle(dataContext, registry, { contractId, version }).catch((error) =>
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
  if (chosen && registry.setActiveProvider(contractId, version, chosen.providerPackageId)) return;
  const chosenRow = chosen && (await Packages(dataContext).get(chosen.providerPackageId));
  const running = chosenRow && runningVersionOf(dataContext, chosenRow.packageId);
  const hasDropped = running && !providesContract(running.provides, contractId, version);
  if (chosenRow && !chosenRow.disabled && !hasDropped) return; // it is still starting
  const providerPackageId = registry.getProviderPackageId(contractId, version);
  if (!providerPackageId) return;
  const choice = { contractProviderId, contractId, version, providerPackageId, isActive: true };
  await providers.save(
    { ...choice, registeredAt: new Date().toISOString() },
    chosen ? UNASKED : AS_FIRST_NOTE,
  );
}

function runningVersionOf({ packageLoader }: DataContext, packageId: string) {
  return packageLoader?.getPackageRuntimeState(packageId)?.running;
}
