/*
 * Declares the tables of tools and of tool tests, and guards partial writes to the tool catalog.
 * The zod schemas are the source of both the row types and the columns, which `defineSystemTable`
 * derives from them, so a change to a schema changes the stored table as well. `toolCatalogPatch`
 * checks an update against the field lists before it flags the object.
 */
import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { fieldSchema } from '../../orm/schema/fields';
import { flagToolCatalogPatch } from '../../orm/tool-catalog-patch-flag';
import { MAX_ACCESS_LEVEL, MIN_ACCESS_LEVEL } from '../../system/levels';
import { isCatalogContractId, isCatalogToolId } from '../../system/tool-catalog-ids';
import { defineSystemTable } from '../system-table';

export const IOSchemaType = { none: 'none', simple: 'simple', complex: 'complex' } as const;
/**
 * Shares its name with the constant: the value feeds `z.nativeEnum`, the type is the union of its
 * three texts.
 */
export type IOSchemaType = (typeof IOSchemaType)[keyof typeof IOSchemaType];

/**
 * Parsing fills in an empty list where `fields` is absent, so code that reads a parsed schema can
 * loop without a check.
 */
export const ioSchema = z.object({
  type: z.nativeEnum(IOSchemaType),
  fields: z.array(fieldSchema).default([]),
});
export type IOSchema = z.infer<typeof ioSchema>;

/** One of these texts, in a column of text: `z.enum` would give a column of any value. */
function oneOf<const Text extends string>(...texts: Text[]) {
  // Maps each text to itself: 'cap' and 'preserve' become `{ cap: 'cap', preserve: 'preserve' }`,
  // the enum object that zod expects.
  return z.nativeEnum(Object.fromEntries(texts.map((text) => [text, text])));
}

// No default: an absent level means something else than any number.
const level = z.number().int().min(MIN_ACCESS_LEVEL).max(MAX_ACCESS_LEVEL);

export const toolSchema = z.object({
  toolId: z.string().refine(isCatalogToolId, 'Invalid tool ID'),
  contractId: z.string().refine(isCatalogContractId, 'Invalid catalog contract ID').optional(),
  contractVersion: z.number().int().min(1).max(Number.MAX_SAFE_INTEGER).optional(),
  toolName: z.string().optional(),
  catalogIdentity: oneOf('deterministic', 'legacy-alias').optional(),
  catalogState: oneOf('resolved', 'unresolved', 'quarantined').optional(),
  catalogReason: z.string().optional(),
  name: z.string().describe('The name of the tool'),
  usageDescription: z.string(),
  detailedDescription: z.string().optional(),
  inputSchema: ioSchema.describe('The input schema of the tool'),
  outputSchema: ioSchema.describe('The output schema of the tool'),
  // The next five fields belong to rows from before contracts. Nothing runs `code`.
  configSchema: ioSchema.optional(),
  code: z.string().default(''),
  codeRepository: z.string().optional(),
  isAssistantRunner: z.boolean().optional(),
  packageId: zodPeerId.optional(),
  authorityPropagation: oneOf('cap', 'preserve').optional(),
  accessLevel: level.optional(),
  remoteAccessLevel: level.optional(),
});
export type Tool = z.infer<typeof toolSchema>;

export const Tools = defineSystemTable({
  name: 'Tools',
  description: 'Permanent public contract tool catalog and preserved legacy tools.',
  primaryKeyName: 'toolId',
  schema: toolSchema,
  iconClassName: 'bi bi-tools',
  indexes: [
    { fields: ['name'] },
    { fields: ['isAssistantRunner'] },
    { fields: ['contractId', 'contractVersion', 'toolName'] },
  ],
  versionNumber: 2,
});

/**
 * `input`, `output` and `mocks` take any value; nothing here compares them with the schemas of the
 * tool.
 */
export const toolTestSchema = z.object({
  toolTestId: zodPeerId,
  toolId: zodPeerId,
  description: z.string(),
  code: z.string().default(''),
  input: z.unknown(),
  output: z.unknown(),
  mocks: z.unknown().optional(),
});
export type ToolTest = z.infer<typeof toolTestSchema>;

export const ToolTests = defineSystemTable({
  name: 'ToolTests',
  description: 'Tests for tools',
  primaryKeyName: 'toolTestId',
  schema: toolTestSchema,
});

/**
 * A name added here also becomes writable through `toolCatalogPatch`, because the list is spread
 * into `toolCatalogPatchFields`.
 */
export const toolCatalogIdentityFields = [
  'contractId',
  'contractVersion',
  'toolName',
  'catalogIdentity',
  'catalogState',
  'catalogReason',
] as const;

export const toolCatalogContractDescriptiveFields = [
  'name',
  'usageDescription',
  'inputSchema',
  'outputSchema',
] as const;

export const toolCatalogSupplementalFields = ['detailedDescription'] as const;

/**
 * Levels, `code` and `packageId` are absent, so a patch cannot change who may run a tool or what a
 * legacy row holds.
 */
export const toolCatalogPatchFields = [
  'toolId',
  ...toolCatalogIdentityFields,
  ...toolCatalogContractDescriptiveFields,
  ...toolCatalogSupplementalFields,
] as const;

/** Marks the object as an update of only the columns it names; a name without a value clears its column. */
export function toolCatalogPatch(patch: Pick<Tool, 'toolId'> & Partial<Tool>): Tool {
  const allowed: readonly string[] = toolCatalogPatchFields;
  // Looks at keys, not values: `{ toolId, code: undefined }` is refused too, since a name without
  // a value would clear the column.
  const other = Object.keys(patch).find((key) => !allowed.includes(key));
  if (other !== undefined) throw new Error(`Tool catalog patches cannot write ${other}`);
  // The cast hides that required members such as `name` may be absent. Use the result for an
  // update, not as a complete row.
  return flagToolCatalogPatch(patch) as Tool;
}
