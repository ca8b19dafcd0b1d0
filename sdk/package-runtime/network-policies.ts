import { processState } from '../util/process-slot';
import type { IsolatedNetworkDeclaration } from './artifact/types';

/** The hosts to which a package may send HTTPS requests, and the secrets that the host adds to them. */
export type PackageNetworkPolicy = Required<IsolatedNetworkDeclaration>;

const policiesByKey = processState(
  '@orvel-app/orvel-sdk/package-network-policies',
  () => new Map<string, PackageNetworkPolicy>(),
);

/** Sets which hosts the package may reach from this data context: none, if there is no policy. */
export function setPackageNetworkPolicy(
  dataContextId: string,
  packageId: string,
  policy: IsolatedNetworkDeclaration | undefined,
): void {
  const key = `${dataContextId}:${packageId}`;
  if (policy) policiesByKey.set(key, copyOf(policy));
  else policiesByKey.delete(key);
}

export function getPackageNetworkPolicy(
  dataContextId: string,
  packageId: string,
): PackageNetworkPolicy | undefined {
  const policy = policiesByKey.get(`${dataContextId}:${packageId}`);
  return policy && copyOf(policy);
}

function copyOf({
  allowedHosts,
  credentials = [],
}: IsolatedNetworkDeclaration): PackageNetworkPolicy {
  return {
    allowedHosts: [...allowedHosts],
    credentials: credentials.map((credential) => ({ ...credential })),
  };
}
