/*
 * Checks which version `findServingVersion` picks after a package has replaced one release by
 * another. Each case builds small `diary` contracts, registers both releases in turn in a fresh
 * registry, and asks for a version that the second release may have dropped. A result equal to the
 * version asked for means either that it is still provided or that no other one fits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { definitionOf, fieldOf, toolOf } from '../../../test/support/contracts';
import type { Field } from '../../orm/types';
import type { ContractDefinition, ContractMemberKind } from '../types';
import { ContractRegistry } from './registry';
import { findServingVersion } from './serving-version';

const text = fieldOf('text');
const optional = fieldOf('note', { optional: true });
const choiceOf = (...enumValues: string[]) => fieldOf('state', { enumValues });

/** A contract whose table, tool and event have these fields. */
function diary(version: number, fields: Field[], name = 'entries'): ContractDefinition {
  // `print` is built alike in each version, so it stays usable where the members that carry
  // `fields` have changed.
  return definitionOf({
    contractId: 'diary',
    version,
    tables: [{ name, description: '', primaryKeyName: 'id', fields }],
    tools: [toolOf(name, { inputFields: fields }), toolOf('print')],
    events: [{ name, description: '', payloadFields: fields }],
  });
}

/** Which version answers a caller of `version` once the package has replaced the first release by the second. */
function servingAfter(
  first: ContractDefinition[],
  second: ContractDefinition[],
  {
    version = 1,
    name = 'entries',
    provider = 'app',
    members = (name === 'print' ? ['tool'] : ['table', 'tool', 'event']) as ContractMemberKind[],
  } = {},
) {
  const registry = new ContractRegistry();
  for (const release of [first, second]) {
    const registrations = release.map((definition) => ({ definition, releaseOf: 'app' }));
    assert.ok(registry.replaceBatch('app', registrations).valid);
  }
  // Table, tool and event keep the fields in lists of different names, so each kind is asked
  // separately, and they must agree before one number can speak for them.
  const versions = members.map((member) =>
    findServingVersion(registry, { contractId: 'diary', version, member, name }, provider),
  );
  assert.equal(new Set(versions).size, 1, `${versions}`);
  return versions[0];
}

test('callers of a replaced version are answered by one whose fields hold all that they give', () => {
  const first = [diary(1, [text, optional])];
  const next = (...fields: Field[]) => servingAfter(first, [diary(2, fields)]);
  const withMood = [diary(2, [text, optional, fieldOf('mood')])];
  const answering = {
    'the same fields': next(optional, text),
    'a new field that may be left out': next(text, optional, fieldOf('mood', { optional: true })),
    'a new field with a default': next(text, optional, fieldOf('mood', { defaultValue: '' })),
    'a new field that is only told': servingAfter(first, withMood, { members: ['event'] }),
    'a new choice': servingAfter(
      [diary(1, [choiceOf('a', 'b')])],
      [diary(2, [choiceOf('b', 'c', 'a')])],
    ),
  };
  for (const [change, version] of Object.entries(answering)) assert.equal(version, 2, change);

  // Version 1 is no longer provided in these cases. It comes back because nothing else fits, which
  // leaves the call to fail.
  const failing = {
    'a new field that must be given': servingAfter(first, withMood, { members: ['table', 'tool'] }),
    'a lost field': next(text),
    'another type': next(fieldOf('text', { type: 'number' }), optional),
    'a lost choice': servingAfter(
      [diary(1, [choiceOf('a', 'b')])],
      [diary(2, [choiceOf('b', 'c')])],
    ),
    'another name': servingAfter(first, [diary(2, [text, optional], 'pages')]),
  };
  for (const [change, version] of Object.entries(failing)) assert.equal(version, 1, change);
});

test('each member finds its own version, past one that has changed it, and back after a bad release', () => {
  const [v1, v2, v3] = [diary(1, [text]), diary(2, [optional]), diary(3, [text])];
  // Version 2 has lost `text`, so the search passes over it to 3.
  assert.equal(servingAfter([v1], [v2, v3]), 3);
  // `print` is the same in 2, so the search stops there, although 3 would fit as well.
  assert.equal(servingAfter([v1], [v2, v3], { name: 'print' }), 2);
  // Works backwards too: a caller of 3 is answered by 1 once the package has returned to it.
  assert.equal(servingAfter([v3], [v1], { version: 3 }), 1);
  // Version 1 is still provided, so it is kept without looking at the others.
  assert.equal(servingAfter([v1], [v1, v3]), 1);
  // The other package provides no version at all, so what `app` offers does not help.
  assert.equal(servingAfter([v1], [v3], { provider: 'another' }), 1);
});
