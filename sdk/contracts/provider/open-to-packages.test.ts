import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../system';
import { findSystemContract } from '../system-contracts';
import { isOpenToPackages, toolsOpenToPackages } from './open-to-packages';

test('every tool that is open to packages exists, and what is not named is refused', () => {
  for (const [contractId, names] of Object.entries(toolsOpenToPackages)) {
    const declared = findSystemContract(contractId, 1)?.tools.map(({ name }) => name);
    const unknown = names.split(' ').filter((name) => !declared?.includes(name));
    assert.deepEqual([contractId, unknown], [contractId, []]);
    assert.equal(isOpenToPackages(contractId, 'somethingNew'), false);
  }
});
