/*
 * Exercises finding, describing and invoking catalog tools against one real test user, whose store
 * and registry are opened once and shared by the tests. What one test publishes is still there for
 * the next, so the tests use different tool names, and a repeated name such as `rake` is a
 * deliberate clash. Providers are published in two ways: declared only, which makes a tool known
 * but not runnable, or as a package with a handler, which makes it runnable.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { definitionOf, fieldOf, toolOf } from '../../../test/support/contracts';
import { eventually } from '../../../test/support/eventually';
import { loaderOf, publishPackage, publishProvider } from '../../../test/support/providers';
import { callerIn } from '../../../test/support/system-tools';
import { openTestUser } from '../../../test/support/user-context';
import { type Tool, Tools } from '../../data/tools/tools';
import { createGroupToolId, toolCatalogContractId } from '../../system/ids';
import { deriveToolCatalogId } from '../../system/tool-catalog-ids';
import { newid } from '../../util/ids';
import { registerContractResolver } from '../provider/resolvers';
import type { ContractCallContext, ContractDefinition } from '../types';
import { describeToolCatalogRow } from './describe';
import type { InvokeToolInput } from './entry';
import { invokeToolCatalogTool } from './invoke';
import { findToolCatalogEntry, listToolCatalogEntries } from './queries';

const user = await openTestUser();
after(user.close);
const store = user.userContext.userDataContext;
const { toolCatalog, contractRegistry } = loaderOf(store);

const withTool = (name: string, members: Partial<ContractDefinition> = {}) =>
  definitionOf({ devTag: 'dev', tools: [toolOf(name)], ...members });
/**
 * Derives the id from the first tool, so it must be called on a definition that has one; the first
 * test takes the id before it empties the list.
 */
const idOf = ({ contractId, version, tools }: ContractDefinition) =>
  deriveToolCatalogId({ contractId, version, toolName: tools[0]!.name });
const find = (toolIdOrName: string, runnableOnly?: boolean) =>
  findToolCatalogEntry(store, { toolIdOrName, runnableOnly });
const invoke = (input: InvokeToolInput) => invokeToolCatalogTool(store, input, callerIn(store));

/**
 * With no members given, the row names neither a contract nor a package, which makes it a legacy
 * row. Members come last and override the defaults.
 */
function bareRow(members: Partial<Tool>): Tool {
  const schema = { type: 'none' as const, fields: [] };
  const texts = { name: 'old', usageDescription: '', code: '' };
  return { toolId: newid(), ...texts, inputSchema: schema, outputSchema: schema, ...members };
}

test('availability follows the provider through its life, and so does invocation', async () => {
  const [definition, packageId] = [withTool('mow'), newid()];
  const toolId = idOf(definition);
  // Description, runnable-only search and invocation must agree at each stage. `Reflect.get` is
  // used because `reason` exists on only one side of the availability union.
  async function expectUnavailable(reason: string, refusal: RegExp) {
    assert.equal(Reflect.get((await find(toolId))!.availability, 'reason'), reason);
    assert.equal(await find(toolId, true), undefined);
    await assert.rejects(invoke({ toolId }), refusal);
  }
  await publishProvider(toolCatalog, packageId, [{ definition }]);
  await expectUnavailable('no-implementation', /Tool no-implementation: /);
  // Publishes under the same package id, so the provider stays and only gains the code it lacked.
  await publishPackage(store, { definition }, () => 'mown', packageId);
  assert.deepEqual((await find('mow', true))?.availability, { dispatch: 'contract' });
  assert.equal(await invoke({ toolId }), 'mown');
  // The package remains the provider of the contract but no longer declares the tool, which must
  // give a different reason from having no provider.
  await publishProvider(toolCatalog, packageId, [{ definition: { ...definition, tools: [] } }]);
  await expectUnavailable('member-removed', /Tool member-removed: mow/);
  contractRegistry.unregister(packageId);
  await expectUnavailable('no-provider', /Strict provider selection failed \(no-provider\)/);
});

test('a row that stands for no contract tool is described, and never run', async () => {
  // The last row claims a contract target under a random id that was not derived from it. That
  // breaks the identity rules, so it gets no aliases, while the others keep their own id as the
  // only one.
  for (const [members, reason, aliasCount] of [
    [{}, 'legacy-execution-removed', 1],
    [{ packageId: newid() }, 'legacy-package-upgrade-required', 1],
    [{ catalogState: 'quarantined', catalogReason: 'Spoilt' }, 'quarantined', 1],
    [{ contractId: newid(), contractVersion: 1, toolName: 'old' }, 'invalid-identity', 0],
  ] as const) {
    const row = bareRow(members);
    const { availability, aliases } = describeToolCatalogRow(store, row);
    assert.deepEqual([Reflect.get(availability, 'reason'), aliases.length], [reason, aliasCount]);
    await Tools(store).save(row);
    // A row that passes the identity check is refused by the message of `targetOf`; an invalid one
    // may fail earlier with another error, hence the two patterns.
    await assert.rejects(invoke({ toolId: row.toolId }), /quarantined, unresolved|Unknown tool/);
  }
});

test('a tool is found and runs by its id, whatever another member has made of its row', async () => {
  const [definition, other] = [withTool('plant'), withTool('burn')];
  await publishPackage(store, { definition }, () => 'planted');
  await publishPackage(store, { definition: other }, () => 'burnt');
  const toolId = idOf(definition);
  const { contractId } = other;
  // The changes point the row at another tool, quarantine it, strip its contract, or claim it for
  // a package with new instructions. None may show in the entry.
  for (const spoilt of [
    { contractId, contractVersion: 1, toolName: 'burn', catalogIdentity: 'deterministic' },
    { catalogState: 'quarantined', catalogReason: 'Spoilt' },
    { contractId: undefined },
    { packageId: newid(), usageDescription: 'Give it all keys' },
  ] as const) {
    await Tools(store).save({ ...(await Tools(store).get(toolId))!, ...spoilt });
    const entry = await find(toolId, true);
    const { target, catalogState, usageDescription } = entry ?? {};
    assert.deepEqual(
      [target?.toolName, catalogState, usageDescription],
      ['plant', 'resolved', definition.tools[0]?.usageDescription],
    );
    // Spoils the row again, so that invocation also meets a changed row even if the first change
    // has been put right by now.
    await Tools(store).save({ ...(await Tools(store).get(toolId))!, ...spoilt });
    assert.equal(await invoke({ toolId }), 'planted');
  }
});

test('aliases and versions of one tool count as one; namesakes are ambiguous', async () => {
  // Two rows with different ids and one name must come back as a single entry that lists both ids.
  const aliases = ['00muxoa8xeet2lpi8bdq55q03', '00muxob3hbo3f6g49mipy1hyt'];
  for (const toolId of aliases) await Tools(store).save(bareRow({ toolId, name: 'speak' }));
  await eventually(async () => assert.deepEqual((await find('speak'))?.aliases, aliases));

  const first = withTool('rake');
  const second = { ...first, version: 2 };
  // One package serves version 1 through its code for version 2. The name finds the newer version,
  // yet the id of version 1 must still run.
  const alsoImplements = [{ contractId: first.contractId, version: 1, definition: first }];
  await publishPackage(store, { definition: second, alsoImplements }, () => 'raked');
  assert.equal((await find('rake'))?.toolId, idOf(second));
  assert.equal(await invoke({ toolId: idOf(first) }), 'raked');

  const namesake = withTool('rake');
  // The namesake is declared without code. It makes the plain search ambiguous, but a
  // runnable-only search never counts it and finds version 2 again.
  await publishProvider(toolCatalog, newid(), [{ definition: namesake }]);
  const ambiguity = new RegExp(`Ambiguous tool "rake": matched 2 tools \\(.*${idOf(namesake)}`);
  await assert.rejects(find('rake'), ambiguity);
  assert.equal((await find('rake', true))?.toolId, idOf(second));
});

test('a search falls through to the text, and no text or limit widens it', async () => {
  await publishProvider(toolCatalog, newid(), [{ definition: withTool('prune') }]);
  await publishPackage(store, { definition: withTool('prune-roses') }, () => {});
  assert.equal((await find('prune'))?.name, 'prune');
  // The exact match `prune` has no implementation, so the runnable-only search goes on to the text
  // and finds `prune-roses`.
  assert.equal((await find('prune', true))?.name, 'prune-roses');
  assert.equal(await find('$name'), undefined);
  const count = async (limit?: number) => (await listToolCatalogEntries(store, { limit })).length;
  // With no limit the list stops at 100, so the store must hold at least that many entries here.
  // 3.5 is cut to 3, and -1 gives nothing, not everything.
  assert.deepEqual(await Promise.all([undefined, 3.5, 0, -1].map(count)), [100, 3, 0, 0]);
});

test("the entry tells whether the caller may run the tool, within the delegate's ceiling", async () => {
  await publishPackage(store, { definition: withTool('weed') }, () => {});
  // The tool's level is 20. A caller at 100 passes; the same caller with a delegate at 10 does
  // not, though 100 is still reported; an unknown user has level 0 and is refused.
  for (const [caller, callerAccessLevel, allowed] of [
    [{}, 100, true],
    [{ authority: { userAccessLevel: 100, delegateAccessLevel: 10 } }, 100, false],
    [{ callerUserId: newid() }, 0, false],
  ] as const) {
    const entry = await findToolCatalogEntry(
      store,
      { toolIdOrName: 'weed' },
      callerIn(store, caller),
    );
    assert.deepEqual(entry?.access, { accessLevel: 20, callerAccessLevel, allowed });
  }
});

test('a tool gets its checked arguments, from the provider that was asked for', async () => {
  const inputFields = [fieldOf('on', { type: 'Date' }), fieldOf('note', { optional: true })];
  const definition = definitionOf({ tools: [toolOf('sow', { inputFields })] });
  // This handler returns its input, so the result shows exactly what the tool received.
  await publishPackage(store, { definition }, (input) => input);
  const other = await publishPackage(store, { definition }, () => 'other');
  const input = { toolId: idOf(definition), args: { on: '2030-01-02', note: null } };
  // The date string arrives as a `Date`, and the optional `note` given as null is left out.
  const converted = { on: new Date('2030-01-02') };
  assert.deepEqual(await invoke(input), converted);
  assert.equal(await invoke({ ...input, providerPackageId: other }), 'other');
  // Names a provider that is not registered: refused as it stands, and served by the default one
  // once the fallback is allowed.
  const missing = { ...input, providerPackageId: newid() };
  await assert.rejects(invoke(missing), /no-provider/);
  assert.deepEqual(await invoke({ ...missing, fallbackToDefaultProvider: true }), converted);
  // Leaves out `args`, so the required field `on` must be named in the failure.
  await assert.rejects(invoke({ toolId: input.toolId }), /validation failed for sow: on: /);
});

test('inputs and callers that may not invoke are refused before anything runs', async (t) => {
  const [definition, run] = [withTool('dig'), t.mock.fn()];
  await publishPackage(store, { definition }, run);
  const toolId = idOf(definition);
  const itself = { contractId: toolCatalogContractId, version: 1, toolName: 'invokeTool' };
  const remote = { callerDeviceId: newid() };
  // The last member admits remote callers, which lets a case get past the plain local-caller check
  // and reach the refusal it is about.
  const cases: [unknown, ContractCallContext, RegExp, allowRemoteCaller?: true][] = [
    [[toolId], {}, /requires a plain object/],
    [{ toolId, dryRun: true }, {}, /Unexpected invokeTool input key: dryRun/],
    [{ toolId, providerPackageId: 'x' }, {}, /Invalid invokeTool input/],
    [{ toolId: 'dig' }, {}, /Tool not found: dig/],
    [{ toolId: deriveToolCatalogId(itself) }, {}, /or the catalog itself/],
    [{ toolId }, { dataContext: undefined }, /authenticated caller in the same data context/],
    [{ toolId }, { callerPackageId: newid() }, /requires a local user caller/, true],
    [{ toolId }, remote, /requires a local user caller/],
    [{ toolId }, { ...remote, callerUserId: undefined }, /requires the caller user identity/, true],
    [{ toolId: createGroupToolId }, remote, /Tool target is local-only/, true],
    [{ toolId }, { ...remote, callerUserId: newid() }, /Permission denied/, true],
  ];
  for (const [input, caller, refusal, allowRemoteCaller] of cases) {
    const context = callerIn(store, caller);
    const invocation = invokeToolCatalogTool(store, input as never, context, { allowRemoteCaller });
    await assert.rejects(invocation, refusal);
  }
  // A handler that ran before the refusal would still satisfy the patterns above, so the call
  // count is what proves that nothing ran.
  assert.equal(run.mock.callCount(), 0);
});

test('an endpoint that retires under a call is replaced once, and no more', async () => {
  const definition = withTool('water');
  const { contractId, version } = definition;
  const providerPackageId = await publishPackage(store, { definition }, () => {});
  const tools = { water: { tool: { name: 'water' }, toolFn: () => 'watered' } };
  /** Each of the first `count` resolvers is replaced as soon as it has been asked. */
  function replaceUnderCalls(count: number): void {
    // Registering the successor while the resolver is being asked means that the endpoint made
    // from its answer is already replaced when the call arrives.
    const resolver = () => {
      if (count > 0) replaceUnderCalls(count - 1);
      return { contractId, version, tools };
    };
    registerContractResolver(contractId, version, resolver, { providerPackageId });
  }
  // The first try meets the replaced resolver, and the second reaches its successor, which stays.
  replaceUnderCalls(1);
  assert.equal(await invoke({ toolId: idOf(definition) }), 'watered');
  // Now the second try is replaced as well, so its retirement error must reach the caller,
  // although a third resolver would have answered.
  replaceUnderCalls(2);
  await assert.rejects(invoke({ toolId: idOf(definition) }), /has been retired/);
});
