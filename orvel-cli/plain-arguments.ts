import { type Field, FieldType } from '../sdk/orm/types';
import { isPlainObject } from '../sdk/util/plain-object';

/**
 * JSON has neither bytes nor dates, so results print them as texts. Here those texts are read back,
 * wherever a tool declares the one or the other. Any other value is left for the tool to judge.
 */
export function readPlainTexts(
  fields: readonly Field[],
  record: Record<string, unknown>,
): Record<string, unknown> {
  const result = { ...record };
  for (const field of fields) {
    if (!Object.hasOwn(record, field.name)) continue;
    const value = record[field.name];
    result[field.name] = Array.isArray(value)
      ? value.map((item) => readValue(field, item))
      : readValue(field, value);
  }
  return result;
}

function readValue({ type, fields }: Field, value: unknown): unknown {
  if (fields && isPlainObject(value)) return readPlainTexts(fields, value);
  if (typeof value !== 'string') return value;
  if (type === FieldType.blob) {
    const bytes = Buffer.from(value, 'base64'); // which skips whatever is none
    return bytes.toString('base64') === value ? bytes : value;
  }
  if (type !== FieldType.Date) return value;
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? value : date;
}
