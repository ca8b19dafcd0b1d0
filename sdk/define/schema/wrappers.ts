import type { z } from 'zod';

/** A field's schema with its wrappers, and at most one array, taken off. */
export interface UnwrappedSchema {
  /** A transform or a second array is not entered, and is the core itself. */
  core: z.ZodTypeAny;
  isArray: boolean;
  isOptional: boolean;
  isNullable: boolean;
  /** A default or a catch. */
  hasDefault: boolean;
  /** Inside the array, an element may be null or missing. */
  hasEmptyElements: boolean;
}

/** Schemas are told apart by name, not by class: a package brings its own copy of the library. */
export function schemaKind(schema: z.ZodTypeAny): `${z.ZodFirstPartyTypeKind}` {
  return schema._def.typeName;
}

export function isObjectSchema(schema: unknown): schema is z.AnyZodObject {
  return isSchema(schema) && schemaKind(schema) === 'ZodObject';
}

export function isSchema(value: unknown): value is z.ZodTypeAny {
  return typeof value === 'object' && value !== null && '_def' in value && 'safeParse' in value;
}

export function unwrapSchema(schema: z.ZodTypeAny): UnwrappedSchema {
  const found: UnwrappedSchema = {
    core: schema,
    isArray: false,
    isOptional: false,
    isNullable: false,
    hasDefault: false,
    hasEmptyElements: false,
  };
  for (;;) {
    const kind = schemaKind(found.core);
    const entersArray = kind === 'ZodArray' && !found.isArray;
    const inner = entersArray ? found.core._def.type : wrappedSchema(found.core);
    if (!inner || isTransform(found.core)) return found;
    if (found.isArray) {
      found.hasEmptyElements ||= kind === 'ZodOptional' || kind === 'ZodNullable';
    } else {
      found.isOptional ||= kind === 'ZodOptional';
      found.isNullable ||= kind === 'ZodNullable';
      found.hasDefault ||= kind === 'ZodDefault' || kind === 'ZodCatch';
    }
    found.isArray ||= entersArray;
    found.core = inner;
  }
}

/** Whether a field of this schema may be left out. */
export function canBeAbsent(schema: z.ZodTypeAny): boolean {
  const { core, isArray, isOptional, hasDefault } = unwrapSchema(schema);
  return (
    isOptional || hasDefault || (!isArray && isTransform(core) && canBeAbsent(core._def.schema))
  );
}

/** What a wrapper or an effect holds. An array is no wrapper. */
export function wrappedSchema(schema: z.ZodTypeAny): z.ZodTypeAny | undefined {
  switch (schemaKind(schema)) {
    case 'ZodOptional':
    case 'ZodNullable':
    case 'ZodDefault':
    case 'ZodCatch':
    case 'ZodReadonly':
      return schema._def.innerType;
    case 'ZodBranded':
      return schema._def.type;
    case 'ZodEffects':
      return schema._def.schema;
    default:
      return undefined;
  }
}

/** An effect that changes the value, before or after it is checked. */
function isTransform(schema: z.ZodTypeAny): boolean {
  return schemaKind(schema) === 'ZodEffects' && schema._def.effect.type !== 'refinement';
}
