/*
 * Tests the manifest builder from declaration to JSON, and its field and value type conversions on
 * their own. Small helpers wrap one changed part in an otherwise valid contract, tool or
 * observable, so that a case shows just what it is about. Most conversions are tables of schema
 * and expected result, run in a loop. The refusal test matches error texts, which fixes the label
 * that each message starts with as well as its reason.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ContractDeclaration,
  declareTool,
  defineContract,
  defineEvent,
  defineObservable,
  definePackage,
  defineTable,
  defineTool,
  generatedField,
  groupVar,
  newid,
  observable,
  SystemHttp,
  z,
  zodFileId,
  zodPeerId,
} from '../../define';
import type { Field } from '../../orm/types';
import { buildPackageManifest, type ManifestOptions } from './build-manifest';
import { irFields, payloadFields } from './fields';
import { schemaValueType } from './value-type';

/**
 * Made anew on each run and shared by the tests, so expectations refer to these constants and not
 * to literal ids.
 */
const [packageId, contractId] = [newid(), newid()];

/**
 * The contract is version 2, which leaves version 1 free as a target for alsoImplements. Members
 * are spread last and can replace the defaults.
 */
function manifestOf(members: Partial<ContractDeclaration>, options?: ManifestOptions) {
  const contract = defineContract({ contractId, version: 2, name: 'List', ...members });
  return buildPackageManifest(
    definePackage({ packageId, version: '1.0.0' }, (pkg) => pkg.provides(contract)),
    options,
  );
}

/**
 * With no output given, the output schema is an empty object, which the handler's empty result
 * fits.
 */
function toolOf(input: z.ZodRawShape, output: z.ZodRawShape = {}) {
  const schemas = { inputSchema: z.object(input), outputSchema: z.object(output) };
  return defineTool({ name: 'add', usageDescription: 'Adds.', ...schemas, handler: () => ({}) });
}

function observableOf(schema: z.ZodTypeAny, source: ReturnType<typeof observable<unknown>>) {
  return defineObservable({ name: 'state', description: '', schema, source });
}

test('a manifest holds what was declared, and nothing for what was not', () => {
  const schema = z.object({ itemId: zodPeerId, title: z.string() });
  const Items = defineTable({
    name: 'Items',
    primaryKeyName: 'itemId',
    schema,
    indexes: [{ fields: ['title', { name: 'itemId', order: 'DESC' }] }],
    mentions: { kind: 'item', label: 'Item', titleField: 'title', route: 'list?id={id}' },
  });
  // Belongs to the package but not to the contract, so it must show up in the manifest's tables
  // and not under provides.
  const Drafts = defineTable({ name: 'Drafts', primaryKeyName: 'itemId', schema, localOnly: true });
  // A nullable schema shows the two descriptions side by side: valueType is "any", while value
  // strips the nullable layer, finds a string and marks it optional.
  const title = observableOf(
    z.string().nullable(),
    groupVar<unknown>('title', { defaultValue: 'A' }),
  );
  const definition = definePackage({ packageId, version: '1.0.0' }, (pkg) => {
    // Drafts is named first, and the expected manifest keeps that order.
    pkg.tables(Drafts, Items);
    pkg.consumes(SystemHttp, { optional: true });
    pkg.provides({ contractId, version: 1, name: 'List', tables: [Items], observables: [title] });
  });
  const fields = [
    { name: 'itemId', type: 'id' },
    { name: 'title', type: 'string' },
  ];

  // The strict deepEqual tells a missing key from one set to undefined, so leftovers such as a
  // description would fail here. The contract's tools stay as an empty list, while its empty
  // events list is gone.
  assert.deepEqual(buildPackageManifest(definition), {
    packageId,
    version: '1.0.0',
    guestApi: 3,
    provides: [
      {
        contractId,
        version: 1,
        name: 'List',
        tables: [{ name: 'Items' }],
        tools: [],
        observables: [
          {
            name: 'state',
            description: '',
            valueType: 'any',
            value: { type: 'string', optional: true },
            writable: false,
            persistentVar: { scope: 'group', name: 'title', defaultValue: 'A' },
          },
        ],
      },
    ],
    consumes: [{ contractId: SystemHttp.contractId, version: 1, optional: true }],
    tables: [
      { name: 'Drafts', primaryKeyName: 'itemId', fields, localOnly: true },
      {
        name: 'Items',
        primaryKeyName: 'itemId',
        fields,
        indexes: Items.definition.indexes,
        mentions: Items.definition.mentions,
      },
    ],
  });
});

test('each schema becomes its field: in a row, in a tool input and in an event payload', () => {
  type Shape = Omit<Field, 'name'>;
  const anything: Shape = { type: 'any', optional: true };
  const ab = { enumValues: ['a', 'b'] };
  // A case gives the field expected in a row, then in a tool input, then in a payload. For
  // z.number().default(1) the row is a number with default 1; the input is optional as well, since
  // a caller may leave it out; the payload equals the row, because parsing has filled the default
  // in.
  const cases: [z.ZodTypeAny, row: Shape, input?: Shape, payload?: Shape][] = [
    [zodFileId, { type: 'id', subType: 'file' }],
    [z.enum(['a', 'b']).array(), { type: 'string', isArray: true, ...ab }],
    [z.enum(['a', 'b']).optional().array(), { type: 'any', isArray: true }],
    [z.literal(5), { type: 'number', enumValues: [5] }],
    [z.literal('a').or(z.literal('b')), { type: 'any', ...ab }, undefined, { ...anything, ...ab }],
    [z.string().optional().nullable(), { type: 'string', optional: true }],
    [
      z.number().default(1),
      { type: 'number', defaultValue: 1 },
      { type: 'number', defaultValue: 1, optional: true },
    ],
    [z.date().default(new Date(0)), { type: 'Date' }, { type: 'Date', optional: true }],
    [z.string().default(newid), { type: 'string' }, { type: 'string', optional: true }],
    [
      z.string().optional().transform(Number),
      { type: 'string' },
      { type: 'string', optional: true },
      anything,
    ],
    [z.record(z.string()), { type: 'any' }, undefined, { type: 'object' }],
    [z.array(z.array(z.number())), { type: 'any', isArray: true }],
    [z.string().nullable().array(), { type: 'any', isArray: true }],
    [
      z.object({ at: z.date() }).array(),
      { type: 'object', isArray: true, fields: [{ name: 'at', type: 'Date' }] },
    ],
    [generatedField(z.string().nullable(), { type: 'blob' }), { type: 'blob' }],
  ];
  // An expectation that is missing or undefined falls back to the row's, which is how the union of
  // literals skips its input and still states a payload.
  for (const [member, row, input = row, payload = row] of cases) {
    const schema = z.object({ member });
    assert.deepEqual(
      [irFields(schema), irFields(schema, true), payloadFields(schema)],
      [row, input, payload].map((shape) => [{ name: 'member', ...shape }]),
    );
  }
});

test('fields nest sixteen levels deep, and no further', () => {
  let schema: z.AnyZodObject = z.object({ leaf: z.string() });
  // Seventeen wraps around the leaf object make eighteen nested objects, two more than the limit.
  for (let level = 0; level < 17; level++) schema = z.object({ inner: schema });
  let depth = 0;
  // Follows the first field downwards and counts the field lists. At level sixteen the object
  // field is still declared, but it has no fields of its own, so the count stops there.
  for (let fields: Field[] | undefined = irFields(schema); fields; fields = fields[0]?.fields)
    depth++;
  assert.equal(depth, 16);
});

test("an observable's value type follows its schema", () => {
  // The schema contains itself, so a conversion that followed it to the end would never return;
  // "any" is the expected answer.
  const tree: z.ZodTypeAny = z.lazy(() => z.object({ children: tree.array() }));
  // Refinement and readonly keep the type beneath them, while optional and transform widen it to
  // "any". In the last case the third argument of generatedField wins over the type in its shape.
  const cases: [z.ZodTypeAny, string][] = [
    [zodPeerId.refine(Boolean), 'id'],
    [z.string().optional(), 'any'],
    [z.string().transform(Number), 'any'],
    [z.number().default(1).readonly(), 'number'],
    [z.tuple([z.string()]), 'object'],
    [z.nativeEnum({ a: 1 }), 'any'],
    [tree, 'any'],
    [generatedField(z.any(), { type: 'any' }, 'boolean'), 'boolean'],
  ];
  for (const [schema, type] of cases) assert.equal(schemaValueType('state', schema), type);
});

test('a mistake is refused under the name of its declaration', () => {
  // Both nullable and defaulted, which has a message of its own, and placed in an event to show
  // that payloads pass the same check as tool fields.
  const event = defineEvent({
    name: 'added',
    description: '',
    payloadSchema: z.object({ note: z.string().nullable().default('') }),
  });
  // Serves two cases: as a tool whose output needs a count that the provided tool lacks, and as a
  // provided tool without a handler.
  const needsCount = declareTool({ ...toolOf({}, { count: z.number() }).definition });
  // Its own contractId keeps it clear of the check for versions the package already provides, so
  // the comparison of members is reached.
  const other = { contractId: newid(), version: 1, name: 'Counter', tools: [needsCount] };
  const cases: [Partial<ContractDeclaration>, RegExp][] = [
    [
      { tools: [toolOf({ meta: z.object({ note: z.string().nullable() }) })] },
      /^Tool add input: Field "meta.note" uses .nullable/,
    ],
    [{ events: [event] }, /^Event added payload: Field "note" has a default and uses/],
    [
      { observables: [observableOf(z.record(z.tuple([z.date()])), observable<unknown>({}))] },
      /^Observable state .*ZodDate; its value must be JSON/,
    ],
    [
      { observables: [observableOf(z.object({}), observable())] },
      /^Observable state's source starts as undefined, .* valueType object/,
    ],
    [
      { observables: [observableOf(z.number(), groupVar<unknown>('n', { defaultValue: '' }))] },
      /variable "n"'s defaultValue doesn't match/,
    ],
    [{ alsoImplements: [1] }, /also implements v1, which frozen-contracts.json doesn't record/],
    [
      { alsoImplements: [{ declaration: { contractId, version: 2, name: 'List' } }] },
      /which the package provides with pkg.provides/,
    ],
    [
      { tools: [toolOf({})], alsoImplements: [{ declaration: other }] },
      /doesn't satisfy Counter .*count/,
    ],
    [{ tools: [needsCount] }, /^Contract List: tool add has no handler/],
  ];
  // The whole of manifestOf runs inside the assertion, so a refusal while defining counts as much
  // as one while building.
  for (const [members, message] of cases) assert.throws(() => manifestOf(members), { message });
  // An object with neither prototype nor kind must get the readable message and not a stray
  // TypeError.
  assert.throws(
    () => buildPackageManifest(Object.create(null)),
    /takes the result of definePackage/,
  );
});

test('a frozen version that is also implemented travels with its definition', () => {
  const lists = { tables: [], tools: [], observables: [] };
  // The version 1 definition has no members, so the bare version 2 contract satisfies it.
  const definition = { contractId, version: 1, name: 'List', description: '', ...lists };
  const frozen = { contracts: [{ ...definition, frozenBy: '0.9.0' }] };
  const { provides } = manifestOf({ alsoImplements: [1] }, { frozen });
  // The expected definition lacks frozenBy but keeps its empty lists: a frozen definition is
  // embedded as recorded, without the trimming that provided contracts get.
  assert.deepEqual(provides[0]?.alsoImplements, [{ contractId, version: 1, definition }]);
});
