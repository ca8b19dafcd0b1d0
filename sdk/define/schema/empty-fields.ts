import type { z } from 'zod';
import { isPlainObject } from '../../util/plain-object';
import { canBeAbsent, isObjectSchema, unwrapSchema } from './wrappers';

/** Drops each null or missing field that the schema lets be absent. Answers the very same value when there is none. */
export function withoutEmptySchemaFields(
  schema: z.ZodTypeAny | undefined,
  value: unknown,
): unknown {
  if (!schema) return value;
  const { core, isArray } = unwrapSchema(schema);
  if (!isObjectSchema(core)) return value;
  if (!isArray) return withoutEmptyMembers(core, value);
  if (!Array.isArray(value)) return value;
  const elements = value.map((element) => withoutEmptyMembers(core, element));
  return elements.every((element, index) => element === value[index]) ? value : elements;
}

/** Parses a value that has crossed a border, where an empty field arrives as null. */
export function parseWithoutEmptyFields(schema: z.ZodTypeAny | undefined, value: unknown): unknown {
  return schema ? schema.parse(toParse(schema, value)) : value;
}

/** The value's non-empty fields, without what every object inherits: a field may be named "constructor". */
export function toParse(schema: z.ZodTypeAny, value: unknown): unknown {
  const given = withoutEmptySchemaFields(schema, value);
  // Any other schema may answer this very value, which the package then works with.
  const isCopied = isObjectSchema(unwrapSchema(schema).core) && isPlainObject(given);
  return isCopied ? Object.assign(Object.create(null), given) : given;
}

function withoutEmptyMembers(schema: z.AnyZodObject, value: unknown): unknown {
  if (!isPlainObject(value)) return value;
  let copy: Record<string, unknown> | undefined;
  for (const [name, member] of Object.entries<z.ZodTypeAny>(schema.shape)) {
    if (!Object.hasOwn(value, name)) continue;
    const given = value[name];
    if (given === null || given === undefined) {
      if (!canBeAbsent(member)) continue;
      copy ??= { ...value };
      delete copy[name];
    } else {
      const cleaned = withoutEmptySchemaFields(member, given);
      if (Object.is(cleaned, given)) continue;
      copy ??= { ...value };
      copy[name] = cleaned;
    }
  }
  return copy ?? value;
}
