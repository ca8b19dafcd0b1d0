/*
 * Exercises the tool catalog through the rows it keeps: how they are created, judged, mended,
 * quarantined and described, and what a failure or a disposal leaves behind. Each test opens its
 * own user through openCatalog, and many write rows by hand before they publish or wait.
 * Background reconciliation gives no promise to await, so its results are polled with settlesAs.
 * The order within a test matters: a row saved before the start is met by the start or by the
 * later pass over stored rows, one saved afterwards by the change events.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { captureErrors } from '../../../test/support/console';
import { definitionOf, fieldOf, toolOf } from '../../../test/support/contracts';
import { eventually } from '../../../test/support/eventually';
import { gate } from '../../../test/support/gate';
import { loaderOf, publishProvider } from '../../../test/support/providers';
import { openTestUser } from '../../../test/support/user-context';
import { type Tool, Tools } from '../../data/tools/tools';
import {
  identityContractId,
  identityToolIds,
  invitesContractId,
  invitesToolIds,
  orvelSystemPackageId,
} from '../../system/ids';
import { deriveToolCatalogId } from '../../system/tool-catalog-ids';
import { newid } from '../../util/ids';
import { ContractRegistry } from '../registry/registry';
import { getIdentityContractDefinition } from '../system/identity';
import type { ContractTool } from '../types';
import { ToolCatalog, type ToolMetadata } from './catalog';
import { resolvedCatalogIdentity } from './rules';

const packageId = newid();
const nothing = () => {};

/**
 * Does not await ready, so a test can still put rows into the table before the start. The catalog
 * is the one that the loader already made, and its registry accepts no second one.
 */
async function openCatalog(t: TestContext) {
  const user = await openTestUser();
  t.after(() => user.close());
  const dataContext = user.userContext.userDataContext;
  const catalog = loaderOf(dataContext).toolCatalog;
  const tools = Tools(dataContext);
  const definition = definitionOf({ tools: [toolOf('search', { usageDescription: 'old' })] });
  // The row id is derived from this target, so a test knows it, and can save a row under it,
  // before anything is published.
  const target = { contractId: definition.contractId, version: 1, toolName: 'search' };
  return {
    dataContext,
    catalog,
    tools,
    definition,
    target,
    toolId: deriveToolCatalogId(target),
    publish: (changes: Partial<ContractTool> = {}, metadata?: ToolMetadata[]) => {
      const changed = {
        ...definition,
        devTag: 'dev',
        tools: [{ ...definition.tools[0]!, ...changes }],
      };
      return publishProvider(catalog, packageId, [{ definition: changed }], metadata);
    },
    provider: () => catalog.registry.getProviderPackageId(definition.contractId, 1),
    // Compares just the members named in expected, and polls until they match. A missing row reads
    // as an empty object, so the wait goes on until the row appears. A state that already holds
    // passes at once, so a test that expects no change must first await the work that could cause
    // one.
    settlesAs: (toolId: string, expected: Partial<Tool>) =>
      eventually(async () => {
        const row = await tools.get(toolId);
        const actual = Object.keys(expected).map((name) => [name, Reflect.get(row ?? {}, name)]);
        assert.deepEqual(Object.fromEntries(actual), expected);
      }),
  };
}

/**
 * A row as a member might write it, without any catalog state or identity unless members brings
 * them.
 */
function rowOf(toolId: string, members: Partial<Tool> = {}): Tool {
  const schema = { type: 'none' as const, fields: [] };
  const descriptions = { usageDescription: '', inputSchema: schema, outputSchema: schema };
  return { toolId, name: 'search', code: '', ...descriptions, ...members };
}

test('a new store gets a row for every system tool, and the next start writes nothing', async (t) => {
  const { dataContext, catalog, tools } = await openCatalog(t);
  await catalog.ready();
  for (const [contractId, toolIds] of [
    [identityContractId, identityToolIds],
    [invitesContractId, invitesToolIds],
  ] as const) {
    const rows = await tools.list({ contractId });
    assert.deepEqual(Object.fromEntries(rows.map((row) => [row.name, row.toolId])), toolIds);
  }
  const signIn = getIdentityContractDefinition().tools.find(({ name }) => name === 'signIn');
  const row = await tools.get(identityToolIds.signIn);
  assert.deepEqual(row?.inputSchema, { type: 'simple', fields: signIn?.inputFields });
  assert.deepEqual([row?.catalogState, row?.catalogIdentity], ['resolved', 'legacy-alias']);
  // The first catalog has entered itself in this registry, so a second one over the same registry
  // is refused.
  assert.throws(() => new ToolCatalog(dataContext, catalog.registry), /already owns/);

  const writes = t.mock.fn();
  tools.dataChanged.subscribe(writes);
  // A fresh registry over the same table acts as the next start of the application.
  const next = new ToolCatalog(dataContext, new ContractRegistry());
  await next.ready();
  // Disposal comes during the pause before the first page of stored rows, so the count below
  // covers the start itself and not that later pass.
  await next.dispose();
  assert.equal(next.registry.getProviderPackageId(identityContractId, 1), orvelSystemPackageId);
  assert.equal(writes.mock.callCount(), 0);
});

for (const when of ['before', 'after']) {
  test(`rows that others write ${when} the start are judged, and keep all else`, async (t) => {
    const { catalog, tools, toolId, target, settlesAs } = await openCatalog(t);
    const [ordinaryId, wrongId] = [newid(), newid()];
    // In order: an id with no link to a tool stays usable as unresolved; a system tool's id gets
    // its identity back; the derived id of a tool not yet published is quarantined; an unrelated
    // id that claims a target is quarantined too, and keeps its claim.
    const cases: [Tool, Partial<Tool>][] = [
      [rowOf(ordinaryId, { code: 'run()' }), { catalogState: 'unresolved', code: 'run()' }],
      [
        rowOf(identityToolIds.signOut),
        { catalogState: 'resolved', catalogIdentity: 'legacy-alias', toolName: 'signOut' },
      ],
      [rowOf(toolId), { catalogReason: `Error: Missing tool catalog target: ${toolId}` }],
      [
        rowOf(wrongId, resolvedCatalogIdentity(wrongId, target)),
        { catalogReason: `Error: Unknown tool catalog mapping: ${wrongId}`, toolName: 'search' },
      ],
    ];
    if (when === 'after') await catalog.ready();
    // The access level stands for the members that judging must leave as they are.
    for (const [row] of cases) await tools.dataSource.save({ ...row, accessLevel: 40 });
    await catalog.ready();
    for (const [row, wanted] of cases) await settlesAs(row.toolId, { ...wanted, accessLevel: 40 });
  });
}

test('a clock that runs behind spoils no tool, though the ids of its contract lie in the future', async (t) => {
  const { dataContext, publish, tools } = await openCatalog(t);
  await publish();
  const before = await tools.list();
  // Just the date is faked. Timers still run, so pauses and polling work as usual.
  t.mock.timers.enable({ apis: ['Date'], now: Date.UTC(2020) });
  await new ToolCatalog(dataContext, new ContractRegistry()).ready();
  await publish();
  assert.deepEqual(await tools.list(), before);
});

test('no member stops a tool for good by spoiling its row, before the start or after it', async (t) => {
  const { catalog, tools, target, publish, provider, toolId, settlesAs } = await openCatalog(t);
  const { signOut, signIn } = identityToolIds;
  const signInTarget = { contractId: identityContractId, version: 1, toolName: 'signIn' };
  const spoilt = { catalogState: 'quarantined', catalogReason: 'Bad' } as const;
  // Three kinds of damage: signOut is quarantined, signIn claims the target of the search tool,
  // and the search row claims that of signIn and is quarantined as well.
  const spoil = async () => {
    await tools.save(rowOf(signOut, { ...spoilt, code: 'a' }));
    await tools.save(rowOf(signIn, resolvedCatalogIdentity(signIn, target)));
    await tools.save(
      rowOf(toolId, { ...resolvedCatalogIdentity(toolId, signInTarget), ...spoilt }),
    );
  };
  await spoil();
  await publish();
  assert.equal(provider(), packageId);
  // The first round meets the damage done before the start, the second the damage done at the end
  // of the first, when the catalog was already running.
  for (let time = 0; time < 2; time++) {
    for (const one of [target, signInTarget, { ...signInTarget, toolName: 'signOut' }]) {
      // Must pass straight after the damage: the check reads the table itself and mends the row,
      // without waiting for the queued reconciliation.
      await catalog.assertTargetUsable(one);
    }
    await settlesAs(toolId, resolvedCatalogIdentity(toolId, target));
    await settlesAs(signIn, resolvedCatalogIdentity(signIn, signInTarget));
    await spoil();
  }
  // Nobody calls them now.
  await settlesAs(toolId, resolvedCatalogIdentity(toolId, target));
  await settlesAs(signIn, resolvedCatalogIdentity(signIn, signInTarget));
});

test('a description that JSON cannot write is replaced, and does not stop the start', async (t) => {
  const { catalog, tools, settlesAs } = await openCatalog(t);
  // An array that contains itself, on which JSON.stringify throws.
  const cycle: unknown[] = [];
  cycle.push(cycle);
  const fields = [fieldOf('text', { defaultValue: cycle })];
  await tools.save(rowOf(identityToolIds.signOut, { inputSchema: { type: 'simple', fields } }));
  await catalog.ready();
  await settlesAs(identityToolIds.signOut, { inputSchema: { type: 'simple', fields: [] } });
});

test('a row quarantined for a missing target returns once the target is known', async (t) => {
  const { tools, toolId, target, publish, settlesAs } = await openCatalog(t);
  await tools.save(rowOf(toolId, { name: 'another' }));
  await publish();
  const identity = resolvedCatalogIdentity(toolId, target);
  await settlesAs(toolId, identity);

  // As another device sends it, which learnt the target but not yet that the row was repaired.
  const catalogReason = `Error: Missing tool catalog target: ${toolId}`;
  // The identity is right and just the state is outdated. The target has been published here by
  // now, so the stated reason no longer holds.
  await tools.save(rowOf(toolId, { ...identity, catalogState: 'quarantined', catalogReason }));
  await settlesAs(toolId, identity);
});

test("descriptions follow a committed publication, but never on another package's row", async (t) => {
  const { catalog, tools, definition, toolId, target, publish, settlesAs } = await openCatalog(t);
  await publish({}, [{ ...target, detailedDescription: 'At length' }]);
  const changed = { ...definition, tools: [toolOf('search', { usageDescription: 'never' })] };
  const failing = () => Promise.reject(new Error('No commit'));
  // The commit is refused before the second materialize pass, the one that brings the descriptions
  // of existing rows up to date, so the old text must remain.
  await assert.rejects(catalog.publish(packageId, [{ definition: changed }], failing, nothing));
  await settlesAs(toolId, { usageDescription: 'old' });

  const fields = [fieldOf('text')];
  // Gives no metadata this time. The detailed description is written just for the entries that are
  // passed, so the earlier one must survive.
  await publish({ usageDescription: 'new', inputFields: fields });
  const inputSchema = { type: 'simple' as const, fields };
  await settlesAs(toolId, {
    usageDescription: 'new',
    inputSchema,
    detailedDescription: 'At length',
  });

  await tools.save({ ...(await tools.get(toolId))!, packageId: newid() });
  await publish({ usageDescription: 'newer' });
  // The publication has been awaited, so the old text here means that the row was passed over, not
  // that the write is still to come.
  await settlesAs(toolId, { usageDescription: 'new' });
});

test('a faulty publication writes no row at all', async (t) => {
  const { catalog, tools, definition, target } = await openCatalog(t);
  // The start writes the system rows, so it must end before the count is taken.
  await catalog.ready();
  const countBefore = await tools.count();
  const twice = definitionOf({ tools: [toolOf('a'), toolOf('a')] });
  const alsoImplements = [{ contractId: newid(), version: 1 }];
  // Registrations, metadata and the expected refusal. In the first two cases the first
  // registration is sound by itself, and still must not leave a row when the second one is faulty.
  const cases: [Parameters<typeof publishProvider>[2], ToolMetadata[], RegExp][] = [
    [[{ definition }, { definition: twice }], [], /Duplicate contract tool: a/],
    [[{ definition }, { definition }], [], /Contract registration failed: .* more than once/],
    [[{ definition }], [{ ...target, version: 2 }], /must target a member .*: search/],
    [[{ definition, alsoImplements }], [target], /Missing alsoImplements definition/],
  ];
  for (const [registrations, metadata, refusal] of cases) {
    await assert.rejects(publishProvider(catalog, packageId, registrations, metadata), refusal);
  }
  assert.equal(await tools.count(), countBefore);
});

test('a row that goes during activation stops it; the next publication restores it', async (t) => {
  const { catalog, tools, definition, toolId, publish, provider } = await openCatalog(t);
  // The guard listens to the table while this step runs. The changed description leaves the
  // identity intact, so the first revalidate passes; the deletion is recorded as a failure, which
  // the second one throws.
  const publication = catalog.publish(packageId, [{ definition }], nothing, async (revalidate) => {
    await tools.save({ ...(await tools.get(toolId))!, usageDescription: 'harmless' });
    revalidate();
    await tools.delete(toolId);
    revalidate();
  });
  await assert.rejects(publication, { message: `Missing or quarantined tool identity: ${toolId}` });

  await publish();
  assert.equal(provider(), packageId);
  // The before callback runs ahead of the unregistering, so its failure leaves the provider in
  // place.
  await assert.rejects(catalog.removeProvider(packageId, nothing, () => assert.fail('Overtaken')));
  assert.equal(provider(), packageId);
  await catalog.removeProvider(packageId, nothing);
  assert.equal(provider(), undefined);
  assert.equal((await tools.get(toolId))?.catalogState, 'resolved');
});

test('a row that another writer changes while the start reads it keeps the later state', async (t) => {
  const { catalog, tools, settlesAs } = await openCatalog(t);
  const toolId = newid();
  await tools.save(rowOf(toolId));
  const later = { catalogState: 'quarantined', catalogReason: 'Bad' } as const;
  const list = tools.list.bind(tools);
  const change = t.mock.fn(() => tools.save(rowOf(toolId, later)));
  // Changes the row right after it was read, so that the catalog goes on with an outdated copy.
  // This happens once, or later reads would change it again.
  t.mock.method(tools, 'list', async (...args: Parameters<typeof list>) => {
    const listed = await list(...args);
    const isMet = listed.some((row) => row.toolId === toolId);
    if (isMet && change.mock.callCount() === 0) await change();
    return listed;
  });
  await catalog.ready();
  await eventually(() => assert.equal(change.mock.callCount(), 1));
  // Removing an unknown provider serves as a barrier: it waits in the same queue, and so ends
  // after the task that held the outdated copy.
  await catalog.removeProvider(newid(), nothing);
  await settlesAs(toolId, later);
});

test('a thousand rows of a member are judged in a few commits, and the start waits for none', async (t) => {
  const { catalog, tools, settlesAs } = await openCatalog(t);
  const rows = Array.from({ length: 1000 }, () => rowOf(newid()));
  await tools.bulkSave(rows.slice(500));
  const patches = [t.mock.method(tools, 'update'), t.mock.method(tools, 'bulkSave')] as const;
  await catalog.ready();
  // The pass over stored rows pauses before its first page, so a row saved before the start is
  // still unjudged here.
  assert.equal((await tools.get(rows[999]!.toolId))?.catalogState, undefined);
  await tools.bulkSave(rows.slice(0, 500));
  for (const { toolId } of rows) await settlesAs(toolId, { catalogState: 'unresolved' });
  const [single, bulk] = patches.map((method) => method.mock.callCount());
  // Judging row by row would take about a thousand writes. The count also includes the bulk save
  // made by the test just above.
  assert.ok(single! + bulk! < 100);
});

test('a failed start is tried again, and so is a failed reconciliation', async (t) => {
  const { catalog, tools, settlesAs } = await openCatalog(t);
  const errors = captureErrors(t);
  const fail = () => Promise.reject(new Error('Disk full'));
  t.mock.method(tools, 'bulkSave', fail, { times: 1 });
  await assert.rejects(catalog.ready(), /Disk full/);
  // The failed start cleared its stored promise, so this call begins a new one; the mock fails
  // just once.
  await catalog.ready();

  t.mock.method(tools, 'update', fail, { times: 1 });
  const { toolId } = await tools.save(rowOf(newid()));
  await eventually(() => assert.deepEqual(errors(), ['Tool catalog reconciliation failed']));
  // The failed ids are kept, but nothing retries them until another change queues a
  // reconciliation. This save is that change, and the first row is then judged along with the new
  // one.
  await tools.save(rowOf(newid()));
  await settlesAs(toolId, { catalogState: 'unresolved' });
});

test('disposal waits for the running task, and fails all that come after it', async (t) => {
  const { catalog, definition, publish, provider } = await openCatalog(t);
  const [reached, commit] = [gate(), gate()];
  const holdCommit = () => {
    reached.open();
    return commit.opened;
  };
  // Holds the queue inside its commit until the gate opens. Its activate step must not be reached,
  // since the catalog is disposed by then.
  const running = catalog.publish(packageId, [{ definition }], holdCommit, () => assert.fail());
  await reached.opened;
  const queued = publish();
  await catalog.ready();
  const disposed = t.mock.fn();
  const disposal = catalog.dispose().then(disposed);
  // The disposed mark is set at once, so new calls fail while the disposal itself still waits for
  // the held commit.
  await assert.rejects(catalog.ready(), /Tool catalog disposed/);
  assert.equal(disposed.mock.callCount(), 0);
  commit.open();
  await Promise.all([running, queued].map((task) => assert.rejects(task, /Tool catalog disposed/)));
  await disposal;
  assert.equal(provider(), undefined);
});
