/*
 * Pins down how contract definitions are parsed, compared and frozen. Small definitions that
 * differ in a single respect go through the real functions, and the results are compared with
 * exact lists. The wording of messages and their order are therefore part of what is tested, and
 * changing either in the implementation means changing it here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { definitionOf, fieldOf, notesContract, toolOf } from '../../../test/support/contracts';
import type { Field } from '../../orm/types';
import type { ContractDefinition } from '../types';
import { contractDefinitionSchema } from './definition-schema';
import { describeFrozenContractChanges, freezeContracts } from './frozen-contracts';
import { validateProviderSatisfiesContract } from './satisfies-contract';
import { contractShapeChanges } from './shape-changes';

/**
 * Puts the same fields into each place where a contract can declare them. The keys double as the
 * place names in the expected strings below, and their order here fixes the order of the names
 * there.
 */
const withFields = {
  table: (fields: Field[]) =>
    definitionOf({ tables: [{ name: 'm', description: '', primaryKeyName: 'id', fields }] }),
  input: (inputFields: Field[]) => definitionOf({ tools: [toolOf('m', { inputFields })] }),
  output: (outputFields: Field[]) => definitionOf({ tools: [toolOf('m', { outputFields })] }),
  payload: (payloadFields: Field[]) =>
    definitionOf({ events: [{ name: 'm', description: '', payloadFields }] }),
};

const required = fieldOf('f');
const optional = fieldOf('f', { optional: true });

/**
 * The first argument is what a provider has, the second what the contract asks; swapping them
 * reverses what the field rules mean.
 */
function messages(implementation: ContractDefinition, contract: ContractDefinition): string[] {
  return validateProviderSatisfiesContract(implementation, contract).errors.map((e) => e.message);
}

test('the schema bounds id and version, and keeps the dev tag', () => {
  const definition = { ...notesContract().definition, devTag: 'dev' };
  const accepts = (change: object) =>
    contractDefinitionSchema.safeParse({ ...definition, ...change }).success;
  // Zod drops keys that an object schema doesn't name, so this equality fails as soon as a member
  // used by the notes contract is missing from the schema.
  assert.deepEqual(contractDefinitionSchema.parse(definition), definition);
  // The highest version still allowed, an id of exactly 25 characters, and a tag that isn't even
  // text, because the tag is kept without being checked.
  assert.ok(accepts({ version: 2 ** 53 - 1, contractId: 'Z'.repeat(25), devTag: 7 }));
  // Zero and -1 lie below the minimum, 1.5 is no integer, and 2 ** 53 is one past the largest safe
  // integer.
  for (const version of [0, -1, 1.5, 2 ** 53]) assert.ok(!accepts({ version }), `${version}`);
  for (const length of [24, 26]) assert.ok(!accepts({ contractId: 'a'.repeat(length) }));
});

test('which fields satisfy a contract depends on the way the values travel', () => {
  // Differs from a plain id field in its subtype alone, which the last case expects to matter in
  // tables but not in tools or events.
  const file = fieldOf('f', { type: 'id', subType: 'file' });
  // Outputs and payloads flow to the consumer, so a field promised as required may not become
  // optional. Inputs flow the other way, so a field the contract leaves optional may not become
  // required. Tables are both read and written, and refuse either change.
  const cases: [contract: Field[], implementation: Field[], refusedIn: string][] = [
    [[required], [optional], 'table output payload'],
    [[optional], [required], 'table input'],
    [[required], [], 'table input output payload'],
    [[optional], [], ''],
    [[], [required], 'table input'],
    [[], [optional], ''],
    [[required], [fieldOf('f', { type: 'number' })], 'table input output payload'],
    [[required], [fieldOf('f', { isArray: true })], 'table input output payload'],
    [[fieldOf('f', { isArray: true })], [required], 'table input output payload'],
    [[file], [fieldOf('f', { type: 'id' })], 'table'],
  ];
  for (const [contract, implementation, refusedIn] of cases) {
    // Tries the pair in each of the four places and keeps the names of those that report at least
    // one error; an empty string means that the pair is accepted everywhere.
    const refusing = Object.entries(withFields)
      .filter(([, define]) => messages(define(implementation), define(contract)).length > 0)
      .map(([place]) => place);
    assert.equal(refusing.join(' '), refusedIn, JSON.stringify([contract, implementation]));
  }
});

test('every shortfall of an implementation is reported, in the order of the contract', () => {
  const contract = notesContract().definition;
  // One table yields three errors: its key is 'f' instead of 'id', the field 'id' is missing, and
  // 'f' is an extra required field. The observable 'title' yields two, for its type and for being
  // read-only.
  const implementation = definitionOf({
    tables: [{ name: 'notes', description: '', primaryKeyName: 'f', fields: [required] }],
    tools: [toolOf('echo', { inputFields: [fieldOf('text')] })],
    observables: [{ name: 'title', description: '', valueType: 'any', writable: false }],
  });
  const { errors } = validateProviderSatisfiesContract(implementation, contract);
  assert.deepEqual(
    errors.map(({ kind, name, message }) => `${kind} ${name}: ${message}`),
    [
      "table notes: Table 'notes': primary key mismatch — contract expects 'id', implementation has 'f'",
      "field notes.id: Required field 'id' missing from implementation table 'notes'",
      "field notes.f: Implementation table 'notes' has extra required field 'f' not in contract (must be optional)",
      "field echo.input.text: Field 'text' in tool 'echo' input: contract marks the field optional, implementation requires it",
      "observable title: Observable 'title': type mismatch — contract expects 'string', implementation has 'any'",
      "observable title: Observable 'title' must be writable per contract, but implementation is read-only",
      "observable size: Observable 'size' required by contract but not provided by implementation",
      "event saved: Event 'saved' required by contract but not provided by implementation",
    ],
  );
});

test('a shape is its names, types and defaults; not its words, policy or order', () => {
  const input = (members: Partial<Field>) => withFields.input([fieldOf('f', members)]);
  const tools = (...names: string[]) => definitionOf({ tools: names.map((name) => toolOf(name)) });
  const reworded = toolOf('m', { usageDescription: 'new', remoteAccessLevel: 20 });
  const changed = ['tool m changed'];
  // Each case holds the shape before, the shape after and the expected changes. Enum values
  // compare as a set, so a, b equals b, a, a; dropping the list altogether is no change, but
  // adding a value is. A default date equals its JSON text, and a key called description inside a
  // default value counts as data, not as wording.
  const cases: [ContractDefinition, ContractDefinition, string[]][] = [
    [tools('m'), definitionOf({ tools: [reworded], name: 'Other' }), []],
    [input({ enumValues: ['a', 'b'] }), input({ enumValues: ['b', 'a', 'a'] }), []],
    [input({ enumValues: ['a'] }), input({}), []],
    [input({ defaultValue: new Date(0) }), input({ defaultValue: new Date(0).toJSON() }), []],
    [withFields.input([required, fieldOf('g')]), withFields.input([fieldOf('g'), required]), []],
    [input({ enumValues: ['a'] }), input({ enumValues: ['a', 'b'] }), changed],
    [input({ defaultValue: { description: 1 } }), input({ defaultValue: {} }), changed],
    [input({}), input({ defaultValue: 0 }), changed],
    [input({ fields: [required] }), input({ fields: [optional] }), changed],
    [input({}), input({ type: 'number' }), changed],
    [tools('a', 'b'), tools('c', 'b'), ['tool a was removed', 'tool c was added']],
    [tools('a', 'a'), tools('a', 'b'), ['tool list changed (duplicate member names)']],
  ];
  // The index goes into the failure message because the cases have no names of their own.
  for (const [index, [before, after, changes]] of cases.entries()) {
    assert.deepEqual(contractShapeChanges(before, after), changes, `case ${index}`);
  }
});

test('freezing adds new versions, keeps withdrawn ones, and stops at a changed shape', () => {
  const second = definitionOf({ version: 2, devTag: 'dev' });
  const tenth = { ...second, version: 10 };
  const first = freezeContracts(undefined, [second], '1.0.0');
  // The second freeze is given version 10 only, so version 2 plays the withdrawn contract: it must
  // stay in the frozen list and be reported as not provided.
  const { frozen, added, check } = freezeContracts(first.frozen, [tenth], '1.1.0');
  // Each entry keeps the release that first froze it, and the dev tag is gone although both
  // definitions had one. The order is checked too, with 10 ahead of 2.
  assert.deepEqual(
    frozen.contracts.map((entry) => [entry.version, entry.frozenBy, 'devTag' in entry]),
    [
      [10, '1.1.0', false],
      [2, '1.0.0', false],
    ],
  );
  assert.deepEqual([added, check.notProvided], [[frozen.contracts[0]], first.added]);

  // Same id and version as the frozen contract but with two tools more, which is a changed shape
  // under an old key.
  const changed = { ...second, tools: [toolOf('a'), toolOf('b')] };
  const refused = freezeContracts(frozen, [changed, { ...second, version: 11 }], '2.0.0');
  // The very same object comes back, and version 11 isn't added although nothing is wrong with it:
  // one changed contract stops the whole freeze.
  assert.equal(refused.frozen, frozen);
  assert.deepEqual(refused.added, []);
  assert.deepEqual(describeFrozenContractChanges(refused.check), [
    `Notes (${second.contractId}@2), frozen by 1.0.0: tool a was added; tool b was added. Declare a new version instead.`,
  ]);
  assert.throws(() => freezeContracts(frozen, [tenth, tenth], '2'), /Duplicate provided contract/);
  // A release that is only white space is refused even when there is nothing to freeze.
  assert.throws(() => freezeContracts(frozen, [], ' '), /has no version to freeze/);
});
