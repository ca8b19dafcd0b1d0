/*
 * Works out which contracts a package needs before it can start and which of them lack a provider,
 * and words the result for the screens. A manifest is first reduced to its required and provided
 * contracts; that pair is then compared with a registry as often as needed, without the manifest.
 * What is still missing can be given a name from the stores of this device and joined into a
 * waiting message.
 */
import type { DataContext } from '../context/data-context';
import { contractKey } from '../contracts/contract-key';
import { namedVersions } from '../contracts/registry/also-implements';
import type { ContractRegistry } from '../contracts/registry/registry';
import { isSystemContractId } from '../contracts/system-contracts';
import type { ConsumedContract, ContractDefinition, ContractVersion } from '../contracts/types';
import { findContractEntry } from '../package-runtime/artifact/lookups';
import type {
  IsolatedPackageManifest,
  IsolatedProvidedContract,
} from '../package-runtime/artifact/types';
import { copyValue } from '../util/copy-value';
import { joinNames } from '../util/text';

export { errorMessage as runtimeErrorMessage } from '../util/errors';

export interface ContractRequirements {
  /** The consumed contracts without which the package does not start. */
  required: ConsumedContract[];
  /**
   * Kept beside the required ones because a package may meet its own requirements.
   */
  provides: ContractVersion[];
}

/** A required contract that has no provider, as the screens show it. */
export interface MissingContract extends ContractVersion {
  /** The contract's name, if some store of this device knows it. */
  name?: string;
  providerPackageIds?: string[];
}

/** A package chooses its ranges: one that runs to 2^53 would otherwise hang the process. */
const MAX_VERSIONS_OF_A_RANGE = 1000;

export function packageRequirements({
  consumes,
  provides,
}: Pick<IsolatedPackageManifest, 'consumes' | 'provides'>): ContractRequirements {
  // Optional and system contracts are left out here, so they can never hold a package back.
  const required = consumes.filter(
    ({ optional, contractId }) => !optional && !isSystemContractId(contractId),
  );
  return { required: copyValue(required), provides: providedContracts(provides) };
}

/** The contracts' own versions first, then those that they also implement; each once. */
export function providedContracts(
  provides: readonly (ContractVersion &
    Partial<Pick<IsolatedProvidedContract, 'alsoImplements'>>)[],
): ContractVersion[] {
  // Setting a key again keeps its first position in a Map, so a package's own versions stay in
  // front.
  const versionsByKey = new Map<string, ContractVersion>();
  const add = (contractId: string, version: number) =>
    versionsByKey.set(contractKey(contractId, version), { contractId, version });
  for (const { contractId, version } of provides) add(contractId, version);
  for (const entry of provides.flatMap(({ alsoImplements = [] }) => alsoImplements)) {
    // Counted anew for each entry, so the limit holds per range and not for the package as a
    // whole.
    let count = 0;
    for (const version of namedVersions(entry)) {
      // A range from 1 to 5000 adds versions 1 to 1000 and ends when 1001 is drawn.
      if (++count > MAX_VERSIONS_OF_A_RANGE) break;
      add(entry.contractId, version);
    }
  }
  return [...versionsByKey.values()];
}

export function providesContract(
  provides: readonly ContractVersion[],
  contractId: string,
  version: number,
): boolean {
  return findContractEntry(provides, contractId, version) !== undefined;
}

export function missingRequirements(
  { required, provides }: ContractRequirements,
  registry: ContractRegistry,
): ConsumedContract[] {
  // The registry is asked only for what the package does not provide itself. It gets the whole
  // entry, because the accepted providers and the fallback count as well as the id and version.
  return required.filter(
    (entry) =>
      !providesContract(provides, entry.contractId, entry.version) &&
      !registry.selectProvider(entry),
  );
}

export function describeMissingContract(
  dataContext: DataContext,
  { contractId, version, providerPackageIds }: ConsumedContract,
): MissingContract {
  const name = contractDefinitionOnDevice(dataContext, { contractId, version })?.name;
  return {
    contractId,
    version,
    ...(name && { name }),
    ...(providerPackageIds?.length && { providerPackageIds: [...providerPackageIds] }),
  };
}

/** Looks in this store first, then in the personal one, then in each group's. */
export function contractDefinitionOnDevice(
  dataContext: DataContext,
  { contractId, version }: ContractVersion,
): ContractDefinition | undefined {
  const { userDataContext, groupDataContexts } = dataContext.userContext;
  // Stores without a package loader yield undefined, which find passes over.
  return [dataContext, userDataContext, ...groupDataContexts.values()]
    .map(({ packageLoader }) => packageLoader?.contractRegistry.getDefinition(contractId, version))
    .find(Boolean);
}

export function waitingReason(missing: readonly MissingContract[]): string {
  return `Waiting for ${missingContractsLabel(missing)}, which no package here provides yet`;
}

export function missingContractsLabel(missing: readonly MissingContract[]): string {
  return joinNames(missing.map(missingContractLabel));
}

/**
 * An empty name counts as none: contract "abc" at version 2 then reads "contract abc v2".
 */
export function missingContractLabel({ name, contractId, version }: MissingContract): string {
  return name || `contract ${contractId} v${version}`;
}
