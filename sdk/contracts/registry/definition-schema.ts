import { z } from 'zod';
import { fieldSchema, unnamedFieldSchema } from '../../orm/schema/fields';
import { FieldType } from '../../orm/types';

const name = z.string().min(1);
const fields = z.array(fieldSchema);

/** A definition from outside. The id is checked for its characters only, not for its time part. */
export const contractDefinitionSchema = z.object({
  contractId: z.string().regex(/^[A-Za-z0-9]{25}$/),
  version: z.number().int().min(1).max(Number.MAX_SAFE_INTEGER),
  // Unchecked, but kept: a parsed definition that lost its tag would count as stable.
  devTag: z.custom<string>().optional(),
  name,
  description: z.string(),
  tables: z.array(z.object({ name, description: z.string(), primaryKeyName: name, fields })),
  tools: z.array(
    z.object({
      name,
      usageDescription: z.string(),
      inputFields: fields,
      outputFields: fields,
      remoteAccessLevel: z.number().optional(),
      requiresWorkflowRun: z.boolean().optional(),
    }),
  ),
  observables: z.array(
    z.object({
      name,
      description: z.string(),
      valueType: z.nativeEnum(FieldType),
      value: unnamedFieldSchema.optional(),
      writable: z.boolean(),
    }),
  ),
  events: z.array(z.object({ name, description: z.string(), payloadFields: fields })).optional(),
  requiresUserContext: z.boolean().optional(),
});
