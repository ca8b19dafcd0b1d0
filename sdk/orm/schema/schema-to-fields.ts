import { z } from 'zod';
import { type Field, FieldType, type RowSchema } from '../types';
import type { FieldAnnotations } from './id-schema';

type EnumValues = NonNullable<Field['enumValues']>;

/** What lies inside and around a member's schema once its wrappers are taken off. */
interface Unwrapped extends FieldAnnotations {
  core: z.ZodTypeAny;
  isArray: boolean;
  /** The member, or each of its elements, is always a value of the core. */
  isExactlyCore: boolean;
}

// Schemas are told apart by name, not by class: a package may bring its own copy of the library.
const Kind = z.ZodFirstPartyTypeKind;

export function schemaToFields(schema: Pick<RowSchema, 'shape'>): Field[] {
  return Object.entries<z.ZodTypeAny>(schema.shape).map(([name, member]) => {
    const { core, isArray, isExactlyCore, fieldType, subType } = unwrap(member);
    const type = typeOf(core, fieldType);
    const defaultValue = defaultOf(member);
    const enumValues = isExactlyCore ? [...new Set(zodEnumValues(core))] : [];
    return {
      name,
      ...(member.description !== undefined && { description: member.description }),
      type,
      ...(defaultValue !== undefined && { defaultValue }),
      ...(member._def.typeName === Kind.ZodOptional && { optional: true }),
      isArray,
      ...(type === fieldType && subType !== undefined && { subType }),
      ...(enumValues.length > 0 && { enumValues }),
    };
  });
}

/** The values that an enumeration, a literal or a union of such allows. */
export function zodEnumValues({ _def: definition }: z.ZodTypeAny): EnumValues | undefined {
  switch (definition.typeName) {
    case Kind.ZodEnum:
      return [...definition.values];
    case Kind.ZodNativeEnum:
      return nativeEnumValues(definition.values);
    case Kind.ZodLiteral:
      return ['string', 'number', 'boolean'].includes(typeof definition.value)
        ? [definition.value]
        : undefined;
    case Kind.ZodUnion: {
      const lists: (EnumValues | undefined)[] = definition.options.map(zodEnumValues);
      return lists.every((list) => list !== undefined) ? lists.flat() : undefined;
    }
    default:
      return undefined;
  }
}

/** A numeric enumeration also maps each number back to its name; those entries are no values. */
function nativeEnumValues(entries: z.EnumLike): EnumValues {
  return Object.values(entries).filter((value) => typeof entries[value] !== 'number');
}

function unwrap(member: z.ZodTypeAny): Unwrapped {
  const found: Unwrapped = { core: member, isArray: false, isExactlyCore: true };
  for (let schema: z.ZodTypeAny | undefined = member; schema; schema = innerSchemaOf(schema)) {
    const { typeName, fieldType, subType } = schema._def;
    const loosensElements = [Kind.ZodArray, Kind.ZodOptional, Kind.ZodDefault].includes(typeName);
    if (typeName === Kind.ZodNullable || (found.isArray && loosensElements)) {
      found.isExactlyCore = false;
    }
    found.isArray ||= typeName === Kind.ZodArray;
    found.fieldType = fieldType ?? found.fieldType;
    found.subType = subType ?? found.subType;
    found.core = schema;
  }
  return found;
}

function innerSchemaOf({ _def: definition }: z.ZodTypeAny): z.ZodTypeAny | undefined {
  return definition.innerType ?? definition.schema ?? definition.type;
}

function typeOf(core: z.ZodTypeAny, annotatedType: FieldType | undefined): FieldType {
  switch (core._def.typeName) {
    case Kind.ZodString:
      return annotatedType ?? FieldType.string;
    case Kind.ZodNumber:
      return FieldType.number;
    case Kind.ZodBoolean:
      return FieldType.boolean;
    case Kind.ZodDate:
      return FieldType.Date;
    case Kind.ZodObject:
      return FieldType.object;
    case Kind.ZodNativeEnum:
      return Object.values(core._def.values).some((value) => typeof value === 'number')
        ? FieldType.number
        : FieldType.string;
    default:
      return FieldType.any;
  }
}

/** The source of a plain default's function. Any other produces values, and must not be called here. */
const PLAIN_DEFAULT_SOURCE = String(z.number().default(0)._def.defaultValue);

function defaultOf({ _def: definition }: z.ZodTypeAny): unknown {
  if (definition.typeName !== Kind.ZodDefault) return undefined;
  const produce = definition.defaultValue;
  return String(produce) === PLAIN_DEFAULT_SOURCE ? produce() : produce;
}
