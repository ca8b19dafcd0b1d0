import type { z } from 'zod';
import type { Field, FieldType } from '../../orm/types';

const GENERATED_FIELD = Symbol.for('@orvel-app/orvel-sdk/generated-field');

export interface GeneratedFieldMetadata {
  shape: Omit<Field, 'name'>;
  valueType?: FieldType;
}

/**
 * A copy of the schema whose declaration in the manifest is fixed instead of derived. With it
 * `orvel-package contract add` repeats a contract exactly where no schema would say the same.
 *
 * @example
 * z.object({ picture: generatedField(z.any(), { type: 'blob' }) });
 */
export function generatedField<Schema extends z.ZodTypeAny>(
  schema: Schema,
  shape: GeneratedFieldMetadata['shape'],
  valueType?: FieldType,
): Schema {
  const copy = schema.describe(schema.description ?? '');
  copy._def[GENERATED_FIELD] = { shape, ...(valueType && { valueType }) };
  return copy;
}

export function generatedFieldMetadata(schema: z.ZodTypeAny): GeneratedFieldMetadata | undefined {
  return schema._def[GENERATED_FIELD];
}
