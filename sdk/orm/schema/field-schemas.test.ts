/*
 * Tests the conversion between field declarations and zod schemas in both directions, and the
 * helpers that strip fields and values. Tables of cases pair an input with the exact result or
 * error message. Fields are built into schemas in three modes, schemas are read back into fields,
 * and a round trip joins the two. The last tests cover which members of a field survive storing
 * and comparing, and which empty values are dropped from a record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_ID, newid } from '../../util/ids';
import type { Field } from '../types';
import {
  fieldsToArgumentsSchema,
  fieldsToSchema,
  fieldsToShapeSchema,
  schemaToFields,
  z,
  zodAnyObject,
  zodAnyObjectOrArray,
  zodFileId,
  zodPeerId,
} from './field-schemas';
import { comparableTableFields, storableFields, withoutEmptyFields } from './fields';

/**
 * A numeric enum also maps its numbers back to names at run time. The case that uses it expects
 * the values 0 and 1 alone, without "Low" and "High".
 */
enum Rank {
  Low,
  High,
}

test('the three modes differ in enumerations, presence and nested fields', () => {
  const nested: Field[] = [{ name: 'n', type: 'number' }];
  // Stands for "no error" in the table: an undefined expectation falls back to the pattern for
  // "ok" below.
  const ok = undefined;
  // Each case gives a declaration, a value and one expectation per mode, in the order of
  // `builders`. For the nested object { n: "x" }, only the third mode looks inside and asks for a
  // number.
  const cases: [Omit<Field, 'name'>, unknown, ...(RegExp | undefined)[]][] = [
    [{ type: 'string', enumValues: ['low', 'high'] }, 'mid', ok, /enum/, /enum/],
    [{ type: 'string', enumValues: [1, true] }, true, /Expected string/, ok, ok],
    [{ type: 'any', enumValues: [1, 2] }, undefined, ok, /^Required$/, /^Required$/],
    [{ type: 'any', enumValues: [1] }, 2, ok, /literal/, /literal/],
    [{ type: 'any' }, undefined, ok, /^Required$/, /^Required$/],
    [{ type: 'blob', optional: true }, undefined, ok, ok, ok],
    [{ type: 'object', fields: nested }, { n: 'x' }, ok, ok, /Expected number/],
    [{ type: 'id', isArray: true }, [MAX_ID, 'a'], ...Array(3).fill(/^Invalid id$/)],
    [{ type: 'Date' }, '2020-01-01', ...Array(3).fill(/Expected date/)],
  ];
  const builders = [fieldsToSchema, fieldsToArgumentsSchema, fieldsToShapeSchema];
  for (const [declaration, value, ...expected] of cases) {
    const fields = [{ name: 'a', ...declaration }];
    for (const [mode, build] of builders.entries()) {
      // Takes the first issue only; a successful parse has none and becomes "ok". Thus a mode that
      // wrongly accepts a value fails as clearly as one that wrongly refuses it.
      const message = build(fields).safeParse({ a: value }).error?.issues[0]?.message;
      assert.match(message ?? 'ok', expected[mode] ?? /^ok$/, `${JSON.stringify(fields)} ${mode}`);
    }
  }
});

test('a parsed row takes defaults, keeps the members of objects and loses undeclared ones', () => {
  const schema = fieldsToSchema([
    { name: 'count', type: 'number', defaultValue: 0 },
    { name: 'data', type: 'object' },
  ]);
  // The missing count takes its default of 0. The member x stays although "data" declares no
  // nested fields, while "stray" is no field at all and goes.
  assert.deepEqual(schema.parse({ data: { x: 1 }, stray: 1 }), { count: 0, data: { x: 1 } });
});

test('with a base schema both sets of rules hold, and the base gives the value', async () => {
  const base = z.object({
    id: zodPeerId.default(newid),
    title: z.string().trim().min(1),
    data: z.object({ x: z.number() }),
    note: z.string().nullable().optional(),
  });
  const schema = fieldsToSchema(schemaToFields(base), base);
  const row = { title: ' a ', data: { x: 1, y: 2 } };
  // The id is set aside because newid makes a new one for each parse, which the next comparison
  // but one confirms with the same row.
  const { id, ...rest } = schema.parse(row);
  // The trimmed title and the loss of y come from the base schema; the field for "data" would by
  // itself keep y.
  assert.deepEqual(rest, { title: 'a', data: { x: 1 } });
  assert.notEqual((await schema.parseAsync(row)).id, id);
  assert.throws(() => schema.parse({ ...row, title: ' ' }), /at least 1/);
  // The base accepts null for the note, so this refusal comes from the rules built from the
  // fields.
  assert.throws(() => schema.parse({ ...row, note: null }), /received null/);
  assert.throws(() => schema.parse({ ...row, id: 'x' }), /Invalid peer id, it must be a 25/);
});

test('a schema member becomes the field that describes it', () => {
  const letters = z.enum(['a', 'b']);
  // Some pairs show what can't be carried over. A union with null loses its enumValues, an
  // optional element inside an array does too, and a default under an outer optional disappears.
  // Duplicates merge: the letters a and b with literals "a" and 1 give a, b and 1. Date.now is
  // expected as the function itself, not as a time it returned.
  const cases: [z.ZodTypeAny, Omit<Field, 'name'>][] = [
    [letters, { type: 'any', enumValues: ['a', 'b'] }],
    [z.nativeEnum({ A: 'a' }), { type: 'string', enumValues: ['a'] }],
    [z.nativeEnum(Rank), { type: 'number', enumValues: [0, 1] }],
    [z.union([letters, z.literal('a'), z.literal(1)]), { type: 'any', enumValues: ['a', 'b', 1] }],
    [z.union([letters, z.literal(null)]), { type: 'any' }],
    [letters.nullable(), { type: 'any' }],
    [
      letters.array().optional(),
      { type: 'any', isArray: true, optional: true, enumValues: ['a', 'b'] },
    ],
    [letters.array().array(), { type: 'any', isArray: true }],
    [letters.optional().array(), { type: 'any', isArray: true }],
    [
      zodFileId.describe('d').optional(),
      { type: 'id', subType: 'file', optional: true, description: 'd' },
    ],
    [zodPeerId.refine(Boolean).brand('x').array(), { type: 'id', isArray: true }],
    [z.number().optional().default(0), { type: 'number', defaultValue: 0 }],
    [z.boolean().default(true).optional(), { type: 'boolean', optional: true }],
    [zodAnyObject.default({ a: 1 }), { type: 'object', defaultValue: { a: 1 } }],
    [z.number().default(Date.now), { type: 'number', defaultValue: Date.now }],
    [z.date().transform(String), { type: 'Date' }],
    [zodAnyObjectOrArray, { type: 'any' }],
    [z.lazy(() => z.string()), { type: 'any' }],
    [z.string().pipe(z.string()), { type: 'any' }],
  ];
  for (const [a, expected] of cases) {
    // isArray is in each result, so it is filled in as false unless the case overrides it. The
    // strict comparison also fails on members that are present but undefined.
    assert.deepEqual(schemaToFields(z.object({ a })), [{ name: 'a', isArray: false, ...expected }]);
  }
});

test('fields come back from their schema, with an empty description', () => {
  const file: Field = { name: 'f', type: 'id', subType: 'file', optional: true, isArray: true };
  // The description is the only difference: type, subtype, optional and isArray all survive the
  // way through a schema.
  assert.deepEqual(schemaToFields(fieldsToSchema([file])), [{ ...file, description: '' }]);
});

test('stored fields lose producers, and compared fields every default', () => {
  const at: Field = { name: 'at', type: 'number' };
  const kept: Field = { ...at, defaultValue: 1, enumValues: [1] };
  const produced: Field = { ...at, defaultValue: Date.now };
  // The plain default 1 may be stored, whereas the function is removed, also from the nested
  // field.
  assert.deepEqual(storableFields([kept, { ...produced, fields: [produced] }]), [
    kept,
    { ...at, fields: [at] },
  ]);
  // Comparison ignores more than defaults: enumValues and nested fields are gone as well, leaving
  // name and type here.
  assert.deepEqual(comparableTableFields([kept, { ...at, fields: [at] }]), [at, at]);
});

test('empty members are dropped at any depth, by copying only what changes', () => {
  const inner: Field[] = [{ name: 'a', type: 'string', optional: true }];
  const fields: Field[] = [
    { name: 'defaulted', type: 'number', defaultValue: 0 },
    { name: 'required', type: 'any' },
    { name: 'list', type: 'object', isArray: true, fields: inner },
  ];
  const clean = { a: 'x' };
  // Of the three nulls at the top, only "defaulted" goes, since its field has a default. A
  // required field keeps its null, and so does "stray", which no field describes.
  const value = { defaulted: null, required: null, stray: null, list: [{ a: null }, clean] };
  // A copy taken beforehand shows afterwards that the input was left unchanged.
  const before = structuredClone(value);
  const expected = { required: null, stray: null, list: [{}, clean] };
  assert.deepEqual(withoutEmptyFields(fields, value), expected);
  assert.deepEqual(value, before);
  // Where nothing is to be dropped, the very same object must come back, not an equal one. A list
  // counts as such a value even though the record inside it holds nulls.
  for (const same of [expected, [value], new Date(), null]) {
    assert.equal(withoutEmptyFields(fields, same), same);
  }
});
