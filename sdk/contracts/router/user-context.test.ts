/*
 * Sends contract calls through the two routers, the one that serves the user's own window and the
 * one that serves connections from other devices, and checks who gets which answer or refusal. A
 * call leaves the near end of an in-process transport pair, and the router at the far end judges
 * it, runs the tool and answers. The host, their group and the `reports` contract are opened once
 * and shared by the tests, which run in order. Stores, trust levels and registrations changed by
 * one test stay changed for the next, so tests that would disturb the others found a group or make
 * an identity of their own.
 */
import '../../package-loading/package-loader';
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callOf, notesContract, toolOf } from '../../../test/support/contracts';
import { gate } from '../../../test/support/gate';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
} from '../../../test/support/people';
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { GroupMembers } from '../../data/groups/members';
import { UserTrustLevels } from '../../data/users/trust-levels';
import { Users } from '../../data/users/users';
import { identityContractId } from '../../system/ids';
import { GroupMemberRole, TrustLevel } from '../../system/levels';
import { errorMessage } from '../../util/errors';
import { newid } from '../../util/ids';
import { nextTurn } from '../../util/timers';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../channels';
import { createContractProviderEndpoint } from '../provider/endpoint';
import { type ContractResolverOptions, registerContractResolver } from '../provider/resolvers';
import type { ContractRegistry } from '../registry/registry';
import { registerSystemContract } from '../system-contracts';
import { inProcessTransportPair } from '../transports';
import type {
  ContractCall,
  ContractNotification,
  ContractVersion,
  IContractTransport,
  ToolRunContext,
} from '../types';
import { createLocalUserContextContractProviderRouter, type LocalRouterOptions } from './local';
import { createUserContextContractProviderRouter, handleContractCall } from './remote';
import { isSelfTrustedContractCaller, verifyRemoteContractIdentity } from './remote-caller';
import {
  connectToRemoteDevice,
  createRemoteContractEndpoint,
  setRemoteContractTransportFactory,
  setRemoteDeviceConnector,
} from './remote-endpoint';

const host = await openPerson('Host');
const { userContext } = host;
const group = await foundGroup(host);
/**
 * Spread into a call to aim it at the group's store. A call without it runs in the host's personal
 * store, whose id is the host's user id.
 */
const inGroup = { dataContextId: group.dataContextId };

/** Tools that answer who called, in which store, and which provider served. */
function provideReports(options: ContractResolverOptions = {}, contract = notesContract()) {
  // Each pair is the level declared for other devices, then the level the provider itself demands.
  // `guarded` lets a remote Writer (40) past the first check at 20 and stops them at the second,
  // at 60. `local` declares no remote level, which closes it to other people's devices whatever
  // their role.
  const policies = { open: [0, 0], write: [40, 40], guarded: [20, 60], local: [undefined, 0] };
  const toolFn = (_input: unknown, { actorUserId, dataContextId }: ToolRunContext) => [
    actorUserId,
    dataContextId,
    options.providerPackageId,
  ];
  const tools = Object.entries(policies).map(([name, [remoteAccessLevel, accessLevel]]) => ({
    declared: toolOf(name, { remoteAccessLevel }),
    provided: [name, { tool: { name, accessLevel }, toolFn }],
  }));
  // The tool function reads its second argument, so the resolution asks for the call context to be
  // forwarded.
  const resolution = {
    ...contract.resolution,
    forwardCallContext: true,
    tools: Object.fromEntries(tools.map(({ provided }) => provided)),
  };
  // Passing an existing contract again with another `providerPackageId` adds a second provider for
  // the same id and version. The definition is returned but not registered in a store; a test that
  // needs that does it itself.
  registerContractResolver(contract.contractId, 1, () => resolution, options);
  const definition = { ...contract.definition, tools: tools.map(({ declared }) => declared) };
  return { ...contract, definition, resolution };
}

function registryOf({ packageLoader }: DataContext): ContractRegistry {
  return packageLoader!.contractRegistry;
}

/**
 * The promise that `emit` returns carries the provider's answer, or rejects with its refusal. An
 * address such as 'tool open run' becomes the member, name and operation of the call.
 */
function callerOver(transport: IContractTransport) {
  return (contract: ContractVersion, address: string, members?: Partial<ContractCall>) =>
    transport.emit(CONTRACT_REQUEST_CHANNEL, callOf(contract, address, members));
}

/**
 * Given options come last, so a test can replace even the default `getUserContext`. Each call
 * makes a fresh pair and router.
 */
function windowOf(options: Partial<LocalRouterOptions> = {}) {
  const [near, far] = inProcessTransportPair();
  createLocalUserContextContractProviderRouter(far, {
    getUserContext: async () => userContext,
    ...options,
  });
  return callerOver(near);
}

/**
 * The device id is new on every call, so two connections from one person count as two devices. The
 * signature is left out, so whether the keys belong to the user id has to be settled from the
 * stores.
 */
function remoteIdentityOf({ user: { userId, publicKey, publicBoxKey } }: Identity) {
  return { userId, publicKey, publicBoxKey, deviceId: newid() };
}

/**
 * The identity is fixed when the connection is made and handed to the router directly. Nothing
 * inside a later call states who the caller is.
 */
function connectionFrom(identity: Identity): IContractTransport {
  const [near, far] = inProcessTransportPair();
  const remoteIdentity = remoteIdentityOf(identity);
  createUserContextContractProviderRouter(far, { userContext, remoteIdentity });
  return near;
}

function deviceOf(identity: Identity) {
  return callerOver(connectionFrom(identity));
}

/**
 * Makes a new person each time, so a role changed or removed in one test does not affect another.
 */
async function memberWith(role: GroupMemberRole): Promise<Identity> {
  const member = newIdentity();
  await addMember(group, member, role);
  return member;
}

const reports = provideReports({ providerPackageId: 'pkg' });
// Makes `reports` known in the group's store. Members on other devices need this, since a tool
// that is not registered there is refused to them.
registryOf(group).register('pkg', reports.definition);

test('before sign-in only contracts made for it are answered; the others wait', async () => {
  const signIn = gate<UserContext>();
  let current: UserContext | undefined;
  // `getUserContext` stays pending until the gate opens, while `peekUserContext` tells at once
  // whether anyone is signed in. The two together let the router choose between answering now and
  // waiting.
  const call = windowOf({ getUserContext: () => signIn.opened, peekUserContext: () => current });
  const early = provideReports({ requiresUserContext: false });
  // Deliberately not awaited: it must still be pending after the calls below have been answered.
  const waiting = call(reports, 'tool open run');
  assert.deepEqual(await call(early, 'tool open run'), [undefined, '', undefined]);
  // `write` demands level 40 and there is no user to measure it against. `open` demands 0, so it
  // passed without one.
  await assert.rejects(call(early, 'tool write run'), /missing caller identity/);
  // If the call had been answered early, the race would give its array. `undefined` means that the
  // next turn came first.
  assert.equal(await Promise.race([waiting, nextTurn()]), undefined);

  // Set before the gate opens, so that both ways of asking for the user agree by the time the
  // waiting call resumes.
  current = userContext;
  signIn.open(userContext);
  assert.deepEqual(await waiting, [host.userId, host.userId, 'pkg']);
  assert.deepEqual(await call(early, 'tool write run'), [host.userId, host.userId, undefined]);
});

test("the window reaches the user's own stores and the allowed contracts only", async () => {
  const call = windowOf();
  // `foreign` is the id of no open store, and `unprovided` is a contract for which no resolver was
  // registered.
  const [foreign, unprovided] = [newid(), notesContract()];
  assert.deepEqual(await call(reports, 'tool guarded run', inGroup), [
    host.userId,
    group.dataContextId,
    'pkg',
  ]);
  await assert.rejects(call(reports, 'tool open run', { dataContextId: foreign }), {
    message: `Permission denied: data context '${foreign}' is not available locally`,
  });
  // The refused call must not have opened a store under the unknown id as a side effect.
  assert.ok(!userContext.groupDataContexts.has(foreign));
  await assert.rejects(call(unprovided, 'tool echo run'), {
    message: `No contract provider registered for ${unprovided.contractId} v1`,
  });
  // An empty set allows nothing, whereas leaving the option out, as in the calls above, sets no
  // limit.
  await assert.rejects(windowOf({ allowedContractIds: new Set() })(reports, 'tool open run'), {
    message: `Permission denied: contract ${reports.contractId} is not available locally`,
  });
});

test('a provider that the window asks for is loaded on demand; other devices cannot ask', async () => {
  const loads: string[] = [];
  // Adds a resolver under 'lazy' for the contract that 'pkg' already provides. The group's
  // registry does not list 'lazy' until the loader below is asked for it.
  provideReports({ providerPackageId: 'lazy' }, reports);
  // Stands in for the real loader and records each request. Asking for 'gone' registers nothing,
  // so the call that wanted it must fail.
  group.packageLoader!.loadOnDemand = async (packageId) => {
    loads.push(packageId);
    if (packageId === 'lazy') registryOf(group).register(packageId, reports.definition);
  };
  // The third item of a report is the package that served the call.
  const providerFor = async (call: ReturnType<typeof callerOver>, providerPackageId: string) =>
    ((await call(reports, 'tool open run', { ...inGroup, providerPackageId })) as string[])[2];

  assert.equal(await providerFor(windowOf(), 'lazy'), 'lazy');
  // By now 'lazy' is registered, so this call adds no second entry to `loads`.
  assert.equal(await providerFor(windowOf(), 'lazy'), 'lazy');
  // The remote caller's wish for 'lazy' is ignored, even for the user's own device, and 'pkg'
  // answers.
  assert.equal(await providerFor(deviceOf(host), 'lazy'), 'pkg');
  await assert.rejects(providerFor(windowOf(), 'gone'), {
    message: `Package gone is not a registered provider for ${reports.contractId} v1`,
  });
  // Four calls led to two loads: the repeated 'lazy' found its registration, and the remote call
  // did not reach the loader.
  assert.deepEqual(loads, ['lazy', 'gone']);
});

test('what was meant for a replaced version reaches the package that had it, and no other', async () => {
  const { contractId, definition, resolution } = notesContract();
  const next = { contractId, version: 2 };
  const registry = registryOf(group);
  // Both packages can answer version 2, each with its own id, so the answer shows which of them
  // was chosen. Neither has a resolver for version 1.
  for (const packageId of ['diary', 'other']) {
    const toolFn = () => packageId;
    const tools = { echo: { tool: { name: 'echo', accessLevel: 0 }, toolFn } };
    const answers = () => ({ ...resolution, ...next, tools });
    registerContractResolver(contractId, 2, answers, { providerPackageId: packageId });
  }
  // 'diary' starts out with version 1, which ties that version to it once it moves on to version
  // 2.
  registry.register('diary', definition);
  registry.register('other', { ...definition, ...next }); // first, so it answers for version 2
  // The call goes on naming version 1 throughout, as a caller built against the old definition
  // would.
  const save = () => windowOf()(definition, 'tool echo run', inGroup);

  registry.unregister('diary');
  // 'other' is available but had no part in version 1, so the call fails instead of falling to it.
  await assert.rejects(save(), /No contract provider registered/);
  registry.register('diary', { ...definition, ...next });
  // 'other' was registered first for version 2, yet the old call follows 'diary', the package that
  // held version 1.
  assert.equal(await save(), 'diary');
});

test("a tool reads its store's variables for the window, and none for another device", async () => {
  // The tool passes its own name for the requester, 't1', which must reach `resolveVariable`
  // unchanged.
  const toolFn = (_input: unknown, context: ToolRunContext) => context.getVariable('token', 't1');
  const { contractId, resolution } = notesContract({
    forwardCallContext: true,
    tools: { read: { tool: { name: 'read' }, toolFn } },
  });
  registerContractResolver(contractId, 1, () => resolution);
  // The answer is built from all three things the resolver is told, so one comparison checks the
  // store, the variable and the requester.
  const call = windowOf({
    resolveVariable: async ({ dataContext, variableName, requestingToolId }) =>
      `${dataContext.dataContextId} ${variableName} ${requestingToolId}`,
  });
  assert.equal(await call(resolution, 'tool read run', inGroup), `${group.dataContextId} token t1`);
  // The host's own device may run the tool, so the refusal comes from reading the variable and not
  // from running it.
  await assert.rejects(deviceOf(host)(resolution, 'tool read run'), /are not available/);
});

test('another device is refused reason by reason', async () => {
  const reader = await memberWith(GroupMemberRole.Reader);
  const blocked = await memberWith(GroupMemberRole.None);
  // Overrides the contract id of the call, so that it names a system contract instead of
  // `reports`.
  const identityContract = { contractId: identityContractId };
  // Each case fails for one reason while the rest of the call would pass. The impostor has the
  // host's user id but other keys, so the id alone must not be enough. In the last case the
  // caller's 0 equals the required 0, which a plain comparison would let through: a member with
  // the role None is shut out at every level.
  const cases: [Identity, string, Partial<ContractCall>, reason: string][] = [
    [
      host,
      'tool open run',
      { targetDeviceId: 'd' },
      'remote callers cannot relay through this device',
    ],
    [host, 'tool getSession run', identityContract, 'host system contract is local-only'],
    [newIdentity('Stranger'), 'tool open run', inGroup, 'unverified caller identity'],
    [newIdentity('Impostor', host.userId), 'tool open run', {}, 'unverified caller identity'],
    [reader, 'tool open run', {}, 'a shared group data context is required'],
    [
      reader,
      'tool open run',
      { dataContextId: host.userId },
      'a shared group data context is required',
    ],
    [
      reader,
      'tool open run',
      { dataContextId: newid() },
      'a shared group data context is required',
    ],
    [reader, 'table notes list', inGroup, 'only tool runs are remotely callable'],
    [reader, 'observable title get', inGroup, 'only tool runs are remotely callable'],
    [reader, 'tool other run', inGroup, 'tool is not provided in this data context'],
    [
      reader,
      'tool open run',
      { ...inGroup, version: 2 },
      'tool is not provided in this data context',
    ],
    [reader, 'tool local run', inGroup, 'tool is not remotely callable'],
    [reader, 'tool write run', inGroup, 'requires Writer (40), caller has Reader (20)'],
    [blocked, 'tool open run', inGroup, 'requires None (0), caller has None (0)'],
  ];
  for (const [caller, address, members, reason] of cases) {
    const call = callOf(reports, address, members);
    // Built from the call and not from `reports`, because a case may override the contract id.
    const message = `Permission denied: ${call.member} '${call.name}'.${call.operation} on contract ${call.contractId} (${reason})`;
    await assert.rejects(deviceOf(caller)(reports, address, members), { message });
    const remoteIdentity = remoteIdentityOf(caller);
    // The same call is put to the entry point for single calls, which must refuse it in the same
    // words as a lasting connection does.
    await assert.rejects(handleContractCall(call, { userContext, remoteIdentity }), { message });
  }
});

test("a member runs what is opened to them as themselves; the user's own device may do all", async () => {
  const writer = await memberWith(GroupMemberRole.Writer);
  const call = deviceOf(writer);
  // The report names the writer and not the host, although the tool runs on the host's side.
  assert.deepEqual(await call(reports, 'tool write run', inGroup), [
    writer.userId,
    group.dataContextId,
    'pkg',
  ]);
  // The writer's 40 passes the declared remote level of 20. The provider's own level of 60 is what
  // stops the call.
  await assert.rejects(call(reports, 'tool guarded run', inGroup), /Tool requires Admin \(60\)/);
  // Adding the member again lowers their role while the connection stays open. The next call
  // already fails, so the role is read for each call.
  await addMember(group, writer, GroupMemberRole.Reader);
  await assert.rejects(call(reports, 'tool write run', inGroup), /caller has Reader/);

  // An observable is closed to other members, but a device of the user may read it.
  assert.equal(await deviceOf(host)(reports, 'observable title get', inGroup), 'first');
  // Being the user's own device does not help with a store that is not open here.
  await assert.rejects(
    deviceOf(host)(reports, 'tool open run', { dataContextId: newid() }),
    /is not available locally/,
  );
});

test('whoever is removed while they wait for an answer gets none', async () => {
  const contract = notesContract();
  const news = gate<string>();
  // The tool has started but cannot answer until the gate opens, which leaves time to remove a
  // member in between.
  const tool = { tool: { name: 'news', accessLevel: 0 }, toolFn: () => news.opened };
  const resolution = { ...contract.resolution, tools: { news: tool } };
  registerContractResolver(contract.contractId, 1, () => resolution, { providerPackageId: 'news' });
  const declared = { ...contract.definition, tools: [toolOf('news', { remoteAccessLevel: 0 })] };
  registryOf(group).register('news', declared);
  const [removed, kept] = [
    await memberWith(GroupMemberRole.Reader),
    await memberWith(GroupMemberRole.Reader),
  ];
  const call = callOf(contract, 'tool news run', inGroup);
  // Asks once over a connection and once as a single call, so both paths are held at the gate.
  const ask = (member: Identity) => [
    deviceOf(member)(contract, 'tool news run', inGroup),
    handleContractCall(call, { userContext, remoteIdentity: remoteIdentityOf(member) }),
  ];
  // The order is the removed member's two calls, then the kept member's two. `allSettled` also
  // takes up the rejections, so none goes unhandled.
  const answers = Promise.allSettled([removed, kept].flatMap(ask));
  for (let turn = 0; turn < 20; turn++) await nextTurn(); // all of them are waiting by then
  const members = GroupMembers(group);
  await members.delete((await members.findOne({ userId: removed.userId }))!);
  news.open('a secret');
  const outcomes = (await answers).map((answer) =>
    answer.status === 'fulfilled' ? answer.value : errorMessage(answer.reason),
  );
  // The kept member's answers show that the gate did release the tool. The refusals below
  // therefore come from the removal.
  assert.deepEqual(outcomes.slice(2), ['a secret', 'a secret']);
  for (const refusal of outcomes.slice(0, 2))
    assert.match(String(refusal), /not in this group any/);
});

test('an older version does not reopen a tool that its provider has closed', async () => {
  const { definition } = provideReports();
  // Version 2 declares the same tools without a remote level, which closes them all to other
  // members.
  const closed = {
    ...definition,
    version: 2,
    tools: definition.tools.map(({ name }) => toolOf(name)),
  };
  // The third argument hands over version 1, where `open` is still declared with remote level 0.
  registryOf(group).register('pkg', closed, [{ ...definition, definition }]);
  // An Admin is used so that the role cannot be the reason for the refusal.
  const call = deviceOf(await memberWith(GroupMemberRole.Admin));
  await assert.rejects(call(definition, 'tool open run', inGroup), /tool is not remotely callable/);
});

test("a connection's standing follows every change behind it", async () => {
  const friend = newIdentity('Friend');
  // One connection serves all the steps, so a standing worked out when it opened and then kept
  // would fail the test.
  const call = deviceOf(friend);
  const read = () => call(reports, 'observable title get', inGroup);
  const trust = (trustLevel: TrustLevel) =>
    UserTrustLevels(host.personal).save({ userId: friend.userId, trustLevel });

  await assert.rejects(read(), /unverified caller identity/);
  // The saved row proves who the friend is, which changes the refusal from one about identity to
  // one about rights.
  await Users(host.personal).save({ ...friend.user });
  await assert.rejects(read(), /only tool runs/);
  await trust(TrustLevel.Self);
  assert.equal(await read(), 'first');
  // Trusted is not enough to act as the user: the right to read observables goes as soon as Self
  // does.
  await trust(TrustLevel.Trusted);
  await assert.rejects(read(), /only tool runs/);
});

test('whoever is no longer trusted as the user hears nothing more of what they had subscribed to', async () => {
  const friend = newIdentity('Friend');
  await Users(host.personal).save({ ...friend.user });
  const trust = (trustLevel: TrustLevel) =>
    UserTrustLevels(host.personal).save({ userId: friend.userId, trustLevel });
  // The connection itself is kept, since notifications come back over it.
  const connection = connectionFrom(friend);
  const heard: unknown[] = [];
  // Listening starts before the subscription, so no notification can be missed.
  connection.on(CONTRACT_NOTIFY_CHANNEL, (notification) => {
    heard.push((notification as ContractNotification).value);
  });
  await trust(TrustLevel.Self);
  const call = callerOver(connection);
  await call(reports, 'event saved subscribe', { ...inGroup, subscriptionId: newid() });
  for (const trustLevel of [TrustLevel.Self, TrustLevel.Known, TrustLevel.Self]) {
    await trust(trustLevel);
    // Sends the current trust level as the value, so `heard` shows in which steps the event got
    // through.
    reports.saved.emit(trustLevel);
    // Whatever the answer, it comes after all that was sent before.
    await call(reports, 'observable title get', inGroup).catch(() => {});
  }
  // The event sent under Known is missing. The one after it arrives without a new subscription, so
  // losing trust silences the subscription but does not end it.
  assert.deepEqual(heard, [TrustLevel.Self, TrustLevel.Self]);
});

test('what a group alone vouched for goes with the group', async () => {
  // A group of its own, because removing it would take the store away from the other tests.
  const passing = await foundGroup(host);
  const member = newIdentity();
  await addMember(passing, member, GroupMemberRole.Reader);
  const call = deviceOf(member);
  // This refusal comes after the identity check, so it shows that the group's word was accepted.
  await assert.rejects(call(reports, 'tool open run'), /a shared group data context is required/);
  userContext.removeGroupDataContext(passing.dataContextId);
  await assert.rejects(call(reports, 'tool open run'), /unverified caller identity/);
});

test('a damaged group store has no say in who a caller is; a damaged personal one fails', async (t) => {
  // The member belongs to `later` alone, so `group`, which is damaged first, has nothing to say
  // about them.
  const [later, member] = [await foundGroup(host), newIdentity()];
  t.after(() => userContext.removeGroupDataContext(later.dataContextId));
  await addMember(later, member, GroupMemberRole.Reader);
  // Makes every lookup of a user in that store reject. The mock belongs to this test and is undone
  // when it ends.
  const damage = (store: DataContext) =>
    t.mock.method(Users(store), 'get', () => Promise.reject(new Error('malformed')));
  const verify = () => verifyRemoteContractIdentity(userContext, remoteIdentityOf(member));
  damage(group);
  assert.equal(await verify(), true);
  damage(host.personal);
  // The error must come through. Answering `false` would present a store that cannot be read as a
  // caller who is unknown.
  await assert.rejects(verify(), /malformed/);
});

test('whatever one group says of a member shuts them out of no other', async (t) => {
  const [planted, granted, theirs] = [
    await foundGroup(host),
    await foundGroup(host),
    await foundGroup(host),
  ];
  t.after(() => {
    for (const { dataContextId } of [planted, granted, theirs])
      userContext.removeGroupDataContext(dataContextId);
  });
  const member = newIdentity();
  // Shares the member's user id but has keys of its own, so the two can be told apart by their
  // keys alone.
  const impostor = newIdentity('Impostor', member.userId);
  const verifies = (identity: Identity) =>
    verifyRemoteContractIdentity(userContext, remoteIdentityOf(identity));
  await Users(planted).save({ ...impostor.user });
  await addMember(theirs, member, GroupMemberRole.Reader);
  // The row in `planted` gives the member's id the wrong keys. It neither blocks the real member
  // nor is enough to admit the impostor.
  assert.deepEqual([await verifies(member), await verifies(impostor)], [true, false]);
  // Now a group holds the impostor as a full member under that id, and the real member must still
  // pass.
  await addMember(granted, impostor, GroupMemberRole.Reader);
  assert.equal(await verifies(member), true);
});

test('an unsigned row proves nothing, but no group can overrule it', async () => {
  // Drops the signature and keeps the rest of the row, keys included.
  const unsigned = ({ user: { signature: _, ...row } }: Identity) => row;
  const verifies = (identity: Identity) =>
    verifyRemoteContractIdentity(userContext, remoteIdentityOf(identity));
  const [known, disputed] = [newIdentity(), newIdentity()];
  await Users(host.personal).save(unsigned(known));
  // The personal store now gives the disputed id someone else's keys, again unsigned.
  await Users(host.personal).save(unsigned(newIdentity('Other', disputed.userId)));
  // The keys in the personal row match, but without a signature nothing confirms them.
  assert.equal(await verifies(known), false);

  for (const { user } of [known, disputed]) await Users(group).save({ ...user });
  // The group holds a signed row for both. For `known` it agrees with the personal row and
  // completes the proof. For `disputed` it contradicts the personal row, which wins although it is
  // unsigned.
  assert.deepEqual([await verifies(known), await verifies(disputed)], [true, false]);
  // A verified identity is not yet the user: no trust level was saved for `known`.
  assert.equal(await isSelfTrustedContractCaller(userContext, remoteIdentityOf(known)), false);
  assert.equal(await isSelfTrustedContractCaller(userContext, remoteIdentityOf(host)), true);
});

test("a single remote call is answered by the loader's endpoint, which is disposed whatever happens", async (t) => {
  // A store of its own, because the replaced loader method below stays in place.
  const store = await foundGroup(host);
  const caller = { userContext, remoteIdentity: remoteIdentityOf(host) };
  const { definition, resolution } = provideReports();
  const { dataContextId } = store;
  const run = (name: string) =>
    handleContractCall(callOf(definition, `tool ${name} run`, { dataContextId }), caller);
  assert.deepEqual(await run('write'), [host.userId, dataContextId, undefined]);

  const dispose = t.mock.fn();
  store.packageLoader!.resolveContractEndpoint = async (request) => {
    const endpoint = createContractProviderEndpoint(resolution, request);
    // `handleCall` is bound because it is taken off its endpoint, and `dispose` is replaced by a
    // mock that can be counted.
    return { handleCall: endpoint.handleCall.bind(endpoint), dispose };
  };
  await run('write');
  await assert.rejects(run('other'), /does not provide tool/);
  // One call succeeded and one failed, and each disposed its endpoint once.
  assert.equal(dispose.mock.callCount(), 2);
});

test('a tool run for another device travels there, and is judged there by the connection', async () => {
  const visitor = await openPerson('Visitor');
  await addMember(group, visitor, GroupMemberRole.Reader);
  // Opens the group's store on the visitor's side, so that their window may name it.
  visitor.userContext.getDataContext(group.dataContextId);
  // Gives the visitor's side its own device id, against which the target of a call is compared.
  visitor.userContext.deviceId('here');
  const call = windowOf({ getUserContext: async () => visitor.userContext });
  const runOn = (targetDeviceId: string, name = 'open') =>
    call(reports, `tool ${name} run`, { ...inGroup, targetDeviceId });
  await assert.rejects(runOn('there'), /Cannot reach device there: no remote contract transport/);

  // Leads to the host's router with the visitor as the caller, so the host plays the device
  // 'there'.
  const connection = connectionFrom(visitor);
  const targets: unknown[] = [];
  const factory = (target: unknown) => {
    targets.push(target);
    return connection;
  };
  setRemoteContractTransportFactory(factory, { userContext: visitor.userContext });
  assert.deepEqual(await runOn('there'), [visitor.userId, group.dataContextId, 'pkg']);
  // The refusal is made by the host's router, from the role that the group gives the visitor.
  await assert.rejects(runOn('there', 'write'), /caller has Reader/);
  const local = provideReports();
  // The target is the visitor's own device, so the call is served here and no transport is asked
  // for.
  await call(local, 'tool open run', { targetDeviceId: 'here' });
  const target = { deviceId: 'there', ...inGroup };
  // Two entries for the two calls that travelled, the refused one included. The call to 'here'
  // left none.
  assert.deepEqual(targets, [target, target]);

  setRemoteDeviceConnector(async () => true, visitor.userContext);
  // The connector was set for the visitor's user context, so the same question put for the host
  // finds none and gives `false`.
  assert.equal(await connectToRemoteDevice(target, visitor.userContext), true);
  assert.equal(await connectToRemoteDevice(target, userContext), false);
});

test('a remote endpoint refuses before it asks for a transport', async () => {
  const { contractId, definition } = notesContract();
  // Makes the contract a system contract for the rest of the process. No id is given, so it is
  // recognised by the one in its definition.
  registerSystemContract({ providerPackageId: 'system', getDefinition: () => definition });
  const request = { contractId, version: 1, targetDeviceId: 'd', ...inGroup, context: {} };
  // Any request for a transport fails with a message that the patterns below do not match.
  // `change` is spread last, so it can also unset a field.
  const create = (change = {}) =>
    createRemoteContractEndpoint({ ...request, notify: async () => {}, ...change }, () =>
      assert.fail('asked for a transport'),
    );
  const context = { callerPackageId: 'pkg' };
  const fromPackage = /packages cannot call system contract \w+ on another device/;
  assert.throws(() => create({ targetDeviceId: undefined }), /requires a target device id/);
  assert.throws(() => create({ dataContextId: undefined }), /requires an authorized data context/);
  // The package is already known when the endpoint is made, so making it is refused.
  assert.throws(() => create({ context }), fromPackage);

  const endpoint = create();
  const run = callOf(definition, 'tool echo run');
  // This endpoint was made without a calling package. Naming one in the call is refused all the
  // same, so the check is repeated for each call.
  await assert.rejects(endpoint.handleCall(run, context), fromPackage);
  // Tool runs can travel to another device, while a table call is turned down here.
  await assert.rejects(endpoint.handleCall({ ...run, member: 'table' }), /cannot be forwarded/);
  endpoint.dispose();
  await assert.rejects(endpoint.handleCall(run), /endpoint for d is disposed/);
});
