import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { contractDefinitionSchema } from '../../sdk/contracts/registry/definition-schema';
import type { DescribedContract } from '../../sdk/contracts/system/contract-catalog';
import { declarationSource } from './declaration-source';
import { readJsonFile } from './json-file';

const describedContractSchema = z.object({
  definition: contractDefinitionSchema,
  tools: z.array(z.object({ name: z.string() })).optional(),
  tables: z.array(z.object({ name: z.string() })).optional(),
});

/** Writes a saved answer of `getContractDefinition` as a declaration. Answers the new file's path. */
export function addContract(folder: string, savedAnswerPath: string): string {
  const described = readJsonFile<DescribedContract>(savedAnswerPath, describedContractSchema);
  const { name, version } = described.definition;
  // The name is another author's text, and becomes a path and an identifier.
  const words = name.toLowerCase().match(/[a-z][a-z0-9]*/g) ?? ['added'];
  const file = `src/contracts/${words.join('-')}-v${Number(version)}.ts`;
  const exportName = `${words.join('-').replace(/-(.)/g, (_, letter) => letter.toUpperCase())}Contract`;
  mkdirSync(dirname(join(folder, file)), { recursive: true });
  writeFileSync(join(folder, file), declarationSource(exportName, described));
  return file;
}
