/*
 * Builds a tree of unmet contracts for one package by reading the manifests in its bundle and in
 * those of the possible providers. The subject and the candidates are reduced to the same shape,
 * then two functions call each other: one finds the providers of a contract, the other finds what
 * a provider lacks in turn. The trail of waiting packages stops loops, and a counter shared by the
 * whole walk limits its size. Nothing is stored or activated on the way.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import type {
  ContractNeed,
  PackageRequirementsReport,
} from '../../sdk/contracts/system/packages-shape';
import type { ConsumedContract } from '../../sdk/contracts/types';
import { Packages } from '../../sdk/data/packages/packages';
import {
  bundleToBuild,
  readSelectedBundle,
  type SelectedVersion,
} from '../../sdk/package-loading/bundles';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import {
  type ContractRequirements,
  contractDefinitionOnDevice,
  describeMissingContract,
  missingRequirements,
  packageRequirements,
  providesContract,
} from '../../sdk/package-loading/requirements';
import type { IsolatedProvidedContract } from '../../sdk/package-runtime/artifact/types';
import { requirePackage } from './contexts';
import { describePackageToAdd, findPackagesToAdd, readRequestedVersion } from './descriptions';

type Candidate = SelectedVersion & {
  requirements: ContractRequirements;
  contracts: IsolatedProvidedContract[];
};

/** Packages that all need each other can be chained in more ways than could ever be listed. */
const MAX_FOLLOWED_CANDIDATES = 500;

/** Lists the contracts that a package lacks, the packages that could provide them, what those lack, and so on. */
export async function reportRequirements(
  dataContext: DataContext,
  packageId: string,
  source = dataContext,
): Promise<PackageRequirementsReport> {
  const row = await requirePackage(source, packageId);
  // The loader belongs to the receiving store even when the package is read from another, since
  // the contracts must be met where it is to run.
  const loader = packageLoaderOf(dataContext);
  // A newer release may be waiting while the requested one runs.
  const waitingId = loader.getPackageRuntimeState(packageId)?.waiting?.packageVersionId;
  // The waiting release counts only in the package's own store. From another store, the version
  // selected there is the one examined.
  const version =
    source === dataContext
      ? ((await readPackageVersion(source, waitingId)) ?? (await readRequestedVersion(source, row)))
      : await readPackageVersion(source, row.activePackageVersionId);
  const subject = version && (await toCandidate({ dataContext: source, row, version }));
  if (!subject) throw new Error(`The selected version of ${row.name} is not on this device`);
  const unmetOf = ({ requirements }: Candidate) =>
    missingRequirements(requirements, loader.contractRegistry);
  // Leaving here spares reading the bundle of every candidate.
  if (unmetOf(subject).length === 0) return { missing: [] };

  const candidates = await findCandidates(dataContext);
  let followedCount = 0;

  async function describeNeed(
    consumed: ConsumedContract,
    trail: Candidate[],
  ): Promise<ContractNeed> {
    // No registry knows a contract whose providers all wait or are turned off.
    const declared = candidates
      .flatMap(({ contracts }) => contracts)
      .find(({ contractId }) => contractId === consumed.contractId);
    // The declared name comes first in the spread, so a name from describeMissingContract replaces
    // it.
    const need: ContractNeed = {
      ...(declared && { name: declared.name }),
      ...describeMissingContract(dataContext, consumed),
      description: contractDefinitionOnDevice(dataContext, consumed)?.description,
      installed: [],
      toAdd: [],
    };
    for (const candidate of candidates.filter((other) => canProvide(other, consumed))) {
      const rest = await follow(candidate, trail);
      // A candidate from another store is not installed here, so it has no runtime state to
      // report.
      if (candidate.dataContext !== dataContext) {
        need.toAdd.push({ ...(await describePackageToAdd(candidate)), ...rest });
        continue;
      }
      const { packageId, name, disabled } = candidate.row;
      const state = loader.getPackageRuntimeState(packageId);
      // The row's disabled flag outranks whatever state the loader still holds.
      const status = disabled ? 'disabled' : (state?.status ?? 'unloaded');
      const reason = state?.reason ?? state?.lastError?.message;
      need.installed.push({ packageId, name, status, reason, ...rest });
    }
    return need;
  }

  /** `trail` holds the packages that wait for this one. */
  async function follow(candidate: Candidate, trail: Candidate[]) {
    const unmet = unmetOf(candidate);
    // If A needs x, and B provides x but needs y from A, then following B with the trail [A]
    // leaves y out of `open`. B gets `cycle: true` and no missing entry for y, and the walk ends
    // there.
    const open = unmet.filter((consumed) => !trail.some((waiter) => canProvide(waiter, consumed)));
    const missing: ContractNeed[] = [];
    // The subject takes the first count, so 499 candidates can be expanded. Later ones are still
    // listed, with an empty `missing`.
    if (++followedCount <= MAX_FOLLOWED_CANDIDATES) {
      // Each branch gets its own copy of the trail, so siblings do not count as waiting for each
      // other.
      for (const consumed of open)
        missing.push(await describeNeed(consumed, [...trail, candidate]));
    }
    return { cycle: open.length < unmet.length, missing };
  }

  return { missing: (await follow(subject, [])).missing };
}

/** Lists this store's packages, then those that it lacks, each from the first store that has it. */
async function findCandidates(dataContext: DataContext): Promise<Candidate[]> {
  const selections: SelectedVersion[] = [];
  for (const row of await Packages(dataContext).list()) {
    const version = await readRequestedVersion(dataContext, row);
    if (version) selections.push({ dataContext, row, version });
  }
  const candidatesById = new Map<string, Candidate>();
  // This store's selections come first, so its own version wins over another store's. An id is
  // taken only once a candidate could be built, so a broken copy leaves room for a later one.
  for (const selected of [...selections, ...(await findPackagesToAdd(dataContext))]) {
    if (candidatesById.has(selected.row.packageId)) continue;
    // One broken package must not hide the others.
    const candidate = await toCandidate(selected).catch(() => undefined);
    if (candidate) candidatesById.set(selected.row.packageId, candidate);
  }
  return [...candidatesById.values()];
}

async function toCandidate(selected: SelectedVersion): Promise<Candidate | undefined> {
  const bundle = await readSelectedBundle(selected);
  if (!bundle) return undefined;
  const { manifest } = bundleToBuild(selected, bundle).artifact;
  return { ...selected, requirements: packageRequirements(manifest), contracts: manifest.provides };
}

function canProvide(
  { row, requirements }: Candidate,
  { contractId, version, providerPackageIds }: ConsumedContract,
): boolean {
  // An absent or empty provider list allows every package.
  const isAllowed = !providerPackageIds?.length || providerPackageIds.includes(row.packageId);
  return isAllowed && providesContract(requirements.provides, contractId, version);
}
