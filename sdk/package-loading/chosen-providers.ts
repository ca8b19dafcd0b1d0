import type { DataContext } from '../context/data-context';
import type { ContractRegistry } from '../contracts/registry/registry';
import type { ContractVersion } from '../contracts/types';
import { ContractProviders } from '../data/contracts';
import { derivedRowId } from '../data/derived-row-id';
import { Packages } from '../data/packages/packages';
import { AS_FIRST_NOTE, UNASKED } from '../orm/unasked';
import { orvelSystemPackageId } from '../system/ids';
import { errorMessage } from '../util/errors';

/**
 * Of several packages that offer one contract, the one that answered first goes on, on all devices and whichever
 * starts first: its users' rows are there. Another takes over once that one is disabled or gone.
 */
export async function settleProviders(
  dataContext: DataContext,
  registry: ContractRegistry,
  contracts: readonly ContractVersion[],
): Promise<void> {
  for (const { contractId, version } of contracts) {
    const ids = registry.getRegisteredProviderIds(contractId, version);
    // Any Writer can store a choice, which must lead nobody past the system.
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
  if (chosenRow && !chosenRow.disabled) return; // it is still starting
  const providerPackageId = registry.getProviderPackageId(contractId, version);
  if (!providerPackageId) return;
  const choice = { contractProviderId, contractId, version, providerPackageId, isActive: true };
  await providers.save(
    { ...choice, registeredAt: new Date().toISOString() },
    chosen ? UNASKED : AS_FIRST_NOTE,
  );
}
