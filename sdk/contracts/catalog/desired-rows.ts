/*
 * Derives the catalog rows that a set of contract definitions calls for, and fails when the ids in
 * it collide. Migrated ids are indexed on first use, and a call checks its definitions against its
 * own copy of that index. The texts of a row come from the same function that describes catalog
 * entries, so both use the contract's words.
 */
import type { Tool } from '../../data/tools/tools';
import { storableFields } from '../../orm/schema/fields';
import { toolCatalogIds, validateToolCatalogCollision } from '../../system/tool-catalog-ids';
import { toolCatalogMigrations } from '../../system/tool-catalog-migrations';
import type { ContractDefinition, ContractTool } from '../types';
import { resolvedCatalogIdentity } from './rules';

/** Made once: each package's start asks three times. */
let migratedTargetKeysById: ReadonlyMap<string, string> | undefined;

/** The row that each tool of the definitions should have under each of its catalog ids. */
export function desiredRows(definitions: readonly ContractDefinition[]): Tool[] {
  migratedTargetKeysById ??= indexMigrations();
  // The collision checks fill the map they are given. Without a copy, the claims of one call would
  // stay in the shared index and count against the next.
  const targetKeysById = new Map(migratedTargetKeysById);
  return definitions.flatMap((definition) => [...rowsOf(definition, targetKeysById)]);
}

function indexMigrations(): Map<string, string> {
  const targetKeysById = new Map<string, string>();
  for (const migration of toolCatalogMigrations) {
    validateToolCatalogCollision(targetKeysById, migration.toolId, migration);
  }
  return targetKeysById;
}

function* rowsOf(
  { contractId, version, tools }: ContractDefinition,
  targetKeysById: Map<string, string>,
): Iterable<Tool> {
  // Names must be unique within one contract only; two contracts may both declare `rake`.
  const names = new Set<string>();
  for (const tool of tools) {
    const { name } = tool;
    if (names.has(name)) throw new Error(`Duplicate contract tool: ${name}`);
    names.add(name);
    const target = { contractId, version, toolName: name };
    for (const toolId of toolCatalogIds(target)) {
      validateToolCatalogCollision(targetKeysById, toolId, target);
      yield {
        toolId,
        name,
        code: '',
        ...describedBy(tool),
        ...resolvedCatalogIdentity(toolId, target),
      };
    }
  }
}

/** What a row says of the tool, in the words of its contract. */
export function describedBy({ usageDescription, inputFields, outputFields }: ContractTool) {
  return {
    usageDescription,
    inputSchema: { type: 'simple', fields: storableFields(inputFields) },
    outputSchema: { type: 'simple', fields: storableFields(outputFields) },
  } satisfies Partial<Tool>;
}
