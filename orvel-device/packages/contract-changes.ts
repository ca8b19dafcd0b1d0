/*
 * Words a warning for a release whose contracts differ in shape from those of the newest earlier
 * version that is tagged neither dev nor beta. Both manifests are turned into contract definitions
 * in the same JSON form, then the contracts are paired by key and compared. The answer is
 * undefined when there is no such earlier version or when no pair differs.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { keyOfContract } from '../../sdk/contracts/contract-key';
import { contractShapeChanges, jsonForm } from '../../sdk/contracts/registry/shape-changes';
import type { ContractDefinition } from '../../sdk/contracts/types';
import type { Package } from '../../sdk/data/packages/packages';
import { isNewerVersion } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { readManifest, type SelectedVersion } from '../../sdk/package-loading/bundles';
import { isolatedContractToDefinition } from '../../sdk/package-runtime/artifact/definition';

/**
 * Warns the author of a release that changes a contract of the stable release before it. A device that has run that one
 * since its start refuses such a build at the reload, but the author's may have run only development builds.
 */
export async function changedContractsWarning(
  dataContext: DataContext,
  row: Package,
  release: PackageVersion,
): Promise<string | undefined> {
  const earlier = await findEarlierRelease(dataContext, release);
  if (!earlier) return undefined;
  const [before, after] = await Promise.all(
    [earlier, release].map((version) => readContracts({ dataContext, row, version })),
  );
  const afterByKey = new Map(after?.map((contract) => [keyOfContract(contract), contract]));
  const changed = (before ?? []).flatMap((contract) => {
    // A contract whose key the release no longer has counts as unchanged, so only pairs are
    // reported. If `after` is undefined, the map is empty and nothing is.
    const successor = afterByKey.get(keyOfContract(contract));
    const changes = successor ? contractShapeChanges(contract, successor) : [];
    return changes.length > 0
      ? `${contract.name} v${contract.version} (${changes.join('; ')})`
      : [];
  });
  if (changed.length === 0) return undefined;
  return `This release changes ${changed.join(' and ')}. Apps and agents that were made for v${earlier.version} may fail with it. Next time, declare a new version of the contract instead.`;
}

async function findEarlierRelease(
  dataContext: DataContext,
  { packageId, version }: PackageVersion,
): Promise<PackageVersion | undefined> {
  const versions = await PackageVersions(dataContext).list({ packageId });
  // `isNewerVersion` asks whether its second argument is newer than its first. For release 1.4.0
  // beside 1.1.0, 1.3.0 and 1.5.0, the filter drops 1.5.0, and the fold moves from 1.1.0 to 1.3.0.
  return versions
    .filter((other) => other.versionTag !== 'dev' && other.versionTag !== 'beta')
    .filter((other) => isNewerVersion(other.version, version))
    .reduce<PackageVersion | undefined>(
      (newest, other) =>
        newest && !isNewerVersion(newest.version, other.version) ? newest : other,
      undefined,
    );
}

/**
 * Undefined if there is no manifest or it has no `provides`, which the caller treats like an empty
 * list.
 */
async function readContracts(selected: SelectedVersion): Promise<ContractDefinition[] | undefined> {
  const { provides, tables } = (await readManifest(selected)) ?? {};
  return provides?.map((contract) => jsonForm(isolatedContractToDefinition(contract, tables)));
}
