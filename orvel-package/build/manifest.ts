/*
 * Makes the manifest from the loaded declaration and validates it, and turns a manifest's provided
 * contracts back into definitions that can be compared with frozen ones.
 */
import type { ContractDefinition } from '../../sdk/contracts/types';
import { isolatedContractToDefinition } from '../../sdk/package-runtime/artifact/definition';
import type { IsolatedPackageManifest } from '../../sdk/package-runtime/artifact/types';
import { validateIsolatedPackageArtifact } from '../../sdk/package-runtime/artifact/validate';
import { DEFERRED_PROVIDER_SOURCE } from '../../sdk/package-runtime/artifact/vocabulary';
import {
  buildPackageManifest,
  type ManifestOptions,
} from '../../sdk/package-runtime/builder/build-manifest';
import { errorMessage } from '../../sdk/util/errors';
import { DECLARATION_FILE, loadDeclaration } from './declaration';
import { PackageFault } from './package-fault';

/** The manifest of the package in that folder, checked more strictly than a host will check it. */
export async function readManifest(
  folder: string,
  options: ManifestOptions,
): Promise<IsolatedPackageManifest> {
  // Stays outside the `try`: its faults already name their place, and would otherwise get a second
  // one in front.
  const definition = await loadDeclaration(folder);
  try {
    const manifest = buildPackageManifest(definition, options);
    // The provider script is bundled only after this, as it needs the manifest's execution mode.
    // The check therefore runs with a constant for the source.
    return validateIsolatedPackageArtifact(
      { manifest, providerSource: DEFERRED_PROVIDER_SOURCE },
      { strict: true },
    );
  } catch (error) {
    throw new PackageFault(DECLARATION_FILE, errorMessage(error));
  }
}

export function providedDefinitions({
  provides,
  tables,
}: IsolatedPackageManifest): ContractDefinition[] {
  // The tables are handed to each contract, since the manifest holds them beside its contracts.
  return provides.map((contract) => isolatedContractToDefinition(contract, tables));
}
