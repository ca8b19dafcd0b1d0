/*
 * Opens a fresh user store and compares the listed system contracts with what its registry and its
 * tool catalogue hold. A contract that is added or removed changes the expected count, and so does
 * the test's title.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loaderOf } from '../../../test/support/providers';
import { openTestUser } from '../../../test/support/user-context';
import { listToolCatalogEntries } from '../catalog/queries';
import { listSystemContracts } from '../system-contracts';

// Nothing here imports a declaration: the package loader must bring them all along.
test('a new store knows all 23 system contracts, and has a resolved row for each tool', async (t) => {
  const user = await openTestUser();
  t.after(user.close);
  const store = user.userContext.userDataContext;
  // The limit has to cover the whole catalogue, since rows cut off here would look like tools
  // without an entry.
  const entries = await listToolCatalogEntries(store, { limit: 500 });
  const resolved = entries.filter(({ catalogState }) => catalogState === 'resolved');
  const definitions = listSystemContracts().map(({ getDefinition }) => getDefinition());
  assert.equal(definitions.length, 23);
  for (const definition of definitions) {
    const { contractId, version, tools } = definition;
    assert.deepEqual(loaderOf(store).contractRegistry.resolve(contractId, version), definition);
    const rows = resolved.filter(({ target }) => target?.contractId === contractId);
    // Both lists are sorted because order does not matter, while a missing, extra or duplicate row
    // still fails.
    assert.deepEqual(
      rows.map(({ target }) => target?.toolName).sort(),
      tools.map(({ name }) => name).sort(),
    );
  }
});
