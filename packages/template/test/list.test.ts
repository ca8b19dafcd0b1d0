import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startPackage } from '@orvel-app/orvel-package/testing';
import { contract } from '../src/package';

// The built package in a real sandbox, with its tables in memory. These know no `sortBy`.
const running = await startPackage();
const { tools, tables } = running.contract(contract);
after(() => running.stop());

test('an added item is in the list, not yet done', async () => {
  const { itemId } = await tools['add-item']({ title: ' milk ' });
  assert.deepEqual(await tables.Items.list(), [{ itemId, title: 'milk', isDone: false }]);
});

test('an item needs a title', async () => {
  await assert.rejects(tools['add-item']({ title: ' ' }), /title/);
});
