import { processState } from '../../util/process-slot';
import { contractKey } from '../contract-key';
import type { ContractResolver, ContractVersion } from '../types';

export interface ContractResolverOptions {
  /** When absent, the resolver answers for every provider that has none of its own. */
  providerPackageId?: string;
  /** False when the resolver can answer before anybody has signed in. */
  requiresUserContext?: boolean;
}

interface RegisteredResolver {
  resolver: ContractResolver;
  answersBeforeSignIn: boolean;
}

/** The resolver that is for no provider in particular stands under `undefined`. */
type ResolversByPackageId = Map<string | undefined, RegisteredResolver>;

const resolversByContractKey = processState(
  '@orvel-app/orvel-sdk/contract-resolvers',
  () => new Map<string, ResolversByPackageId>(),
);

/** Registers code of this process that answers a contract version, as for all system contracts. The last one counts. */
export function registerContractResolver(
  contractId: string,
  version: number,
  resolver: ContractResolver,
  { providerPackageId, requiresUserContext }: ContractResolverOptions = {},
): void {
  const key = contractKey(contractId, version);
  const resolvers: ResolversByPackageId = resolversByContractKey.get(key) ?? new Map();
  resolvers.set(providerPackageId, {
    resolver,
    answersBeforeSignIn: requiresUserContext === false,
  });
  resolversByContractKey.set(key, resolvers);
}

/** Finds a provider's resolver. With no provider named, it is the only one that there is, or the one for all. */
export function getContractResolver(
  contractId: string,
  version: number,
  providerPackageId?: string,
): ContractResolver | undefined {
  const resolvers = resolversByContractKey.get(contractKey(contractId, version));
  if (!resolvers) return undefined;
  if (providerPackageId === undefined && resolvers.size === 1) {
    const [only] = resolvers.values();
    return only?.resolver;
  }
  return (resolvers.get(providerPackageId) ?? resolvers.get(undefined))?.resolver;
}

export function requireContractResolver(
  contractId: string,
  version: number,
  providerPackageId?: string,
): ContractResolver {
  const resolver = getContractResolver(contractId, version, providerPackageId);
  if (!resolver) throw new Error(`No contract provider registered for ${contractId} v${version}`);
  return resolver;
}

export function notARegisteredProvider(
  packageId: string,
  { contractId, version }: ContractVersion,
): Error {
  return new Error(
    `Package ${packageId} is not a registered provider for ${contractId} v${version}`,
  );
}

export function hasResolverBeforeSignIn(contractId: string, version: number): boolean {
  const resolvers = resolversByContractKey.get(contractKey(contractId, version));
  return [...(resolvers?.values() ?? [])].some(({ answersBeforeSignIn }) => answersBeforeSignIn);
}
