/*
 * Turns a build's manifest into what the host stores and looks up: table definitions, catalog rows
 * and registry entries. The two steps nest rather than follow each other: the caller hands
 * `publishContracts` to `registerTables` as `onStaged`, so a contract that fails to register also
 * undoes the tables. `describeInstall` changes nothing and reports the outcome from the manifest
 * and the registry.
 */
import type { ContractRegistration } from '../sdk/contracts/types';
import { providedContracts } from '../sdk/package-loading/requirements';
import { isolatedContractToDefinition } from '../sdk/package-runtime/artifact/definition';
import { tableDeclarationsOf } from '../sdk/package-runtime/gateways/table-declaration';
import type {
  IsolatedInstallResult,
  IsolatedLifecycleOptions,
} from '../sdk/package-runtime/runtime';
import type { PackageBuild } from './build';
import { tableGatewayOf } from './services';

/** Stores the definitions of the build's tables, and then runs `onStaged`. If that fails, they are undone. */
export function registerTables(
  { manifest, services }: PackageBuild,
  onStaged: () => Promise<void>,
  { versionTag }: IsolatedLifecycleOptions,
): Promise<void> {
  const declarations = tableDeclarationsOf(manifest);
  // Without tables the gateway is not even looked up, so such a package installs where
  // `tableGatewayOf` would throw.
  if (declarations.length === 0) return onStaged();
  const isDraft = versionTag === 'dev';
  return tableGatewayOf(services).registerBatch(declarations, onStaged, { isDraft });
}

/** Writes the tools' catalog rows and makes the build's contracts the package's in the registry. */
export async function publishContracts(
  { manifest, services }: PackageBuild,
  { contractLifecycle, versionTag }: IsolatedLifecycleOptions,
  assertWanted: () => void,
  onRegistered?: () => void,
): Promise<void> {
  const { packageId, provides, tables } = manifest;
  const { registry } = services.options;
  const registrations = provides.map(
    (contract): ContractRegistration => ({
      definition: {
        ...isolatedContractToDefinition(contract, tables),
        ...(contractLifecycle === 'mutable' && { devTag: 'dev' }),
      },
      alsoImplements: contract.alsoImplements,
      exposes: contract.exposes,
      ...(versionTag !== 'dev' && { releaseOf: packageId }),
    }),
  );
  // `assertWanted` is asked here and not at the start, since the wish may lapse while the catalog
  // is at work. From there to `onRegistered` nothing is awaited, so no other code sees the
  // registry changed without its follow-up.
  function activate(revalidate?: () => void): void {
    assertWanted();
    revalidate?.();
    const { valid, errors } = registry.replaceBatch(packageId, registrations);
    // `onRegistered` is skipped then, and the throw lets the tables be undone.
    if (!valid) {
      const messages = errors.map(({ message }) => message);
      throw new Error(`Contract registration failed: ${messages.join('; ')}`);
    }
    onRegistered?.();
  }
  // A package's tests run without a store, and so without a catalog.
  if (!registry.toolCatalog) return activate();
  await registry.toolCatalog.publish(packageId, registrations, () => {}, activate);
}

export function describeInstall({ manifest, services }: PackageBuild): IsolatedInstallResult {
  const { registry } = services.options;
  return {
    provided: providedContracts(manifest.provides),
    consumes: manifest.consumes.map((consumed) => ({
      contractId: consumed.contractId,
      version: consumed.version,
      satisfied: registry.selectProvider(consumed) !== undefined,
    })),
  };
}
