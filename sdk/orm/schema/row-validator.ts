import { z } from 'zod';
import { hasIdForm } from '../../util/ids';
import { isPlainObject } from '../../util/plain-object';
import { FieldType, type Row, type RowSchema } from '../types';

/** Throws the schema's error. Of the parsed row, answers at least what the row itself lacks. */
export type RowValidator = (row: Row) => Row;

/** True only for a value that the member's schema accepts and leaves as it is. */
type QuickCheck = (value: unknown) => boolean;

const Kind = z.ZodFirstPartyTypeKind;

/** Checks plain texts, numbers and ids by hand, and only the rest by the schema library, which is slow. */
export function rowValidator(schema: RowSchema): RowValidator {
  const { unknownKeys, catchall } = schema._def;
  const parse: RowValidator = (row) => schema.parse(row);
  if (unknownKeys === 'strict' || catchall._def.typeName !== Kind.ZodNever) return parse;
  const members = Object.entries<z.ZodTypeAny>(schema.shape);
  const checks = members.flatMap(([name, member]) => {
    const passes = quickCheckOf(member);
    return passes ? [{ name, passes }] : [];
  });
  const others = members.filter(([name]) => !checks.some((check) => check.name === name));
  const othersSchema = others.length > 0 ? z.object(Object.fromEntries(others)) : undefined;
  return (row) => {
    for (const { name, passes } of checks) if (!passes(row[name])) return parse(row);
    return othersSchema ? othersSchema.parse(row) : row;
  };
}

function quickCheckOf({ _def: definition }: z.ZodTypeAny): QuickCheck | undefined {
  if (definition.checks?.length > 0 || definition.coerce) return undefined;
  if (definition.fieldType === FieldType.id)
    return (value) => typeof value === 'string' && hasIdForm(value);
  if (definition.base) {
    const [declared, base] = [definition.innerType, definition.base].map(quickCheckOf);
    return declared && base && ((value) => declared(value) && base(value));
  }
  switch (definition.typeName) {
    case Kind.ZodAny:
    case Kind.ZodUnknown:
      return () => true;
    case Kind.ZodString:
      return (value) => typeof value === 'string';
    case Kind.ZodNumber:
      return Number.isFinite;
    case Kind.ZodBoolean:
      return (value) => typeof value === 'boolean';
    case Kind.ZodDate:
      return (value) => value instanceof Date && !Number.isNaN(value.getTime());
    case Kind.ZodEnum:
      return (value) => definition.values.includes(value);
    case Kind.ZodOptional: {
      const inner = quickCheckOf(definition.innerType);
      return inner && ((value) => value === undefined || inner(value));
    }
    case Kind.ZodArray: {
      const { type, minLength, maxLength, exactLength } = definition;
      const inner = minLength || maxLength || exactLength ? undefined : quickCheckOf(type);
      // Unlike "some", it does not pass over what is missing in the list.
      return (
        inner &&
        ((value) => Array.isArray(value) && value.findIndex((element) => !inner(element)) < 0)
      );
    }
    case Kind.ZodObject:
      return isAnyObject(definition) ? isPlainObject : undefined;
    default:
      return undefined;
  }
}

/** Whether the schema declares no member and lets all pass, as `zodAnyObject` does. */
function isAnyObject({ shape, unknownKeys, catchall }: z.ZodTypeDef & z.ZodObjectDef): boolean {
  return (
    unknownKeys === 'passthrough' &&
    catchall._def.typeName === Kind.ZodNever &&
    Object.keys(shape()).length === 0
  );
}
