/*
 * Turns a package folder into the files of its `dist`. The manifest comes first, because its
 * execution mode decides how the provider script is bundled; that script and the two screen
 * bundles are then made side by side. All results stay in memory until each step has succeeded,
 * and only then does writing begin.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { checkFrozenContracts } from '../../sdk/contracts/registry/frozen-contracts';
import { serializeIsolatedPackageArtifact } from '../../sdk/package-runtime/artifact/text';
import type { IsolatedPackageManifest } from '../../sdk/package-runtime/artifact/types';
import { readFrozenContracts, refuseChangedShapes } from '../contracts/frozen-file';
import { providedDefinitions, readManifest } from './manifest';
import { bundleProviderSource } from './provider-source';
import { bundleScreens } from './screens';

/** Builds the package in that folder into its `dist`. A failed build leaves the last one there. */
export async function buildPackage(folder: string): Promise<IsolatedPackageManifest> {
  const frozen = readFrozenContracts(folder);
  const manifest = await readManifest(folder, { frozen });
  // Compared before any bundling, so a changed shape of a frozen version ends the build early.
  // Without a frozen file there is nothing to compare with.
  if (frozen) refuseChangedShapes(checkFrozenContracts(frozen, providedDefinitions(manifest)));
  const [providerSource, routes, uis] = await Promise.all([
    bundleProviderSource(folder, manifest.executionMode),
    bundleScreens(folder, 'routes'),
    bundleScreens(folder, 'uis'),
  ]);
  writeOutputs(join(folder, 'dist'), {
    'routes.bundle.js': routes,
    'uis.bundle.js': uis,
    'manifest.json': `${JSON.stringify(manifest, null, 2)}\n`,
    'package.bundle.js': serializeIsolatedPackageArtifact({ manifest, providerSource }),
  });
  return manifest;
}

/** Puts each file in place by a rename: the application may read the folder at any moment. */
function writeOutputs(dist: string, textsByName: Record<string, string | undefined>): void {
  mkdirSync(dist, { recursive: true });
  for (const [name, text] of Object.entries(textsByName)) {
    const path = join(dist, name);
    // A package without `src/uis.ts` gives undefined here, and the `uis.bundle.js` of an earlier
    // build must not outlive its source. `force` lets a file that never existed pass.
    if (text === undefined) {
      rmSync(path, { force: true });
    } else {
      // The partial file lies in the same folder, so the rename stays within one file system.
      writeFileSync(`${path}.partial`, text);
      renameSync(`${path}.partial`, path);
    }
  }
}
