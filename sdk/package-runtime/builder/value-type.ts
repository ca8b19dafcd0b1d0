/*
 * Works out the field type of a schema's value in two steps. It first walks every schema it can
 * reach from the root and throws at one that JSON can't hold. Then it takes the type from
 * generated metadata or, failing that, unwraps the schema until its kind decides. Since the walk
 * comes first, even a schema with a generated type is refused for a date deep inside it.
 */
import type { z } from 'zod';
import { generatedFieldMetadata } from '../../define/schema/generated-field';
import { schemaKind, wrappedSchema } from '../../define/schema/wrappers';
import { FieldType } from '../../orm/types';

const NON_JSON_KINDS: readonly string[] = [
  'ZodDate',
  'ZodBigInt',
  'ZodSymbol',
  'ZodFunction',
  'ZodMap',
  'ZodSet',
  'ZodPromise',
  'ZodNaN',
];

/** The type that consumers are told an observable's value has. Fails unless the value is JSON. */
export function schemaValueType(name: string, schema: z.ZodTypeAny): FieldType {
  // A set's iteration reaches what is added meanwhile, and each part only once.
  const parts = new Set([schema]);
  for (const part of parts) {
    if (!isJson(part)) {
      throw new Error(`Observable ${name} schema uses ${schemaKind(part)}; its value must be JSON`);
    }
    for (const inner of partsOf(part)) parts.add(inner);
  }
  return generatedFieldMetadata(schema)?.valueType ?? valueTypeOf(schema);
}

export function literalType({ _def: { value } }: z.ZodTypeAny): FieldType {
  const type = typeof value;
  return type === 'string' || type === 'number' || type === 'boolean' ? type : FieldType.any;
}

function isJson(schema: z.ZodTypeAny): boolean {
  // The value decides here, as the kind is the same for z.literal('a'), which passes, and
  // z.literal(5n), which fails.
  if (schemaKind(schema) === 'ZodLiteral')
    return !['bigint', 'symbol'].includes(typeof schema._def.value);
  return !NON_JSON_KINDS.includes(schemaKind(schema));
}

function partsOf({ _def: definition }: z.ZodTypeAny): z.ZodTypeAny[] {
  return [
    ...Object.values(definition.shape?.() ?? {}),
    ...(definition.items ?? []),
    ...(definition.options ?? []),
    ...[
      'catchall',
      'type',
      'innerType',
      'schema',
      'valueType',
      'rest',
      'left',
      'right',
      'in',
      'out',
    ].map((key) => definition[key]),
    definition.getter?.(),
  ].filter(Boolean);
}

function valueTypeOf(schema: z.ZodTypeAny): FieldType {
  const definition = schema._def;
  if (definition.fieldType) return definition.fieldType;
  switch (schemaKind(schema)) {
    case 'ZodOptional':
    case 'ZodNullable':
      return FieldType.any;
    case 'ZodString':
    case 'ZodEnum':
      return FieldType.string;
    case 'ZodNumber':
      return FieldType.number;
    case 'ZodBoolean':
      return FieldType.boolean;
    case 'ZodObject':
    case 'ZodRecord':
    case 'ZodArray':
    case 'ZodTuple':
      return FieldType.object;
    case 'ZodNativeEnum':
      // A numeric enum also maps back to its names: { A: 0 } has the values 'A' and 0 at runtime,
      // so one finite number is enough to rule out `string`.
      return Object.values(definition.values).some(Number.isFinite)
        ? FieldType.any
        : FieldType.string;
    case 'ZodLiteral':
      return literalType(schema);
  }
  // A transform can return something of another type than it was given, so the schema inside it
  // says nothing about the result.
  const inner = definition.effect?.type === 'transform' ? undefined : wrappedSchema(schema);
  return inner ? valueTypeOf(inner) : FieldType.any;
}
