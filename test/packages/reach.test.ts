// Whoever leads a group chooses its packages, and these run on the devices of all members.
import assert from 'node:assert/strict';
import { dirname } from 'node:path';
import { after, test } from 'node:test';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import type { PackageDetails } from '../../sdk/contracts/system/packages-shape';
import type { ContractCall } from '../../sdk/contracts/types';
import * as ids from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openCommandLine } from '../support/command-line';
import { callOf, fieldOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import { admitHost, connectHosts, startCliHost } from '../support/orvel-cli';
import type { PackageHostCommands } from '../support/programs/package-host';
import { providedContract, type TestBuild } from '../support/stored-packages';
import { workerScriptPath } from '../support/worker-script';

/**
 * One id serves both groups and, in the third test, Ann's personal store, so a single build can be
 * installed in all three places and its state looked up under the same id.
 */
const packageId = newid();
/**
 * Reader is enough to call a tool, also from another device. So when the first two tests see a
 * refusal, it is about what the package may reach and not about who may call its tools.
 */
const open = {
  suggestedAccessLevel: GroupMemberRole.Reader,
  remoteAccessLevel: GroupMemberRole.Reader,
};
/**
 * The tool `pass` makes the requested call and files its answer, and `heard` reads that answer
 * back. The other four only cause a `pass` to happen later.
 */
const contract = providedContract('Nosy', [
  { name: 'pass', ...open },
  { name: 'schedule', ...open },
  { name: 'emit', ...open },
  { name: 'announce', ...open },
  { name: 'leaveToPackage', ...open },
  { name: 'heard', ...open },
]);
// The event, the observable and the table are the three carriers on which the worker listens to
// itself. Each handler ends in `pass`, so a request that arrives this way is carried out like a
// direct one.
contract.events = [{ name: 'asked', description: '', payloadFields: [] }];
contract.observables = [{ name: 'wanted', description: '', valueType: 'string', writable: false }];
contract.tables = [{ name: 'Requests' }];
/**
 * The row's id is the request's key, and the rest of the request is kept as JSON text. The
 * worker's `dataChanged` handler puts the two together again before it calls `pass`.
 */
const requestsTable = {
  name: 'Requests',
  primaryKeyName: 'id',
  fields: [fieldOf('id', { type: 'id' }), fieldOf('request')],
};

/**
 * Calls whatever it is told to: at once, when the scheduler wakes it, when it hears an event or a row, or by itself,
 * once nobody's call is open any more.
 */
const build: TestBuild = {
  packageId,
  provides: [contract],
  tables: [requestsTable],
  consumes: [
    ids.schedulerContractId,
    ids.groupMembersContractId,
    ids.hostShellContractId,
    ids.hostToolsContractId,
    ids.mentionsContractId,
    ids.networkControlContractId,
    ids.networkDiagnosticsContractId,
    ids.notificationsContractId,
    ids.storageContractId,
  ].map((contractId) => ({ contractId, version: 1 })),
  providerSource: `
    const contract = ['${contract.contractId}', 1];
    const scheduler = ['${ids.schedulerContractId}', 1, 'schedule'];
    const heard = {};
    const left = [];
    const inAWhile = (payload) =>
      ({ at: Date.now(), contractId: contract[0], version: 1, toolName: 'pass', payload });
    let atStart;
    async function pass({ contractId, name, input, key }, ctx) {
      const answer = name === 'summary'
        ? ctx.getConsumedObservable(contractId, 1, name)
        : ctx.callConsumedTool(contractId, 1, name, input);
      return heard[key] = await answer.then((it) => JSON.stringify(it), (error) => error.message);
    }
    registerContractTool(...contract, 'pass', pass);
    registerContractTool(...contract, 'heard', ({ key }) => heard[key]);
    registerContractTool(...contract, 'schedule', (payload, ctx) =>
      ctx.callConsumedTool(...scheduler, inAWhile(payload)));
    registerContractTool(...contract, 'emit', (payload, ctx) =>
      ctx.emitContractEvent(...contract, 'asked', payload));
    // As the library does for \`event.emit(payload)\` and \`source(value)\`, which have no context to go by.
    registerContractTool(...contract, 'announce', ({ road, ...request }) => roads[road](request));
    registerContractTool(...contract, 'leaveToPackage', (request) => void left.push(request));
    const roads = {
      emit: (request) => atStart.emitContractEvent(...contract, 'asked', request),
      publish: (request) =>
        atStart.publishOwnedObservable(...contract, 'wanted', JSON.stringify(request)),
      save: ({ key, ...request }) => atStart.callOwnedTable('Requests', 'save',
        [{ id: key, request: JSON.stringify(request) }]),
      schedule: (request) => atStart.emitContractEvent(...contract, 'asked',
        { contractId: scheduler[0], name: 'schedule', input: inAWhile(request) }),
    };
    onWorkerStart(async (ctx) => {
      atStart = ctx;
      setInterval(() => left.splice(0).forEach(({ road, ...request }) => roads[road](request)), 50);
      await ctx.subscribeConsumedEvent(...contract, 'asked', pass);
      const subscriptionId = JSON.stringify(['observable', ...contract, 'wanted', null]);
      registerHandler('notify:' + subscriptionId, (request, ctx) => pass(JSON.parse(request), ctx));
      await __orvelHostCall('contract.consume', JSON.stringify({ contractId: contract[0], version: 1,
        member: 'observable', name: 'wanted', operation: 'subscribe', subscriptionId, args: [] }));
      await ctx.subscribeConsumedTableEvent(...contract, 'Requests', 'dataChanged',
        ({ dataObject: { id: key, request } }, ctx) => pass({ key, ...JSON.parse(request) }, ctx));
    });`,
};

/**
 * Starts a package host and opens a command line to its home. The added `run` calls one tool of
 * the contract over that transport, with `input` as its single argument. The optional `address`
 * overrides parts of the call, such as the data context or the target device.
 */
async function startMember() {
  const host = await startCliHost<PackageHostCommands>({
    entry: 'test/support/programs/package-host.ts',
    env: { ORVEL_PUBLIC_DIR: dirname(await workerScriptPath()) },
  });
  const { transport } = await openCommandLine(host.program.home);
  // The answer is text or undefined: `pass` turns a result into JSON and a failure into its
  // message, while `heard` gives undefined as long as nothing is filed under the key.
  const run = (name: string, input: object, address?: Partial<ContractCall>) =>
    transport.emit(
      CONTRACT_REQUEST_CHANNEL,
      callOf(contract, `tool ${name} run`, { args: [input], ...address }),
    ) as Promise<string | undefined>;
  return { ...host, run };
}

const [ann, eve] = await Promise.all([startMember(), startMember()]);
after(() => Promise.all([ann, eve].map(({ program }) => program.stop())));

// Each leads one of the two groups: there the package would have all rights, if a role gave them.
const annsGroup = await ann.program.call('foundGroup', 'Team');
const evesGroup = await eve.program.call('foundGroup', 'Club');
// The roles cross over: Eve is an Admin where Ann leads, and Ann is a Writer where Eve leads. Eve
// needs that role because she also installs the package in Ann's group.
await admitHost(ann, annsGroup, eve, GroupMemberRole.Admin);
await admitHost(eve, evesGroup, ann, GroupMemberRole.Writer);
/**
 * Eve's calls are addressed to this id, so the package answers them on Ann's device and not on her
 * own.
 */
const targetDeviceId = await connectHosts(eve, ann);
await connectHosts(ann, eve);
// Eve installs the package in both groups, but the wait is for Ann's host, since that is where the
// roads below have it run. Without the wait, the first calls could come before the worker has
// registered its tools.
for (const groupId of [annsGroup, evesGroup]) {
  await eve.program.call('install', 'Nosy', build, groupId);
  await eventually(async () =>
    assert.equal((await ann.program.call('states', groupId))[packageId]?.status, 'running'),
  );
}

/**
 * What the worker's `pass` is given. The answer is filed under `key`, so each call needs a fresh
 * one, or `heard` would return an earlier answer at once.
 */
interface Request {
  contractId: string;
  name: string;
  input: object;
  key: string;
}

type Run = (name: string, request: Request) => Promise<string | undefined>;
/**
 * Ann calls on her own host, in the group that she leads.
 */
const byAnn: Run = (name, request) => ann.run(name, request, { dataContextId: annsGroup });
/**
 * Eve calls in the group that she leads, but on Ann's device: the code runs with Ann while the
 * caller is Eve.
 */
const byEve: Run = (name, request) =>
  eve.run(name, request, { dataContextId: evesGroup, targetDeviceId });

/**
 * For tools that return before the call has been made. It starts the request, then asks `heard`
 * with the same key until there is an answer. `how` adds the `road` by which the worker's
 * `announce` and `leaveToPackage` choose their way, and the worker takes it off again before
 * passing the request on.
 */
const passLater = (tool: string, run: Run, how?: object) => async (request: Request) => {
  await run(tool, { ...request, ...how });
  return eventually(async () => {
    const heard = await run('heard', request);
    assert.ok(heard);
    return heard;
  });
};

/**
 * The labels are more than messages: the second test reads from them in whose name a call counts.
 * The roads "by itself" put the request on a list that a timer in the worker empties every 50 ms,
 * when the call that left it there has already returned.
 */
const roads: Record<string, (request: Request) => Promise<string | undefined>> = {
  'by Eve, who leads the group': (request) => byEve('pass', request),
  'by the scheduler, for Eve': passLater('schedule', byEve),
  'by a subscription, for Eve': passLater('emit', byEve),
  'by an event of the library, for Eve': passLater('announce', byEve, { road: 'emit' }),
  'by an observable, for Eve': passLater('announce', byEve, { road: 'publish' }),
  'by Ann, who leads the group': (request) => byAnn('pass', request),
  'by the scheduler, for Ann': passLater('schedule', byAnn),
  'by a subscription, for Ann': passLater('emit', byAnn),
  'by an event of the library, for Ann': passLater('announce', byAnn, { road: 'emit' }),
  'by an observable, for Ann': passLater('announce', byAnn, { road: 'publish' }),
  'by itself, which emits an event': passLater('leaveToPackage', byEve, { road: 'emit' }),
  'by itself, which sets an observable': passLater('leaveToPackage', byEve, { road: 'publish' }),
  'by itself, which saves a row': passLater('leaveToPackage', byEve, { road: 'save' }),
  'by itself, which schedules it': passLater('leaveToPackage', byEve, { road: 'schedule' }),
};

test("a group's package reaches nothing of a member beyond that group, whoever calls it", async () => {
  // A group of Ann's in which the package is not installed. It is what the cases below try to
  // remove, purge, find or reset, and the third test looks for its name again.
  const family = await ann.program.call('foundGroup', 'Family');
  const refused = /Permission denied: a group's packages cannot call/;
  // `getMembers` concerns the group itself and must be answered, which shows that a road works at
  // all, so that a refusal on it means something. `summary` is the one name that `pass` reads as
  // an observable instead of calling as a tool.
  const cases: [contractId: string, name: string, input: object, answer: RegExp][] = [
    [ids.groupMembersContractId, 'getMembers', {}, /"members":\[/],
    [ids.notificationsContractId, 'listNotifications', {}, refused],
    [ids.notificationsContractId, 'actOnNotifications', { action: 'dismiss', all: true }, refused],
    [ids.notificationsContractId, 'summary', {}, refused],
    [ids.hostShellContractId, 'inspectUI', {}, refused],
    [ids.hostToolsContractId, 'remove-group', { groupId: family }, refused],
    [ids.storageContractId, 'purgeRemovedGroups', { groupIds: [family] }, refused],
    [ids.mentionsContractId, 'search', { text: 'Family' }, refused],
    [ids.networkDiagnosticsContractId, 'getOverview', {}, refused],
    [ids.networkControlContractId, 'resetChangeTracking', { dataContextId: family }, refused],
  ];
  for (const [road, pass] of Object.entries(roads)) {
    for (const [contractId, name, input, answer] of cases) {
      // With 14 roads and 10 cases this makes 140 calls. A missing answer becomes an empty string,
      // which matches none of the patterns, so the failure still names the tool and the road.
      const heard = await pass({ contractId, name, input, key: newid() });
      assert.match(heard ?? '', answer, `${name} ${road}`);
    }
  }
});

test("a group's package tells others nothing in Ann's name for anybody else", async () => {
  const news = { level: 'quiet', title: 'Hello', key: 'news' };
  const [toAnn, toEve] = [ann, eve].map(({ user }) => ({ recipientUserIds: [user.userId] }));
  const refused = /Permission denied: only the user of this device/;
  for (const [road, pass] of Object.entries(roads)) {
    // What the package does by itself on Ann's device counts as Ann's doing. So "by itself, which
    // saves a row" may notify Eve, while "by the scheduler, for Eve" is refused, because there the
    // call still counts as Eve's.
    const isForAnn = road.includes('Ann') || road.includes('itself');
    // Order matters: the retractions name the key `news` under which the two calls before them
    // have notified. Telling Ann herself is allowed on each road.
    const cases: [name: string, input: object, answer: RegExp][] = [
      ['notify', { ...news, ...toEve }, isForAnn ? /"queued":1/ : refused],
      ['notify', { ...news, ...toAnn }, /"queued":1/],
      ['retractNotifications', { key: 'news', ...toEve }, isForAnn ? /"retracted":/ : refused],
      ['retractNotifications', { key: 'news' }, /"retracted":/],
    ];
    for (const [name, input, answer] of cases) {
      const request = { contractId: ids.notificationsContractId, name, input, key: newid() };
      assert.match((await pass(request)) ?? '', answer, `${name} ${road}`);
    }
  }
});

test('a package that Ann has put into her personal store reaches it for her alone', async () => {
  // Without a group id the package goes into Ann's personal store.
  await ann.program.call('install', 'Nosy', build);
  const request = { contractId: ids.storageContractId, name: 'getStorage', input: {} };
  // The name comes from the group that the first test founded, so this test has to run after it.
  // No key is needed, because `pass` returns its answer directly.
  assert.match((await ann.run('pass', request)) ?? '', /"name":"Family"/);
  // Eve tries it without a data context and with Ann's user id as one. Here the call itself must
  // reject; in the tests above `pass` ran and returned the refusal as text.
  for (const dataContextId of [undefined, ann.user.userId]) {
    await assert.rejects(eve.run('pass', request, { dataContextId, targetDeviceId }), /denied/);
  }
});

test("an Admin takes a group's app out of its sandbox, and it runs on for them", async () => {
  const provides = [providedContract('Compass')];
  const inGroup = ['-c', annsGroup];
  const id = await ann.program.call('install', 'Compass', { provides }, annsGroup);
  const update: TestBuild = { provides, version: '2.0.0', executionMode: 'privileged' };
  await ann.program.call('release', id, update, annsGroup);
  const get = () => ann.orvel.json<PackageDetails>('packages', 'get', id, ...inGroup);
  const { versions } = (await get())[0]!;
  // `activate` takes the id of a version and not its number, so the id is looked up among the
  // versions of the package.
  const versionId = versions.find(({ version }) => version === update.version)!.packageVersionId;
  const activate = ['packages', 'activate', id, versionId, '--group', ...inGroup];
  await ann.orvel.text(...activate);
  const [details] = await get();
  // The first check is about what the group has chosen, the second about what runs on Ann's host.
  // Both are needed, as a stored choice alone would not show that the new mode is in effect.
  assert.equal(details!.groupActivePackageVersionId, versionId);
  assert.equal(details!.state?.running?.executionMode, 'privileged');
});
