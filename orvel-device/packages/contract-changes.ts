import type { DataContext } from '../../sdk/context/data-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import { keyOfContract } from '../../sdk/contracts/contract-key';
import { contractShapeChanges, jsonForm } from '../../sdk/contracts/registry/shape-changes';
import type { ContractDefinition } from '../../sdk/contracts/types';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { isNewerVersion } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { readManifest } from '../../sdk/package-loading/bundles';
import {
  describeMissingContract,
  providedContracts,
  providesContract,
} from '../../sdk/package-loading/requirements';
import { isolatedContractToDefinition } from '../../sdk/package-runtime/artifact/definition';

type Manifest = NonNullable<Awaited<ReturnType<typeof readManifest>>>;

/**
 * What the author should know of a release whose contracts differ from the stable release before
 * it. A device that has run that one since its start refuses such a build at the reload, but this one
 * may have run nothing but development builds.
 */
export async function contractWarnings(
  dataContext: DataContext,
  row: Package,
  release: PackageVersion,
): Promise<(string | undefined)[]> {
  const earlier = await findEarlierRelease(dataContext, release);
  if (!earlier) return [];
  const [before, after] = await Promise.all(
    [earlier, release].map((version) => readManifest({ dataContext, row, version })),
  );
  if (!before || !after) return [];
  return [
    changedContractsWarning(before, after, earlier.version),
    await droppedContractsWarning(dataContext, before, after),
  ];
}

function changedContractsWarning(
  before: Manifest,
  after: Manifest,
  earlierVersion: string,
): string | undefined {
  const afterByKey = new Map(
    contractsOf(after).map((contract) => [keyOfContract(contract), contract]),
  );
  const changed = contractsOf(before).flatMap((contract) => {
    const successor = afterByKey.get(keyOfContract(contract));
    const changes = successor ? contractShapeChanges(contract, successor) : [];
    return changes.length > 0
      ? `${contract.name} v${contract.version} (${changes.join('; ')})`
      : [];
  });
  if (changed.length === 0) return undefined;
  return `This release changes ${changed.join(' and ')}. Apps and agents that were made for v${earlierVersion} may fail with it. Next time, declare a new version of the contract instead.`;
}

/** Warns of a release that takes away a contract which another package of the store uses. */
async function droppedContractsWarning(
  dataContext: DataContext,
  before: Manifest,
  after: Manifest,
): Promise<string | undefined> {
  const provided = providedContracts(after.provides);
  const dropped = providedContracts(before.provides).filter(
    ({ contractId, version }) => !providesContract(provided, contractId, version),
  );
  const losses: string[] = [];
  const states = packageLoaderOf(dataContext).getPackageRuntimeStates();
  for (const { packageId, running, waiting } of Object.values(states)) {
    // Where the build has run before its release, the others wait already.
    const used = [...(running?.consumes ?? []), ...(waiting?.missing ?? [])];
    for (const contract of dropped) {
      if (!providesContract(used, contract.contractId, contract.version)) continue;
      const user = await Packages(dataContext).get(packageId);
      const { name = 'a contract' } = describeMissingContract(dataContext, contract);
      losses.push(`${name} v${contract.version}, which ${user?.name ?? packageId} uses`);
    }
  }
  if (losses.length === 0) return undefined;
  return `This release no longer provides ${losses.join(', nor ')}. To go on serving it, name that version in the "alsoImplements" of the contract's new version, and release again.`;
}

async function findEarlierRelease(
  dataContext: DataContext,
  { packageId, version }: PackageVersion,
): Promise<PackageVersion | undefined> {
  const versions = await PackageVersions(dataContext).list({ packageId });
  return versions
    .filter((other) => other.versionTag !== 'dev' && other.versionTag !== 'beta')
    .filter((other) => isNewerVersion(other.version, version))
    .reduce<PackageVersion | undefined>(
      (newest, other) =>
        newest && !isNewerVersion(newest.version, other.version) ? newest : other,
      undefined,
    );
}

function contractsOf({ provides, tables }: Manifest): ContractDefinition[] {
  return (provides ?? []).map((contract) =>
    jsonForm(isolatedContractToDefinition(contract, tables)),
  );
}
