/*
 * Checks that the system contracts declare each member named in the two lists open to packages.
 * The names are plain text, so a renamed member would otherwise go unnoticed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../system';
import { findSystemContract } from '../system-contracts';
import { openToPackages, openToPersonalPackages } from './open-to-packages';

test('every member that is open to packages exists', () => {
  for (const members of [openToPackages, openToPersonalPackages]) {
    for (const [contractId, names] of Object.entries(members)) {
      // A contract that is not found yields empty lists, so all its names are reported as unknown.
      const { tools = [], observables = [], events = [] } = findSystemContract(contractId, 1) ?? {};
      const declared = [...tools, ...observables, ...events].map(({ name }) => name);
      const unknown = names.split(' ').filter((name) => !declared.includes(name));
      // The id is on both sides so that a failure shows which contract it concerns.
      assert.deepEqual([contractId, unknown], [contractId, []]);
    }
  }
});
