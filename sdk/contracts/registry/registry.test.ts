/*
 * Exercises ContractRegistry through its public methods: who answers for a version, which batches
 * are refused, and what a stable shape binds. Most tests share the definitions v1 to v3 but build
 * their own registries, so no provider carries over. The last two also cover contract resolvers
 * and system contracts, which are registered through module functions and not on a registry, and
 * so use contract ids of their own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { definitionOf, notesContract, toolOf } from '../../../test/support/contracts';
import { newid } from '../../util/ids';
import { getContractResolver, registerContractResolver } from '../provider/resolvers';
import {
  installSystemContracts,
  isSystemContractId,
  listSystemContracts,
  registerSystemContract,
} from '../system-contracts';
import type { ContractRegistration } from '../types';
import { ContractRegistry } from './registry';

const v1 = definitionOf({ tools: [toolOf('find')] });
const v2 = { ...v1, version: 2, tools: [toolOf('find'), toolOf('add')] };
const v3 = { ...v2, version: 3 };
const id = v1.contractId;

/**
 * Each provider gets v1 and v2 in the order given, so the first one named is active for both. v3
 * stays unknown, which leaves it free for the tests of new versions.
 */
function registryOf(...providers: string[]): ContractRegistry {
  const registry = new ContractRegistry();
  for (const provider of providers) {
    registry.registerBatch(provider, [{ definition: v1 }, { definition: v2 }]);
  }
  return registry;
}

test('the first provider answers until it is switched or leaves; the definition outlives all', () => {
  // Naming a again doesn't move it: a Map keeps the place of a key that is set twice.
  const registry = registryOf('a', 'b', 'c', 'a');
  assert.deepEqual(registry.getRegisteredProviderIds(id, 1), ['a', 'b', 'c']);
  assert.equal(registry.getProviderPackageId(id, 1), 'a');
  assert.equal(registry.setActiveProvider(id, 1, 'stranger'), false);
  assert.equal(registry.setActiveProvider(id, 1, 'c'), true);

  // When c leaves, a takes over as the earliest that remains, not b; then b follows a, and after b
  // nobody is left.
  const actives = ['c', 'a', 'b'].map((leaving) => {
    registry.unregister(leaving);
    return registry.getProviderPackageId(id, 1);
  });
  assert.deepEqual(actives, ['a', 'b', undefined]);
  // resolve needs an active provider, while getDefinition still returns the shape that later
  // registrations are held to.
  assert.deepEqual([registry.resolve(id, 1), registry.getDefinition(id, 1)], [undefined, v1]);
  assert.deepEqual(registry.checkConsumerDependencies([v1]), { satisfied: [], missing: [v1] });
});

test('a replaced batch keeps its provider active where it still provides', () => {
  const registry = registryOf('a', 'b');
  assert.ok(registry.replaceBatch('a', [{ definition: v1 }]).valid);
  // Replacing removes a and adds it again, so it moves behind b. It is made active again for
  // version 1, but version 2 is no longer in its batch and falls to b.
  assert.deepEqual(registry.getRegisteredProviderIds(id, 1), ['b', 'a']);
  assert.deepEqual(
    [1, 2].map((version) => registry.getProviderPackageId(id, version)),
    ['a', 'b'],
  );
});

test('a consumer gets its preferred provider, and the default only when it asks', () => {
  const registry = registryOf('a', 'b', 'c');
  const select = (providerPackageIds: string[], fallbackToDefaultProvider?: boolean) =>
    registry.selectProvider({ ...v1, providerPackageIds, fallbackToDefaultProvider })
      ?.providerPackageId;
  // An empty preference takes the active a. Of x, c and b, the first one present is c, whatever
  // the registration order. An absent x yields nothing unless the fallback is asked for.
  assert.deepEqual(
    [select([]), select(['x', 'c', 'b']), select(['x']), select(['x'], true)],
    ['a', 'c', undefined, 'a'],
  );
});

test('an invalid batch is refused for its first fault and changes nothing', () => {
  const frozen = `Stable contract Notes v1 is frozen and cannot be modified (tool find was removed)`;
  const emptied = { ...v1, tools: [] };
  // Builds a batch whose main contract also claims version 1 of the same contract; the entry can
  // add a carried definition or put a range in place of that version.
  const claims = (entry: object, definition = v3) => [
    { definition, alsoImplements: [{ contractId: id, version: 1, ...entry }] },
  ];
  // Pairs each batch with the message of its first error. In the last one, versions 1 and 2 are
  // registered and 3 is the batch's own, so 4 is the first not found. The check must stop there,
  // as walking the range up to MAX_SAFE_INTEGER would not end in useful time.
  const cases: [ContractRegistration[], string][] = [
    [
      [{ definition: v3 }, { definition: v3 }],
      `Provider a registered contract ${id}@3 more than once`,
    ],
    [[{ definition: v3 }, { definition: emptied }], frozen],
    [[{ definition: { ...emptied, devTag: 'dev' } }], frozen],
    [[{ definition: v3, exposes: [v3] }], `Contract ${id}@3 can't expose itself`],
    [
      [{ definition: v3, exposes: [v1, v1] }, { definition: v1 }],
      `Contract ${id}@3 exposes ${id}@1 twice`,
    ],
    [
      [{ definition: v3, exposes: [v1] }],
      `Contract ${id}@3 exposes ${id}@1, which provider a doesn't provide`,
    ],
    [claims({ definition: v2 }), `alsoImplements carries a definition that isn't ${id} v1`],
    [claims({ definition: emptied }), frozen],
    [
      claims({ definition: { ...v1, devTag: 'dev' } }, { ...v3, tools: [] }),
      `[alsoImplements ${id} v1] Tool 'find' required by contract but not provided by implementation`,
    ],
    [
      claims({ version: { from: 1, to: Number.MAX_SAFE_INTEGER } }),
      `alsoImplements references contract ${id} v4, but that contract was not found`,
    ],
  ];
  for (const [batch, message] of cases) {
    const registry = registryOf('a');
    assert.equal(registry.replaceBatch('a', batch).errors[0]?.message, message);
    // A replacement starts by unregistering the provider, so finding both keys still there shows
    // that the refusal came before that step.
    assert.deepEqual(registry.getContractKeysForPackage('a'), [`${id}@1`, `${id}@2`]);
    assert.equal(registry.getDefinition(id, 3), undefined);
  }
});

test('a dev shape may change until it is stable, and a dev build then counts as stable', () => {
  const registry = new ContractRegistry();
  // The empty dev shape gives way to the stable v1. The third build matches v1, so it passes, and
  // its dev tag is dropped before it is committed.
  for (const definition of [{ ...v1, tools: [], devTag: 'dev' }, v1, { ...v1, devTag: 'dev' }]) {
    assert.ok(registry.register('a', definition).valid);
  }
  assert.deepEqual(registry.getDefinition(id, 1), v1);
});

test('a release owes its shapes to other packages, and nothing to earlier builds of its own', () => {
  const registry = new ContractRegistry();
  const other = { ...v1, tools: [] };
  // releaseOf makes the registry compare the batch with the entries of other packages only.
  const release = (releaseOf: string, build: ContractRegistration) =>
    registry.replaceBatch(releaseOf, [{ ...build, releaseOf }]).valid;
  const alsoImplements = [{ contractId: id, version: 1, definition: v1 }];
  assert.ok(release('a', { definition: v1 }));
  // Only a provides version 1 so far, so no other package holds it to the earlier shape.
  assert.ok(release('a', { definition: other }));
  assert.ok(release('a', { definition: v2, alsoImplements }));
  assert.deepEqual(registry.getDefinition(id, 1), v1);
  // Without releaseOf the same definition is held to the last committed one, even though that is
  // a's own.
  assert.equal(registry.register('a', other).valid, false);
  assert.equal(release('b', { definition: other }), false);
  assert.ok(release('b', { definition: v1 }));
  // The build accepted from a earlier is refused now, because b has come to provide version 1 with
  // the shape of v1.
  assert.equal(release('a', { definition: other }), false);
});

test('older versions are answered by the code of the version that also implements them', () => {
  const registry = new ContractRegistry();
  registry.register('old', v2);
  // Version 1 is unknown to this registry, so its entry must carry the definition. In the range, 2
  // is known through old and 3 is the batch's own main contract.
  const alsoImplements = [
    { contractId: id, version: 1, definition: v1 },
    { contractId: id, version: { from: 2, to: 3 } },
  ];
  const other = definitionOf();
  const batch = [{ definition: v3, alsoImplements, exposes: [other] }, { definition: other }];
  assert.ok(registry.registerBatch('new', batch).valid);

  for (const [index, definition] of [v1, v2, v3].entries()) {
    const key = [id, index + 1, 'new'] as const;
    assert.deepEqual(registry.getProviderDefinition(...key), definition);
    assert.deepEqual(registry.getProviderImplementation(...key), { contractId: id, version: 3 });
    // The versions reached through alsoImplements take over the exposes list of the contract that
    // implements them.
    assert.deepEqual(registry.getExposedContracts(...key), [
      { contractId: other.contractId, version: 1 },
    ]);
  }
  // A later provider doesn't displace the active one, even when its code is of a higher version.
  assert.equal(registry.getProviderPackageId(id, 2), 'old');
});

test("a provider's own resolver comes first, and an ambiguous one is not guessed", () => {
  const contractId = newid();
  const add = (providerPackageId?: string) => {
    const resolver = () => ({ contractId, version: 1 });
    registerContractResolver(contractId, 1, resolver, { providerPackageId });
    return resolver;
  };
  // Asks without a provider, for a, and for x, which never registers a resolver.
  const found = () => [undefined, 'a', 'x'].map((name) => getContractResolver(contractId, 1, name));

  const ofA = add('a');
  // A sole resolver also answers when no provider is named, but not for a different provider.
  assert.deepEqual(found(), [ofA, ofA, undefined]);
  add('b');
  // With b added, a request that names nobody has two candidates and gets none.
  assert.deepEqual(found(), [undefined, ofA, undefined]);
  const plain = add();
  // A resolver registered without a provider serves whoever has none of their own, and a keeps its
  // own.
  assert.deepEqual(found(), [plain, ofA, plain]);
});

test('system contracts are listed once, bring their resolver and are installed', async () => {
  const { contractId, definition, resolution } = notesContract();
  const resolve = () => resolution;
  const record = { providerPackageId: 'system', getDefinition: () => definition, resolve };
  assert.throws(() => registerSystemContract(record), /contractId and version are required/);
  registerSystemContract({ ...record, contractId, version: 1, getDefinition: () => v1 });
  // The same contractId and version again: this record replaces the one before, so installing must
  // yield definition and not v1.
  registerSystemContract({ ...record, contractId, version: 1 });
  assert.equal(listSystemContracts().filter((r) => r.contractId === contractId).length, 1);
  assert.deepEqual([isSystemContractId(contractId), isSystemContractId(id)], [true, false]);

  const registry = new ContractRegistry();
  await installSystemContracts(registry);
  assert.deepEqual(registry.resolve(contractId, 1), definition);
  assert.equal(getContractResolver(contractId, 1, 'system'), resolve);

  const taken = new ContractRegistry();
  // Another package has already made this version stable with a different shape, so the
  // installation has to fail instead of overwriting it.
  taken.register('squatter', definitionOf({ contractId }));
  await assert.rejects(installSystemContracts(taken), /is frozen and cannot be modified/);
});
