import { type Field, FieldType } from '../sdk/orm/types';
import { dateFromText } from '../sdk/util/date-text';
import { isPlainObject } from '../sdk/util/plain-object';
import { fromJSON } from '../sdk/util/serial-json';

/** What marks bytes and dates where a tool takes any value. Every other text is only a text. */
const TAGS = /^__(?:UINT8ARRAY|DATE) /;

/** Reads back the texts that stand for bytes and dates, of which JSON has neither, where a tool declares them. */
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
  if (type === FieldType.any || type === FieldType.object) return readTaggedTexts(value);
  if (typeof value !== 'string') return value;
  if (type === FieldType.blob) {
    const bytes = Buffer.from(value, 'base64'); // skips whatever is no base64
    return bytes.toString('base64') === value ? bytes : value;
  }
  if (type !== FieldType.Date) return value;
  const date = dateFromText(value);
  return date && !Number.isNaN(date.getTime()) ? date : value;
}

function readTaggedTexts(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value), (_name, member) =>
    typeof member === 'string' && TAGS.test(member) ? fromJSON(member) : member,
  );
}
