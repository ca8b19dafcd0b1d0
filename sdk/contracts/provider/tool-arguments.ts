import { z } from 'zod';
import { fieldsToArgumentsSchema } from '../../orm/schema/field-schemas';
import { withoutEmptyFields } from '../../orm/schema/fields';
import { type RowValidator, rowValidator } from '../../orm/schema/row-validator';
import { type Field, FieldType } from '../../orm/types';
import { isPlainObject } from '../../util/plain-object';

const validatorsByFields = new WeakMap<readonly Field[], RowValidator>();

/**
 * Tests a tool's one argument, and answers a copy with its dates converted and its empty optional
 * members removed. Undeclared members stay, and defaults are not filled in.
 */
export function checkToolArguments(
  fields: readonly Field[],
  input: unknown,
  toolName: string,
): Record<string, unknown> {
  return checkRecord(fields, input, `Tool argument validation failed for ${toolName}`);
}

/** The same test for any record that a contract declares by fields, such as an event's payload. */
export function checkRecord(
  fields: readonly Field[],
  input: unknown,
  failureText: string,
): Record<string, unknown> {
  const refusal = (problems: string) => new Error(`${failureText}: ${problems}`);
  const record = input === undefined ? {} : input;
  if (!isPlainObject(record)) throw refusal('input must be an object');

  const copy = withoutEmptyFields(fields, { ...record });
  for (const { name, type, isArray } of fields) {
    const value = copy[name];
    if (type !== FieldType.Date || isArray || typeof value !== 'string') continue;
    const date = new Date(value);
    if (lacksYear(value, date)) throw refusal(`${name}: The date needs a year`);
    copy[name] = date;
  }

  try {
    // Without a prototype, a field named "constructor" or "toString" reads as absent when it is.
    validatorOf(fields)(Object.assign(Object.create(null), copy));
    return copy;
  } catch (error) {
    if (!(error instanceof z.ZodError)) throw error;
    const problems = error.issues.map(
      ({ path, message }) => `${path.join('.') || 'input'}: ${message}`,
    );
    throw refusal(problems.join('; '));
  }
}

/** Such as "31 December", which would be taken for a day of 2001. */
function lacksYear(text: string, date: Date): boolean {
  const withoutTime = text.replace(/\d+(:\d+)+/g, '');
  return date.getFullYear() === 2001 && !/\d{4}|\b01\b/.test(withoutTime);
}

function validatorOf(fields: readonly Field[]): RowValidator {
  const validator = validatorsByFields.get(fields) ?? rowValidator(fieldsToArgumentsSchema(fields));
  validatorsByFields.set(fields, validator);
  return validator;
}
