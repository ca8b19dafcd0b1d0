/*
 * Keeps the file in a package's folder that records the shapes of its provided contract versions.
 * Freezing reads that file, builds the manifest, compares both and writes back what is new; a
 * build uses the same reading and refusing functions but never writes the file.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { contractDefinitionSchema } from '../../sdk/contracts/registry/definition-schema';
import {
  describeFrozenContractChanges,
  FROZEN_CONTRACTS_FILE,
  type FrozenContract,
  type FrozenContracts,
  type FrozenContractsCheck,
  freezeContracts,
} from '../../sdk/contracts/registry/frozen-contracts';
import { providedDefinitions, readManifest } from '../build/manifest';
import { PackageFault } from '../build/package-fault';
import { readJsonFile } from './json-file';

const frozenContractsSchema = z.object({
  contracts: z.array(contractDefinitionSchema.extend({ frozenBy: z.string() })),
});

/** Records the shape of each contract version that the package provides. Answers the new ones. */
export async function freezePackageContracts(folder: string): Promise<FrozenContract[]> {
  const existing = readFrozenContracts(folder);
  const manifest = await readManifest(folder, { frozen: existing });
  const { frozen, added, check } = freezeContracts(
    existing,
    providedDefinitions(manifest),
    manifest.version,
  );
  // Has to come before the write, or a changed shape could reach the file together with new
  // versions.
  refuseChangedShapes(check);
  // With nothing new the file is left untouched.
  if (added.length > 0) {
    writeFileSync(join(folder, FROZEN_CONTRACTS_FILE), `${JSON.stringify(frozen, null, 2)}\n`);
  }
  return added;
}

export function readFrozenContracts(folder: string): FrozenContracts | undefined {
  const path = join(folder, FROZEN_CONTRACTS_FILE);
  // A missing file means that nothing is frozen yet, which is no error; a malformed one is.
  return existsSync(path) ? readJsonFile(path, frozenContractsSchema) : undefined;
}

export function refuseChangedShapes(check: FrozenContractsCheck): void {
  const changes = describeFrozenContractChanges(check);
  // All changes go into one fault, a line for each.
  if (changes.length > 0) throw new PackageFault(FROZEN_CONTRACTS_FILE, changes.join('\n'));
}
