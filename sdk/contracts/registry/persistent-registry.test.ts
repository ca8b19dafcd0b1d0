/*
 * Checks that what one PersistentContractRegistry writes is what another reads back. Both tests
 * share one user's store, and each call of hydrated() starts from an empty ContractRegistry, so
 * whatever a reader knows has come through that store.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { definitionOf, toolOf } from '../../../test/support/contracts';
import { openTestUser } from '../../../test/support/user-context';
import { ContractProviders, Contracts } from '../../data/contracts';
import { newid } from '../../util/ids';
import { PersistentContractRegistry } from './persistent-registry';
import { ContractRegistry } from './registry';

const user = await openTestUser();
after(user.close);
const store = user.userContext.userDataContext;
const [first, second] = [newid(), newid()];

async function hydrated(): Promise<PersistentContractRegistry> {
  const persistent = new PersistentContractRegistry(new ContractRegistry(), store);
  await persistent.hydrate();
  return persistent;
}

test('definitions, providers and the choice among them outlive a registry', async () => {
  const definition = definitionOf({ devTag: 'dev', tools: [toolOf('count')] });
  const { contractId } = definition;
  const writer = await hydrated();
  await writer.persist({ ...definition, name: 'Draft' }, first, true);
  const before = await ContractProviders(store).list({ contractId });
  await writer.persist(definition, first, false);
  // The second persist finds the row by contract, version and package, so its id and registeredAt
  // stay and only the flag differs.
  assert.deepEqual(await ContractProviders(store).list({ contractId }), [
    { ...before[0], isActive: false },
  ]);
  // The provider stored first is now the inactive one, so the reader can't get the right answer
  // from registration order alone.
  await writer.persist(definition, second, true);

  const reader = await hydrated();
  assert.deepEqual(reader.registry.resolve(contractId, 1), { ...definition, events: [] });
  assert.equal(reader.registry.getProviderPackageId(contractId, 1), second);
  assert.equal(await reader.setActiveProvider(contractId, 1, first), true);
  // The registry refuses a package that doesn't provide the version before any row is written, so
  // the first provider stays active.
  assert.equal(await reader.setActiveProvider(contractId, 1, newid()), false);
  const active = await ContractProviders(store).list({ contractId, isActive: true });
  assert.deepEqual(
    active.map(({ providerPackageId }) => providerPackageId),
    [first],
  );
});

test('of several versions the highest is kept, with its own shape', async () => {
  const older = definitionOf({ devTag: 'dev', tools: [toolOf('old')] });
  // The devTag key is set to undefined on purpose: strict comparison tells that from an absent
  // key, and recordToDefinition sets it.
  const newer = { ...older, devTag: undefined, version: 2, tools: [toolOf('new')], events: [] };
  const writer = await hydrated();
  // The versions arrive as 1, 2, 1, and the last write must not bring version 1 back.
  for (const definition of [older, newer, older]) await writer.persist(definition, first, true);
  assert.equal(await Contracts(store).count({ contractId: older.contractId }), 1);
  const { registry } = await hydrated();
  assert.deepEqual(registry.resolve(older.contractId, 2), newer);
  assert.equal(registry.resolve(older.contractId, 1), undefined);
});
