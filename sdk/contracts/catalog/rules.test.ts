/*
 * Checks the identity rules for `Tools` rows on plain objects, without a database. The fixtures
 * build on each other by spreading, from a bare row under a derived id to resolved, quarantined
 * and aliased ones. One table of before and after rows drives `validateToolCatalogWrite`, and a
 * second test covers what `retainToolCatalogFields` carries over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { identityContractId, identityToolIds } from '../../system/ids';
import { deriveToolCatalogId } from '../../system/tool-catalog-ids';
import { newid } from '../../util/ids';
import {
  type CatalogRow,
  resolvedCatalogIdentity,
  retainToolCatalogFields,
  validateToolCatalogWrite,
} from './rules';

const target = { contractId: newid(), version: 1, toolName: 'search' };
const toolId = deriveToolCatalogId(target);
/**
 * The empty `code` matters: a row under a derived id can be adopted only if its code is exactly
 * the empty string.
 */
const bare: CatalogRow = { toolId, name: 'search', code: '' };
const resolved: CatalogRow = { ...bare, ...resolvedCatalogIdentity(toolId, target) };
/**
 * The reason has to match the text that the rules build, id included, or the row would count as
 * quarantined for good.
 */
const awaitingTarget: CatalogRow = {
  ...bare,
  catalogState: 'quarantined',
  catalogReason: `Error: Missing tool catalog target: ${toolId}`,
};
/**
 * Any other reason, such as this one, makes a quarantine that cannot be left by a plain write.
 */
const banned: CatalogRow = { ...resolved, catalogState: 'quarantined', catalogReason: 'Bad' };
/**
 * Its id is neither derived nor legacy, and it names no target, so it may be deleted.
 */
const ordinary: CatalogRow = { toolId: newid(), name: 'search', code: '' };
/**
 * A legacy id is enough to make a row permanent, even with no other field set.
 */
const legacy: CatalogRow = { toolId: identityToolIds.signIn };
const signIn = { contractId: identityContractId, version: 1, toolName: 'signIn' };
const alias: CatalogRow = { ...legacy, ...resolvedCatalogIdentity(identityToolIds.signIn, signIn) };

test('a write passes only when every id goes on meaning the same tool', () => {
  // Each case holds a name, the row before, the row after, a part of the expected error, and
  // whether repair is allowed. No error text means that the write must pass.
  const cases: [string, CatalogRow | undefined, CatalogRow | undefined, string?, boolean?][] = [
    ['deleting an ordinary row', ordinary, undefined],
    ['deleting a legacy id', legacy, undefined, 'rows are permanent'],
    ['deleting a derived id', bare, undefined, 'rows are permanent'],
    ['deleting half a target', { ...ordinary, toolName: 'a' }, undefined, 'rows are permanent'],
    ['a new row', undefined, resolved],
    ['a new id', ordinary, resolved, 'primary key mismatch'],
    ['no id', undefined, { name: 'a' }, 'primary key mismatch'],
    ['quarantining', resolved, banned],
    ['quarantining, and more', resolved, { ...banned, toolName: 'a' }, 'cannot change'],
    ['softening a quarantine', banned, { ...resolved, ...awaitingTarget }, 'Quarantined'],
    ['leaving quarantine', banned, resolved, 'Quarantined', true],
    ['repairing', awaitingTarget, resolved],
    ['repairing under another name', { ...awaitingTarget, name: 'a' }, resolved, 'Quarantined'],
    ['repairing a row with code', { ...awaitingTarget, code: 'a' }, resolved, 'Quarantined', true],
    ['claiming', { ...awaitingTarget, catalogReason: 'Bad' }, resolved, undefined, true],
    [
      'claiming without leave',
      { ...awaitingTarget, catalogReason: 'Bad' },
      resolved,
      'Quarantined',
    ],
    ['taking a target', ordinary, { ...resolved, ...ordinary }, 'cannot be claimed', true],
    ['a legacy id taking its target', legacy, alias],
    ['losing the target', resolved, bare, 'cannot change'],
    ['another version', resolved, { ...resolved, contractVersion: 2 }, 'cannot change'],
    ['half a target', undefined, { ...ordinary, toolName: 'a' }, 'Incomplete tool catalog target'],
    ["another's target", undefined, { ...resolved, ...legacy }, 'Unknown tool catalog mapping'],
    ['the wrong kind', undefined, { ...alias, catalogIdentity: 'deterministic' }, 'Incorrect'],
    ['a derived id alone', undefined, bare, 'Missing tool catalog target'],
    ['resolved to nothing', undefined, { ...ordinary, catalogState: 'resolved' }, 'Missing tool'],
  ];
  for (const [name, before, after, refusal, mayRepair] of cases) {
    // Passing undefined for the id brings in the default, which takes it from the row after, or
    // from the row before on a delete.
    const write = () => validateToolCatalogWrite(before, after, undefined, mayRepair);
    if (refusal) assert.throws(write, RegExp(refusal), name);
    else assert.doesNotThrow(write, name);
  }
});

test('a whole row keeps the stored identity, unless it speaks of identity itself', () => {
  const renamed = { ...bare, name: 'find' };
  // The new name stays, while the target, the state and the reason all come from the stored row.
  assert.deepEqual(retainToolCatalogFields(banned, renamed), { ...banned, name: 'find' });
  // The very same object comes back, although it would lift a quarantine: refusing that is the
  // task of `validateToolCatalogWrite`.
  assert.equal(retainToolCatalogFields(banned, resolved), resolved);
});
