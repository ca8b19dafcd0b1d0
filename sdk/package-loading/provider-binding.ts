import { resolverOfProvider } from '../contracts/catalog/describe';
import {
  getContractResolver,
  notARegisteredProvider,
  requireContractResolver,
} from '../contracts/provider/resolvers';
import type { ContractRegistry } from '../contracts/registry/registry';
import type {
  ConsumedContract,
  ContractDefinition,
  ContractResolver,
  ContractVersion,
} from '../contracts/types';
import { orvelSystemPackageId } from '../system/ids';

/** The code in this process that answers a contract version, as things stood when it was chosen. */
export interface ProviderBinding {
  resolver: ContractResolver;
  /** The version that the resolver provides: the requested one, or one that also implements it. */
  implementation: ContractVersion;
  /** The declaration of the requested version that tool runs are held to. */
  getDefinition(): ContractDefinition | undefined;
  /** False once the same choice would fall on something else. */
  isCurrent(): boolean;
}

export function bindProvider(
  registry: ContractRegistry,
  requested: ContractVersion,
  providerPackageId: string | undefined,
): ProviderBinding {
  return providerPackageId
    ? bindPackage(registry, requested, providerPackageId)
    : bindBareResolver(registry, requested);
}

/** Whether anything answers the contract here. System contracts are registered also where their code is missing. */
export function consumedContractServed(
  contractRegistry: ContractRegistry,
  consumed: ConsumedContract,
  isReportedSatisfied: boolean,
): boolean {
  if (!isReportedSatisfied) return false;
  if (contractRegistry.selectProvider(consumed)?.providerPackageId !== orvelSystemPackageId)
    return true;
  return resolverOfProvider({ contractRegistry }, consumed, orvelSystemPackageId) !== undefined;
}

function bindBareResolver(
  registry: ContractRegistry,
  { contractId, version }: ContractVersion,
): ProviderBinding {
  const resolver = requireContractResolver(contractId, version);
  return {
    resolver,
    implementation: { contractId, version },
    getDefinition: () => registry.getDefinition(contractId, version),
    isCurrent: () =>
      registry.getProviderPackageId(contractId, version) === undefined &&
      getContractResolver(contractId, version) === resolver,
  };
}

function bindPackage(
  registry: ContractRegistry,
  { contractId, version }: ContractVersion,
  packageId: string,
): ProviderBinding {
  const findImplementation = () =>
    registry.getProviderImplementation(contractId, version, packageId);
  const implementation = findImplementation();
  if (!implementation) throw notARegisteredProvider(packageId, { contractId, version });
  const findResolver = () =>
    getContractResolver(implementation.contractId, implementation.version, packageId);
  const resolver = findResolver();
  if (!resolver)
    throw new Error(`Provider ${packageId} has no live resolver for ${contractId} v${version}`);

  return {
    resolver,
    implementation,
    getDefinition: () => registry.getProviderDefinition(contractId, version, packageId),
    isCurrent() {
      const current = findImplementation();
      return (
        current?.contractId === implementation.contractId &&
        current.version === implementation.version &&
        findResolver() === resolver
      );
    },
  };
}
