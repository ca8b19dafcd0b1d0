import { fromJSONString, toJSONString } from '../../util/serial-json';
import { type Field, FieldType } from '../types';
import type { ColumnField } from './column-fields';

export type SqlValue = string | number | null;

export function jsValueToSqlValue(value: unknown): SqlValue {
  switch (typeof value) {
    case 'undefined':
    case 'function': // inherited: see `fieldValue`
      return null;
    case 'string':
    case 'number':
      return value;
    case 'boolean':
      return value ? 1 : 0;
    default:
      return value instanceof Date ? value.toISOString() : toJSONString(value);
  }
}

/**
 * The value as a row has it, absent for NULL. What an "any" or "blob" field holds stays text, for its readers to
 * decode. So does what a column kept from when it had another type.
 */
export function sqlValueToJsValue(value: unknown, type: FieldType, isArray = false): unknown {
  if (value === null || value === undefined) return undefined;
  if (isArray) return decodeOrKeep(String(value));
  switch (type) {
    case FieldType.string:
      return typeof value === 'string' ? value : String(value);
    case FieldType.number:
      return Number.isNaN(Number(value)) ? value : Number(value);
    case FieldType.boolean:
      return value === 1;
    case FieldType.Date: {
      const date = new Date(String(value));
      return Number.isNaN(date.getTime()) ? value : date;
    }
    case FieldType.object:
      return decodeOrKeep(String(value));
    default:
      return value;
  }
}

/** The value that a stored serial JSON text stands for, or else the text. */
export function decodeOrKeep(text: string): unknown {
  try {
    return fromJSONString(text);
  } catch {
    return text;
  }
}

/** What old rows get in a required column that has no default of its own. */
export function globalDefaultValues(field: Pick<Field, 'type' | 'isArray'>): unknown {
  if (field.isArray) return [];
  switch (field.type) {
    case FieldType.Date:
      return new Date(0);
    case FieldType.object:
      return {};
    case FieldType.boolean:
      return false;
    case FieldType.number:
      return 0;
    default:
      return '';
  }
}

export function columnType({ type, prefersNumbers }: ColumnField): 'REAL' | 'INTEGER' | 'TEXT' {
  if (type === FieldType.number || prefersNumbers) return 'REAL';
  return type === FieldType.boolean ? 'INTEGER' : 'TEXT';
}

export function columnValue(field: ColumnField, value: unknown): SqlValue {
  if (field.isOpen) return openColumnValue(field, value);
  // A flag in a text field is left from when the field was one.
  if (typeof value === 'boolean' && field.type === FieldType.string) return String(value);
  const sqlValue = jsValueToSqlValue(value);
  // The driver binds every number as a fraction: a text column would keep "5.0", which no 5 finds.
  return typeof sqlValue === 'number' && columnType(field) === 'TEXT' ? String(sqlValue) : sqlValue;
}

/** A text stays as it is, to be found by searches, unless it would be read as another value. */
function openColumnValue(field: ColumnField, value: unknown): SqlValue {
  if (typeof value === 'function') return null;
  const read = typeof value === 'string' ? decodeOrKeep(value) : value;
  if (field.prefersNumbers) {
    // Earlier versions gave a chosen number back as a text. Every other text is marked, since the column
    // would turn one like "007" into a number.
    return Number.isFinite(read) ? Number(read) : valueToText(value);
  }
  if (typeof value !== 'string') return valueToText(value);
  return read === value ? value : valueToText(value);
}

/** The serial JSON of any value, and null for none. */
export function valueToText(value: unknown): string | null {
  if (value === undefined) return null;
  // Serial JSON tags infinity only inside a container, but reads the tag anywhere.
  return typeof value === 'number' ? toJSONString([value]).slice(1, -1) : toJSONString(value);
}
