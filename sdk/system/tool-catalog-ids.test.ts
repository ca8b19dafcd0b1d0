/*
 * Pins the ids that tools go by in the catalog, since a changed result would part this device from
 * others and from stored rows. The tests follow a target to its ids and back through the built-in
 * table, then try faulty targets and clashing tables. They share one valid target, which each case
 * copies with a single change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { schedulerContractId, toolCatalogContractId } from './ids';
import {
  isCatalogToolId,
  resolveLegacyToolId,
  toolCatalogIds,
  validateToolCatalogCollision,
} from './tool-catalog-ids';
import { toolCatalogMigrations } from './tool-catalog-migrations';

const listTools = { contractId: toolCatalogContractId, version: 1, toolName: 'listTools' };

test('a target keeps its older ids, and without any gets the id that every device derives', () => {
  for (const [contractId, toolName, ids] of [
    [toolCatalogContractId, 'listTools', ['000tool0me0dwl7d6rrcchwmu']],
    [schedulerContractId, 'list', ['00muxgugn661g0qmpuwafrmsi4']],
    [
      '00muxgugn6xvs8f2r80ru205t',
      'invoke',
      ['00muxoa8xeet2lpi8bdq55q03', '00muxob3hbo3f6g49mipy1hyt'],
    ],
  ] as const) {
    assert.deepEqual(toolCatalogIds({ contractId, version: 1, toolName }), ids);
    // The version is part of the target's key, so version 2 does not find the older ids of version
    // 1.
    assert.notDeepEqual(toolCatalogIds({ contractId, version: 2, toolName }), ids);
  }
  // A derived id stands in no table row, so it cannot be traced back to its target this way.
  assert.equal(resolveLegacyToolId('000tool0me0dwl7d6rrcchwmu'), undefined);
});

test('each of the older ids is valid and leads to one target, which lists it', () => {
  // Counts distinct ids, not rows: an id added to or lost from the table changes this number.
  assert.equal(new Set(toolCatalogMigrations.map((row) => row.toolId)).size, 109);
  for (const { toolId } of toolCatalogMigrations) {
    assert.ok(isCatalogToolId(toolId), toolId);
    assert.ok(toolCatalogIds(resolveLegacyToolId(toolId)!).includes(toolId), toolId);
  }
});

test('a faulty target gets no id', () => {
  // 2 ** 53 is whole but no longer a safe integer. The last two names hold half of a surrogate
  // pair, a high one without its low one and the reverse.
  for (const [change, message] of [
    [{ contractId: `${toolCatalogContractId}0` }, 'Invalid catalog contractId'],
    [{ version: 0 }, 'Invalid catalog version'],
    [{ version: 1.5 }, 'Invalid catalog version'],
    [{ version: 2 ** 53 }, 'Invalid catalog version'],
    [{ toolName: '' }, 'Invalid catalog toolName'],
    [{ toolName: 'a\ud83d' }, 'Malformed Unicode toolName'],
    [{ toolName: '\ude00a' }, 'Malformed Unicode toolName'],
  ] as const) {
    assert.throws(() => toolCatalogIds({ ...listTools, ...change }), { message });
  }
  // `JSON.parse` returns `any`, so the compiler lets the array pass. Turned into a string it would
  // equal the valid id, which is why the type is checked first.
  const inList = JSON.parse(`["${toolCatalogContractId}"]`);
  assert.throws(() => toolCatalogIds({ ...listTools, contractId: inList }), /Invalid catalog/);
  assert.equal(isCatalogToolId(inList), false);
  // A complete surrogate pair is accepted. The prefix's 8 characters and 17 base-36 digits make
  // 25.
  assert.match(toolCatalogIds({ ...listTools, toolName: '😀' }).join(), /^000tool0[0-9a-z]{17}$/);
});

test('one id for two targets is refused', () => {
  const toolId = '000orvel0tool0000000newid';
  const other = { ...listTools, toolName: 'other' };
  // A table of its own gets a fresh index, so the kept one of the built-in table stays untouched.
  const table = [listTools, other].map((target) => ({ ...target, toolId, source: '' }));
  assert.throws(() => toolCatalogIds(listTools, table), {
    message: `Ambiguous legacy tool mapping: ${toolId}`,
  });

  const seen = new Map<string, string>();
  validateToolCatalogCollision(seen, toolId, listTools);
  // The copy is another object with an equal key, so recording it again is no collision.
  validateToolCatalogCollision(seen, toolId, { ...listTools });
  assert.throws(() => validateToolCatalogCollision(seen, toolId, other), {
    message: `Tool catalog identity collision: ${toolId}`,
  });
  assert.throws(() => validateToolCatalogCollision(seen, 'x', other), /Invalid catalog toolId/);
});
