import { z } from 'zod';
import { fieldsToArgumentsSchema } from '../../orm/schema/field-schemas';
import { withoutEmptyFields } from '../../orm/schema/fields';
import { type RowValidator, rowValidator } from '../../orm/schema/row-validator';
import { type Field, FieldType } from '../../orm/types';
import { dateFromText } from '../../util/date-text';
import { isPlainObject } from '../../util/plain-object';

const validatorsByFields = new WeakMap<readonly Field[], RowValidator>();

/** Tests a tool's argument, and answers a copy with its dates converted and its empty members removed. */
export function checkToolArguments(
  fields: readonly Field[],
  input: unknown,
  toolName: string,
): Record<string, unknown> {
  return checkRecord(fields, input, `Tool argument validation failed for ${toolName}`);
}

/** Tests any record that a contract declares by fields, such as an event's payload. */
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
    const date = dateFromText(value);
    if (!date) throw refusal(`${name}: Write the date as in 2027-01-31`);
    copy[name] = date;
  }

  try {
    // A copy that inherits nothing: a missing field named "constructor" would otherwise seem to be there.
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

function validatorOf(fields: readonly Field[]): RowValidator {
  const validator = validatorsByFields.get(fields) ?? rowValidator(fieldsToArgumentsSchema(fields));
  validatorsByFields.set(fields, validator);
  return validator;
}
