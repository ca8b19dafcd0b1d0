/*
 * Drives a package loader over a test user's data, and checks which provider answers a contract
 * call and which error comes back when none can. A test normally opens a loader, puts a resolver
 * or a published package behind a notes contract, asks for an endpoint and calls it. Resolvers are
 * registered without naming a loader, while published packages go into the catalog of the loader
 * under test, so the two kinds of provider can be combined or changed separately. The membership
 * test instead builds its loaders on a group that two people share.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { callOf, notesContract } from '../../test/support/contracts';
import { eventually } from '../../test/support/eventually';
import { packageRow } from '../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson } from '../../test/support/people';
import { loaderOf, publishProvider } from '../../test/support/providers';
import { openTestUser } from '../../test/support/user-context';
import { registerContractResolver } from '../contracts/provider/resolvers';
import { isRetirementOf } from '../contracts/provider/retired-endpoint-error';
import { setRemoteContractTransportFactory } from '../contracts/router/remote-endpoint';
import type {
  ContractEndpointRequest,
  ContractNotification,
  ContractVersion,
} from '../contracts/types';
import { GroupMembers, membershipOf } from '../data/groups/members';
import { Packages } from '../data/packages/packages';
import { Tools } from '../data/tools/tools';
import { identityContractId } from '../system/ids';
import { GroupMemberRole } from '../system/levels';
import { deriveToolCatalogId } from '../system/tool-catalog-ids';
import { newid } from '../util/ids';
import { nextTurn } from '../util/timers';

const packageId = newid();

/**
 * Opens a fresh user and a loader on that user's data, closed again when the test ends. `resolve`
 * spreads `members` last, so a test can override any part of the request, such as the target
 * device. Whatever the endpoint reports through `notify` collects in `notifications`.
 */
async function openLoader(t: TestContext) {
  const user = await openTestUser();
  t.after(() => user.close());
  const dataContext = user.userContext.userDataContext;
  const loader = loaderOf(dataContext);
  const notifications: ContractNotification[] = [];
  const resolve = (
    { contractId, version }: ContractVersion,
    members: Partial<ContractEndpointRequest> = {},
  ) =>
    loader.resolveContractEndpoint({
      contractId,
      version,
      dataContextId: user.userId,
      context: {},
      notify: async (notification) => notifications.push(notification),
      ...members,
    });
  const publish = (...registrations: Parameters<typeof publishProvider>[2]) =>
    publishProvider(loader.toolCatalog, packageId, registrations);
  return { dataContext, loader, notifications, resolve, publish };
}

/**
 * Registers a bare resolver, one that names no package. Each call passes a new arrow function, so
 * serving the same contract twice replaces the resolver by one that is not identical to it.
 */
function served(contract = notesContract()) {
  registerContractResolver(contract.contractId, 1, () => contract.resolution);
  return contract;
}

test('packages start in turn, and one that is enabled meanwhile is not taken for a disabled one', async (t) => {
  // The rows must be read one at a time for this to pass. The first unload triggers the saving of
  // the last row as enabled, and a loader that had listed all 60 rows beforehand would still see
  // that row as disabled and unload it too, giving 60 unloads in place of 59.
  const { dataContext, loader } = await openLoader(t);
  const packages = Packages(dataContext);
  const newRow = () => ({ ...packageRow({ disabled: true }), signature: '' });
  await packages.bulkSave(Array.from({ length: 60 }, newRow));
  const last = (await packages.list()).at(-1)!;
  const unload = loader.unloadPackage.bind(loader);
  let enabling: Promise<unknown> | undefined;
  const unloads = t.mock.method(loader, 'unloadPackage', (...args: Parameters<typeof unload>) => {
    // `??=` saves once, at the first unload; later unloads find the promise already set.
    enabling ??= packages.save({ ...last, disabled: false });
    return unload(...args);
  });
  // What a window asks for meanwhile is answered between any two of them.
  let [isLoading, turnCount] = [true, 0];
  const otherWork = (async () => {
    for (; isLoading; turnCount++) await nextTurn();
  })();
  await loader.loadAllPackages();
  // Must be cleared before `otherWork` is awaited, as its loop ends on nothing else.
  isLoading = false;
  await otherWork;
  assert.ok(turnCount >= 60, `only ${turnCount} turns`);
  await enabling;
  const unloadedIds = unloads.mock.calls.map((call) => call.arguments[0]);
  assert.equal(unloadedIds.length, 59);
  assert.ok(!unloadedIds.includes(last.packageId));
});

test('a request that nothing can answer says what is missing', async (t) => {
  // The steps build on each other, each supplying what the previous error called missing: first a
  // provider, then a resolver, and last only the tool is undeclared.
  const { resolve, publish } = await openLoader(t);
  const notes = notesContract();
  const label = `${notes.contractId} v1`;
  await assert.rejects(resolve(notes), { message: `No contract provider registered for ${label}` });
  await assert.rejects(resolve(notes, { providerPackageId: packageId }), {
    message: `Package ${packageId} is not a registered provider for ${label}`,
  });
  await publish({ definition: { ...notes.definition, tools: [] } });
  await assert.rejects(resolve(notes), {
    message: `Provider ${packageId} has no live resolver for ${label}`,
  });
  // The resolver registered here names no package, yet it now answers for the published one. The
  // call still fails, because the definition was published with an empty tool list.
  const endpoint = await resolve(served(notes));
  await assert.rejects(endpoint.handleCall(callOf(notes, 'tool echo run')), /not declare tool/);
});

test("whoever is out of a group reads that, and not that its app's contract is missing", async (t) => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  t.after(() => [ann, bob].forEach((person) => void person.close()));
  const atBob = await foundGroup(bob);
  const group = await joinGroup(atBob, ann, GroupMemberRole.Writer);
  const notes = notesContract();
  // The caller has to be Ann herself: the loader looks at membership only when `callerUserId` is
  // the local user. A new loader is made for each call.
  const call = () =>
    loaderOf(group).resolveContractEndpoint({
      ...notes,
      dataContextId: group.dataContextId,
      context: { callerUserId: ann.userId },
      notify: async () => {},
    });
  // While Ann is still a member, the original error must come through unchanged.
  await assert.rejects(call(), /^Error: No contract provider registered/);
  const member = (await membershipOf(atBob, ann.userId))!;
  const removal = { ...member, deleted: true, role: GroupMemberRole.None };
  // Bob signs the removal in his copy of the group, and the signed row is then saved into Ann's,
  // which is the one her loader reads.
  await GroupMembers(group).save(await GroupMembers(atBob).signAndSave(removal));
  await assert.rejects(call(), { message: 'You are no longer a member of this group' });
});

test('an endpoint retires as soon as its provider is no longer the live one', async (t) => {
  const { loader, resolve, publish } = await openLoader(t);
  const notes = served();
  const call = callOf(notes, 'tool echo run', { args: [{ text: 'a' }] });
  // The order matters, since each change acts on what the previous ones left behind. The endpoint
  // is resolved anew before each, so it starts out live and only that one change can retire it.
  const changes = {
    'another bare resolver': () => served(notes),
    'a package that takes over': () => publish(notes),
    "another resolver for the package's contract": () => served(notes),
    'the package leaving': () => loader.toolCatalog.removeProvider(packageId, () => {}),
    // Has to come last: endpoints of a disposed loader count as retired from the start, so no
    // first call would succeed after it.
    disposal: () => loader.dispose(),
  };
  for (const [name, change] of Object.entries(changes)) {
    const endpoint = await resolve(notes);
    assert.deepEqual(await endpoint.handleCall(call), { text: 'a' });
    await change();
    for (const next of [call, callOf(notes, 'table notes list')]) {
      await assert.rejects(endpoint.handleCall(next), (e) => isRetirementOf(endpoint, e), name);
    }
  }
});

test('a tool whose row another member spoils while its call is admitted runs all the same', async (t) => {
  const { dataContext, resolve, publish } = await openLoader(t);
  const toolOf = () => Tools(dataContext).get(toolId);
  // Runs while the call is being admitted, which places the damage to the tool row between the
  // start of the call and its run. `toolId` is assigned further down, but before anything calls
  // this.
  async function permissionCheck() {
    await Tools(dataContext).save({ ...(await toolOf())!, catalogState: 'quarantined' });
    return true;
  }
  const notes = served(notesContract({ permissionCheck }));
  const toolId = deriveToolCatalogId({ ...notes, toolName: 'echo' });
  await publish(notes);
  const endpoint = await resolve(notes);
  await endpoint.handleCall(callOf(notes, 'tool echo run', { args: [{}] }));
  // The call has also put the row back to `resolved`, not just run in spite of it.
  assert.equal((await toolOf())?.catalogState, 'resolved');
});

test('a provider answers another contract through its own, under the name asked for', async (t) => {
  const { dataContext, notifications, resolve, publish } = await openLoader(t);
  // Only `own` gets a resolver, so an answer for `other` can only have come through it.
  const [own, other] = [served(), notesContract().definition];
  await publish({ definition: own.definition, alsoImplements: [{ ...other, definition: other }] });
  assert.equal(await Tools(dataContext).count({ contractId: other.contractId }), 1);

  const endpoint = await resolve(other);
  assert.deepEqual(await endpoint.handleCall(callOf(other, 'tool echo run', { args: [{}] })), {});
  await endpoint.handleCall(callOf(other, 'event saved subscribe', { subscriptionId: 'a' }));
  own.saved.emit(1);
  // The event was raised by `own`, but the subscriber must see the contract id it subscribed
  // under.
  await eventually(() => assert.equal(notifications[0]?.contractId, other.contractId));
  endpoint.dispose();
  // Disposing of the endpoint must also drop its subscription, though the test never unsubscribes.
  assert.equal(own.saved.handlers.size, 0);
});

test('only a request for another device leaves this one', async (t) => {
  const { dataContext, resolve } = await openLoader(t);
  const { userContext } = dataContext;
  const notes = served();
  const ownId = newid();
  // Set before any request, as the loader compares the target with the device id at the time of
  // each one.
  userContext.deviceId(ownId);
  const transport = { emit: async () => 'from afar', on: () => () => {} };
  setRemoteContractTransportFactory(() => transport, { userContext });
  const runOn = async (targetDeviceId: string) =>
    (await resolve(notes, { targetDeviceId })).handleCall(
      callOf(notes, 'tool echo run', { args: ['here'] }),
    );
  assert.equal(await runOn(ownId), 'here');
  assert.equal(await runOn(newid()), 'from afar');
});

test('a system contract counts as served only where a resolver stands behind it', async (t) => {
  const { loader, publish } = await openLoader(t);
  const identity = { contractId: identityContractId, version: 1 };
  const notes = notesContract();
  await publish(notes);
  // A contract provided by an ordinary package is taken as reported; only those of the system
  // package are checked for a resolver.
  assert.equal(loader.consumedContractServed(notes, true), true);
  assert.equal(loader.consumedContractServed(identity, true), false);
  registerContractResolver(identityContractId, 1, () => identity);
  assert.equal(loader.consumedContractServed(identity, true), true);
  // A report of unsatisfied is final, even with the resolver in place.
  assert.equal(loader.consumedContractServed(identity, false), false);
});
