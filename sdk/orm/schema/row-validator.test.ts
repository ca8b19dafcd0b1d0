/*
 * Runs rowValidator and the schema library's own parse over the same rows and expects equal
 * outcomes. Each member schema comes bare, optional and defaulted, sits in four object forms, and
 * meets each value with and without an extra key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_ID, MIN_ID } from '../../util/ids';
import type { Row, RowSchema } from '../types';
import { fieldsToSchema, schemaToFields, z, zodAnyObject, zodPeerId } from './field-schemas';
import { rowValidator } from './row-validator';

test('the quick checks refuse and complete exactly the rows that the schema does', () => {
  const members = [
    ...[z.string(), z.string().min(2), z.coerce.string(), z.enum(['a']), z.any()],
    ...[z.number(), z.number().int(), z.boolean(), z.date(), z.date().min(new Date(5))],
    ...[zodAnyObject, z.object({ b: z.any() }), z.object({}), z.array(z.number())],
    ...[z.array(z.any()), z.array(zodAnyObject).min(1), z.array(z.string()).length(0)],
    ...[zodPeerId, zodPeerId.describe('d'), zodPeerId.refine((id) => id !== MIN_ID)],
  ].flatMap((member: z.ZodTypeAny) => [member, member.optional(), member.default('a')]);
  // The strict and catchall forms make rowValidator fall back to plain parsing, while the last
  // form joins each member with its declared field.
  const schemas: RowSchema[] = members.flatMap((a) => {
    const base = z.object({ a });
    return [
      base,
      base.strict(),
      base.catchall(z.string()),
      fieldsToSchema(schemaToFields(base), base),
    ];
  });
  // Infinity fails the quick check for numbers yet passes z.number(), so it shows that a failed
  // check hands the row to the schema instead of refusing it.
  const values = [undefined, null, 'a', 'bb', MIN_ID, MAX_ID, [MIN_ID], 1.5, NaN, Infinity, true];
  const containers = [
    [],
    [1, 'a'],
    [2],
    [{}],
    Array(2),
    {},
    { b: 1 },
    new Uint8Array(1),
    new Map(),
  ];
  const rows: Row[] = [...values, ...containers, new Date(0), new Date(NaN)].flatMap((a) => [
    { a },
    { a, b: 1 },
  ]);
  const outcome = (validate: (row: Row) => Row, row: Row) => {
    try {
      const parsed = validate(row);
      // The validator may return the row itself or just the parsed part, so parsed.a counts only
      // where the row has no value, as with a default.
      return { completed: row.a === undefined ? parsed.a : row.a };
    } catch (error) {
      return String(error);
    }
  };
  for (const schema of schemas) {
    const validate = rowValidator(schema);
    const parse = (row: Row) => schema.parse(row);
    for (const row of rows) assert.deepEqual(outcome(validate, row), outcome(parse, row));
  }
});
