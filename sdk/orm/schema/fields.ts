import { z } from 'zod';
import { isPlainObject } from '../../util/plain-object';
import { type Field, FieldType, type Row } from '../types';
import { FILE_SUBTYPE } from './id-schema';

/** A field declaration without its name, as it describes a single value. */
export const unnamedFieldSchema = z.object({
  description: z.string().optional(),
  type: z.nativeEnum(FieldType),
  defaultValue: z.unknown().optional(),
  optional: z.boolean().optional(),
  isArray: z.boolean().optional(),
  subType: z.string().optional(),
  fields: z.lazy((): z.ZodType<Field[]> => z.array(fieldSchema)).optional(),
  enumValues: z.array(z.union([z.string(), z.number(), z.boolean()])).optional(),
});

export const fieldSchema: z.ZodType<Field> = z
  .object({ name: z.string() })
  .merge(unnamedFieldSchema);

export { FILE_SUBTYPE };

export function isFileReferenceField(field: Pick<Field, 'type' | 'subType'>): boolean {
  return field.type === FieldType.id && field.subType === FILE_SUBTYPE;
}

/** What decides whether two table definitions differ; defaults, enumerations and nesting don't. */
export function comparableTableFields(fields: readonly Field[]): Field[] {
  return fields.map(({ name, description, type, optional, isArray, subType }) => ({
    name,
    ...(description !== undefined && { description }),
    type,
    ...(optional !== undefined && { optional }),
    ...(isArray !== undefined && { isArray }),
    ...(subType !== undefined && { subType }),
  }));
}

/** The fields as they can be stored or sent: a default that is a producer is code, and stays here. */
export function storableFields(fields: readonly Field[]): Field[] {
  return fields.map((field) => {
    const storable = { ...field };
    if (typeof field.defaultValue === 'function') delete storable.defaultValue;
    if (field.fields) storable.fields = storableFields(field.fields);
    return storable;
  });
}

/** Drops the null and absent members of optional and defaulted fields, without changing the value itself. */
export function withoutEmptyFields(fields: readonly Field[], value: Row): Row;
export function withoutEmptyFields(fields: readonly Field[], value: unknown): unknown;
export function withoutEmptyFields(fields: readonly Field[], value: unknown): unknown {
  if (!isPlainObject(value)) return value;
  let result = value;
  for (const field of fields) {
    if (!Object.hasOwn(value, field.name)) continue;
    const member = value[field.name];
    if (member === null || member === undefined) {
      if (!field.optional && field.defaultValue === undefined) continue;
      if (result === value) result = { ...value };
      delete result[field.name];
    } else if (field.fields) {
      const cleaned = cleanMember(field.fields, member, field.isArray);
      if (!Object.is(cleaned, member)) result = { ...result, [field.name]: cleaned };
    }
  }
  return result;
}

function cleanMember(fields: readonly Field[], member: unknown, isArray = false): unknown {
  if (!isArray || !Array.isArray(member)) return withoutEmptyFields(fields, member);
  const cleaned = member.map((element: unknown) => withoutEmptyFields(fields, element));
  return cleaned.every((element, index) => Object.is(element, member[index])) ? member : cleaned;
}
