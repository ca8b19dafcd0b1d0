/*
 * Turns zod schemas into the field declarations of a manifest. The data layer's schemaToFields
 * lists the members; declareFields then refuses unsuitable nullables, and declareField builds each
 * entry, calling declareFields again for nested objects. What differs between rows, inputs and
 * payloads is a typing rule, passed down unchanged so that nested fields follow the same one.
 * Values of observables take a side entrance, since they have no name and may be null.
 */
import type { z } from 'zod';
import { generatedFieldMetadata } from '../../define/schema/generated-field';
import {
  canBeAbsent,
  isObjectSchema,
  schemaKind,
  type UnwrappedSchema,
  unwrapSchema,
  wrappedSchema,
} from '../../define/schema/wrappers';
import { schemaToFields, zodEnumValues } from '../../orm/schema/schema-to-fields';
import { type Field, FieldType } from '../../orm/types';
import { deepEqual } from '../../util/deep-equal';
import { enumValueFits } from '../artifact/validate-fields';
import { ISOLATED_MAX_FIELD_DEPTH } from '../artifact/vocabulary';
import { literalType } from './value-type';

type Typing = Pick<Field, 'type' | 'optional' | 'isArray'>;

/** The rules by which a kind of declaration types its fields. */
type TypingRule = (listed: Field, schema: z.ZodTypeAny, unwrapped: UnwrappedSchema) => Typing;

/** The field declarations of an object schema. In input mode a field with a default is optional. */
export function irFields(schema: z.AnyZodObject, isInput = false, depth = 1, prefix = ''): Field[] {
  return declareFields(schema, isInput ? inputTyping : rowTyping, depth, prefix);
}

export function payloadFields(schema: z.AnyZodObject): Field[] {
  // The listed type is ignored, because a payload's type is worked out from the schema alone.
  return declareFields(schema, (_listed, member) => payloadTyping(member), 1, '');
}

/** The nameless declaration of an observable's value, which unlike a field may be null. */
export function valueDeclaration(schema: z.ZodTypeAny): Omit<Field, 'name'> {
  const generated = generatedFieldMetadata(schema);
  // A generated field brings its finished shape, which is taken as it is.
  if (generated) return generated.shape;
  let inner = schema;
  // The outer layers come off so that the inner type can be read, and return below as optional:
  // z.string().nullable() becomes type string with optional true.
  while (['ZodOptional', 'ZodNullable'].includes(schemaKind(inner))) inner = inner._def.innerType;
  const [listed] = schemaToFields({ shape: { value: inner } });
  const { name: _name, ...declared } = declareField(listed!, inner, rowTyping, 1, 'value');
  const { isOptional, isNullable } = unwrapSchema(schema);
  return { ...declared, ...((isOptional || isNullable) && { optional: true }) };
}

function declareFields(
  schema: z.AnyZodObject,
  rule: TypingRule,
  depth: number,
  prefix: string,
): Field[] {
  return schemaToFields(schema).map((listed) => {
    const member: z.ZodTypeAny = schema.shape[listed.name];
    const path = prefix ? `${prefix}.${listed.name}` : listed.name;
    const generated = generatedFieldMetadata(member);
    // Leaves before the nullable check, so generatedField(z.string().nullable(), { type: 'blob' })
    // is accepted.
    if (generated) return { name: listed.name, ...generated.shape };
    refuseNullable(unwrapSchema(member), path);
    return declareField(listed, member, rule, depth, path);
  });
}

function declareField(
  listed: Field,
  schema: z.ZodTypeAny,
  rule: TypingRule,
  depth: number,
  path: string,
): Field {
  const { name, description, subType, defaultValue } = listed;
  const unwrapped = unwrapSchema(schema);
  const { core, isNullable, isOptional, hasEmptyElements } = unwrapped;
  const { type, optional, isArray } = rule(listed, schema, unwrapped);
  // A list whose elements may be empty gets no enumeration, as its values would not cover the
  // empty ones. The Set drops repeated values.
  const enumValues = hasEmptyElements ? [] : [...new Set(zodEnumValues(core))];
  const isEnumerated =
    enumValues.length > 0 && enumValues.every((value) => enumValueFits(value, type));
  // Depth starts at 1, so objects open up to level 16; there an object field is still declared,
  // but without its fields. For a list, core is the element's schema, which lets lists of objects
  // nest too.
  const nests =
    type === FieldType.object && depth < ISOLATED_MAX_FIELD_DEPTH && isObjectSchema(core);
  const fields = nests ? declareFields(core, rule, depth + 1, path) : [];
  return {
    name,
    type,
    ...(description !== undefined && { description }),
    ...((optional || (isNullable && isOptional)) && { optional: true }),
    ...(isArray && { isArray }),
    ...(subType !== undefined && { subType }),
    ...(survivesJson(defaultValue) && { defaultValue }),
    ...(isEnumerated && { enumValues }),
    ...(fields.length > 0 && { fields }),
  };
}

/**
 * Nullable passes only together with optional and without a default. The default is tested first
 * because its remedy differs: dropping .nullable(), not adding .optional().
 */
function refuseNullable(
  { isNullable, isOptional, hasDefault }: UnwrappedSchema,
  path: string,
): void {
  if (isNullable && hasDefault) {
    throw new Error(
      `Field "${path}" has a default and uses .nullable(); an empty field gets its default in Orvel, so drop .nullable()`,
    );
  }
  if (isNullable && !isOptional) {
    throw new Error(
      `Field "${path}" uses .nullable(); an empty field is a missing field in Orvel, so use .optional() (a null sent for it is removed)`,
    );
  }
}

/** Whether a value survives in a manifest, which is JSON: a date becomes a text that its field refuses. */
function survivesJson(value: unknown): boolean {
  // JSON.stringify throws on a bigint, so that is ruled out first. For undefined it answers
  // undefined, so a field without a default gets no defaultValue. A date comes back as text,
  // differs from the original and is dropped as well.
  const text = typeof value === 'bigint' ? undefined : JSON.stringify(value);
  return text !== undefined && deepEqual(JSON.parse(text), value);
}

/** The data layer's own typing, with enumerations and literals narrowed from "any". */
function rowTyping(listed: Field, _schema: z.ZodTypeAny, unwrapped: UnwrappedSchema): Typing {
  const { core, isArray, isNullable, hasEmptyElements } = unwrapped;
  // A declared type says that each element is there, and is no list itself.
  if (isArray && (hasEmptyElements || schemaKind(core) === 'ZodArray')) {
    // Only the element type widens: z.array(z.array(z.number())) stays a list, now of "any".
    return { ...listed, type: FieldType.any };
  }
  // Narrowing applies to "any" alone, and a nullable schema keeps its listed type.
  if (listed.type !== FieldType.any || isNullable) return listed;
  if (schemaKind(core) === 'ZodEnum') return { ...listed, type: FieldType.string };
  return schemaKind(core) === 'ZodLiteral' ? { ...listed, type: literalType(core) } : listed;
}

function inputTyping(listed: Field, schema: z.ZodTypeAny, unwrapped: UnwrappedSchema): Typing {
  // Replaces the row's answer: a member with a default is required in a row, but may be absent
  // from an input.
  return { ...rowTyping(listed, schema, unwrapped), optional: canBeAbsent(schema) };
}

/** Describes what the schema gives, not what it takes: a payload is parsed before it is sent. */
function payloadTyping(schema: z.ZodTypeAny): Typing {
  const definition = schema._def;
  // A fieldType set on the schema itself goes before its zod kind.
  if (definition.fieldType) return { type: definition.fieldType };
  switch (schemaKind(schema)) {
    case 'ZodOptional':
    case 'ZodNullable':
      return { ...payloadTyping(definition.innerType), optional: true };
    case 'ZodPipeline':
      // What leaves a pipeline is its out side, so the input side is ignored.
      return payloadTyping(definition.out);
    case 'ZodString':
    case 'ZodEnum':
      return { type: FieldType.string };
    case 'ZodNumber':
      return { type: FieldType.number };
    case 'ZodBoolean':
      return { type: FieldType.boolean };
    case 'ZodDate':
      return { type: FieldType.Date };
    case 'ZodObject':
    case 'ZodRecord':
      return { type: FieldType.object };
    case 'ZodArray': {
      // The same rule as for rows: elements that may be missing, or are lists themselves, make the
      // element type "any".
      const { type, optional, isArray } = payloadTyping(definition.type);
      return { type: optional || isArray ? FieldType.any : type, isArray: true };
    }
    case 'ZodTuple':
      return { type: FieldType.any, isArray: true };
    case 'ZodLiteral':
      return { type: literalType(schema) };
  }
  // The result of a transform or catch can't be read from the schema inside, so
  // z.string().optional().transform(Number) becomes an optional "any". Other wrappers are looked
  // through: z.number().default(1) gives a required number. A kind with nothing inside, such as a
  // union, ends as an optional "any" too.
  const isOpaque = schemaKind(schema) === 'ZodCatch' || definition.effect?.type === 'transform';
  const inner = isOpaque ? undefined : wrappedSchema(schema);
  return inner ? payloadTyping(inner) : { type: FieldType.any, optional: true };
}
