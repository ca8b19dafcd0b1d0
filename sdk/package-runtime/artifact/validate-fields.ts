/*
 * Checks field declarations and rebuilds them in a normal form that holds only known properties.
 * validateFields and validateShape call each other for nested object fields, passing a depth that
 * stops the recursion at a fixed limit. The input isn't changed, so a caller that wants the normal
 * form has to store the result.
 */
import { type Field, FieldType } from '../../orm/types';
import { check, entriesAt, isOneOf, nameOf, objectAt, type Unchecked } from './checks';
import { ISOLATED_MAX_FIELD_DEPTH } from './vocabulary';

const FIELD_TYPES = Object.values(FieldType);
const NAMELESS_KEYS = [
  'description',
  'type',
  'defaultValue',
  'optional',
  'isArray',
  'subType',
  'fields',
  'enumValues',
];
const NAMED_KEYS = ['name', ...NAMELESS_KEYS];

/** Answers the declarations in their normal form. */
export function validateFields(list: unknown, path: string, strict: boolean, depth = 1): Field[] {
  return entriesAt(list, path).map(([value, fieldPath]) => {
    // Without strict, unknown keys are accepted and then lost, because the result is built from
    // known properties only.
    const field = objectAt(value, fieldPath, strict ? NAMED_KEYS : undefined);
    return { name: nameOf(field, fieldPath), ...validateShape(field, fieldPath, strict, depth) };
  });
}

/** The declaration of an observable's value. */
export function validateNamelessField(value: unknown, path: string, strict: boolean) {
  return validateShape(objectAt(value, path, strict ? NAMELESS_KEYS : undefined), path, strict, 1);
}

export function enumValueFits(value: unknown, type: FieldType): value is string | number | boolean {
  const isScalar =
    typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
  // Compares typeof with the text of the field type, so for "number" the value 5 fits and "5"
  // doesn't. NaN and the infinities are refused even for the any type.
  return isScalar && (type === FieldType.any || typeof value === type);
}

function validateShape(field: Unchecked, path: string, strict: boolean, depth: number) {
  const { type, description, subType, defaultValue, enumValues, fields } = field;
  check(isOneOf(type, FIELD_TYPES), `${path}.type must be a FieldType`);
  const shape: Omit<Field, 'name'> = { type };
  // Optional settings of the wrong type are left out rather than refused, and a flag counts only
  // when it is exactly true. A default of null is kept, since only undefined means absent.
  if (typeof description === 'string') shape.description = description;
  if (field.optional === true) shape.optional = true;
  if (field.isArray === true) shape.isArray = true;
  if (typeof subType === 'string') shape.subType = subType;
  if (defaultValue !== undefined) shape.defaultValue = defaultValue;
  if (enumValues !== undefined) {
    shape.enumValues = validateEnumValues(enumValues, type, `${path}.enumValues`);
  }
  if (fields === undefined) return shape;
  check(type === FieldType.object, `${path}.fields is only allowed on object fields`);
  // Tested before descending. Top-level fields have depth 1, so with a limit of 3 a field at depth
  // 3 is allowed but can't have a fields list, not even an empty one.
  check(
    depth < ISOLATED_MAX_FIELD_DEPTH,
    `${path}.fields nests more than ${ISOLATED_MAX_FIELD_DEPTH} levels deep`,
  );
  shape.fields = validateFields(fields, `${path}.fields`, strict, depth + 1);
  return shape;
}

function validateEnumValues(values: unknown, type: FieldType, path: string) {
  check(Array.isArray(values) && values.length > 0, `${path} must be a non-empty array`);
  const expected = type === FieldType.any ? 'strings, numbers, or booleans' : `${type} values`;
  // Array.from visits the holes of a sparse array as undefined, so they are refused; map would
  // skip them.
  return Array.from(values, (value: unknown) => {
    check(enumValueFits(value, type), `${path} must all be ${expected}`);
    return value;
  });
}
