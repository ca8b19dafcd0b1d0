// The system contracts of a real host, as they answer a client on its machine and other devices.
import assert from 'node:assert/strict';
import { dirname } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import '../../sdk/index';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import * as system from '../../sdk/contracts/system';
import { listSystemContracts } from '../../sdk/contracts/system-contracts';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import type {
  ContractCall,
  ContractDefinition,
  ContractVersion,
  IContractTransport,
} from '../../sdk/contracts/types';
import { isolatedContractToDefinition } from '../../sdk/package-runtime/artifact/definition';
import { logsContractId, schedulerContractId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { MAX_ID, newid } from '../../sdk/util/ids';
import { openCommandLine } from '../support/command-line';
import { callOf } from '../support/contracts';
import { dialByHand } from '../support/dial-by-hand';
import { eventually } from '../support/eventually';
import type { Untyped } from '../support/guest-packages';
import { type CliHostOptions, startCliHost } from '../support/orvel-cli';
import type { PeerSetup } from '../support/peer-commands';
import { newUser, startPeer } from '../support/peers';
import { shiftClock } from '../support/process-clock';
import type { PackageHostCommands } from '../support/programs/package-host';
import { providedContract } from '../support/stored-packages';
import { workerScriptPath } from '../support/worker-script';

const publicFolder = dirname(await workerScriptPath());
/**
 * Variables given by the caller are added to the public folder's, or replace them. The remaining
 * options come last, so they win over what is set here.
 */
const startHost = ({ env, ...options }: CliHostOptions = {}) =>
  startCliHost<PackageHostCommands>({
    entry: 'test/support/programs/package-host.ts',
    env: { ORVEL_PUBLIC_DIR: publicFolder, ...env },
    ...options,
  });
/**
 * One host serves all tests here, and what they leave behind is used later on. The last test stops
 * it and starts another in its home, so that test has to stay last.
 */
const host = await startHost();
after(() => host.program.stop());
const { userId } = host.user;

// Only packages have schedules, so one of them has to ask the scheduler.
const alarm = providedContract('Alarm', ['set', { name: 'ring', private: true }]);
// As after an update: what asks for version 1 is served by version 2.
alarm.alsoImplements = [
  {
    contractId: alarm.contractId,
    version: 1,
    definition: isolatedContractToDefinition({ ...alarm }, []),
  },
];
// Raised only now, because the definition above is copied from `alarm` and must show the contract
// as it was before.
alarm.version = 2;
/**
 * The tools are registered for version 2, but `set` schedules `ring` for version 1, so the alarm
 * rings only if the older version is served by the newer one. Without `at`, `set` merely lists the
 * schedules. `rings` is kept in the running package's memory.
 */
const alarmId = await host.program.call('install', 'Alarm', {
  provides: [alarm],
  consumes: [{ contractId: schedulerContractId, version: 1 }],
  network: { allowedHosts: ['api.example.org'] },
  providerSource: `let rings = 0;
  registerContractTool('${alarm.contractId}', 2, 'ring', () => void rings++);
  registerContractTool('${alarm.contractId}', 2, 'set', async ({ at }, ctx) => {
    const ask = (tool, input) => ctx.callConsumedTool('${schedulerContractId}', 1, tool, input);
    if (at) await ask('schedule', { at, contractId: '${alarm.contractId}', version: 1, toolName: 'ring' });
    return { ...await ask('list', {}), rings };
  });`,
});

/**
 * One call and the part of its answer that can be foretold. The same rows serve a client on the
 * machine, the user's other device and, through their definitions, a fellow member.
 */
type Example = [
  definition: ContractDefinition,
  address: string,
  input: object,
  /** Picks what is known beforehand. */
  read: (answer: Untyped) => unknown,
  expected: unknown,
  /** Whether it is served to this device alone. */
  reach?: 'local',
];

/**
 * Five bytes, which is the file size expected of `save` below.
 */
const greeting = { name: 'greeting.txt', bytes: new TextEncoder().encode('hello') };
const logRow = {
  logId: newid(),
  timestamp: Date.now(),
  level: 'info',
  message: 'hello',
  process: 'test',
  processInstanceId: 'one',
};
const namesOf = (rows: Untyped) => rows.map(({ name }: Untyped) => name);

/**
 * Asked in order against one host: `save` has to come before `listFiles`, which looks for the
 * saved file. Rows without `local` are asked a second time from the other device, so their
 * expected answers must still hold when repeated.
 */
const examples: Example[] = [
  [
    system.getAppUpdatesContractDefinition(),
    'tool getUpdateStatus run',
    {},
    ({ platform, state }) => [platform, state],
    [process.platform, 'idle'],
  ],
  [
    system.getContractCatalogDefinition(),
    'tool listContractProviders run',
    { contractId: logsContractId, version: 1 },
    ({ providers }) => namesOf(providers),
    ['System'],
    'local',
  ],
  [
    system.getDesktopToolsContractDefinition(),
    'tool get-user-home-directory run',
    {},
    (answer) => answer,
    host.program.home,
    'local',
  ],
  [
    system.getDeviceOperationsContractDefinition(),
    'tool runTool run',
    { toolIdOrName: 'getUpdateStatus' },
    ({ result }) => result.state,
    'idle',
  ],
  [
    system.getFilesContractDefinition(),
    'tool save run',
    greeting,
    ({ name, fileSize }) => [name, fileSize],
    [greeting.name, 5],
    'local',
  ],
  [
    system.getFileStorageContractDefinition(),
    'tool listFiles run',
    {},
    ({ files }) => namesOf(files).includes(greeting.name),
    true,
    'local',
  ],
  [
    system.getGroupMembersContractDefinition(),
    'tool getMembers run',
    {},
    ({ members }) => members.map((member: Untyped) => [member.userId, member.role]),
    [[userId, 'Founder']],
    'local',
  ],
  [
    system.getHostShellContractDefinition(),
    'tool getCapabilities run',
    {},
    ({ capabilities }) => capabilities.name,
    'desktop',
  ],
  [
    system.getHostToolsContractDefinition(),
    'tool query-database run',
    { query: 'SELECT userId FROM Users' },
    ({ rows }) => rows,
    [[userId]],
    'local',
  ],
  [
    system.getHttpContractDefinition(),
    'tool describePolicy run',
    { packageId: alarmId },
    ({ allowedHosts }) => allowedHosts,
    ['api.example.org'],
    'local',
  ],
  [
    system.getIdentityContractDefinition(),
    'tool getSession run',
    {},
    (session) => session,
    { userId, registered: false },
    'local',
  ],
  [
    system.getInvitesContractDefinition(),
    'tool createContactInvite run',
    {},
    ({ invite }) => invite.token.inviter.userId,
    userId,
    'local',
  ],
  [
    system.getLocalFoldersContractDefinition(),
    'tool requestGrant run',
    { groupId: userId, mode: 'read', absolutePath: host.program.home },
    ({ absolutePath, mode }) => [absolutePath, mode],
    [host.program.home, 'read'],
    'local',
  ],
  [
    system.getLogsContractDefinition(),
    'table ConsoleLogs save',
    logRow,
    ({ message }) => message,
    logRow.message,
  ],
  [
    system.getMentionsContractDefinition(),
    'tool resolve run',
    { refs: [{ kind: 'user', id: userId }] },
    ({ results }) => results[0].places.length,
    1,
  ],
  [
    system.getNetworkControlContractDefinition(),
    'tool refreshNetworkInfo run',
    {},
    (answer) => answer,
    { success: true, message: 'Network information refreshed' },
  ],
  [
    system.getNetworkDiagnosticsContractDefinition(),
    'tool getOverview run',
    {},
    ({ overview }) => overview.localUserId,
    userId,
  ],
  [
    system.getNotificationsContractDefinition(),
    'tool notify run',
    { level: 'quiet', title: 'Hello' },
    ({ queued }) => queued,
    1,
  ],
  [
    system.getPackagesContractDefinition(),
    'tool listPackages run',
    {},
    ({ packages }) => namesOf(packages),
    ['Alarm'],
  ],
  [
    system.getStorageContractDefinition(),
    'tool getStorage run',
    {},
    ({ databases }) => [databases[0].kind, databases[0].dataContextId],
    ['personal', userId],
  ],
  [
    system.getSyncCheckContractDefinition(),
    'tool countChanges run',
    { before: MAX_ID, tableName: 'Packages' },
    ({ counts }) => counts.map((count: Untyped) => count.tableName),
    ['Packages'],
  ],
  [
    system.getToolCatalogContractDefinition(),
    'tool getTool run',
    { toolIdOrName: 'set' },
    ({ tool }) => tool.name,
    'set',
    'local',
  ],
];

/** The tools that other people's devices may run. */
const SHARED_TOOLS = ['countChanges', 'deliverNotification', 'deliverRetraction'];

/**
 * A contract's ID and version are enough to address it, so a system definition and the package's
 * `alarm` can both be asked. `members` sets further parts of the call, such as the data context.
 */
type Ask = (
  contract: ContractVersion,
  address: string,
  input?: object,
  members?: Partial<ContractCall>,
) => Promise<Untyped>;

/**
 * Tools take a list of arguments, and here the input is the only one. `members` are spread after
 * it, so they can override it.
 */
const askOver =
  (transport: IContractTransport): Ask =>
  (contract, address, input = {}, members) =>
    transport.emit(
      CONTRACT_REQUEST_CHANNEL,
      callOf(contract, address, { args: [input], ...members }),
    );

/** Calls by hand, so that nothing but the host can refuse. */
async function askFromDevice(t: TestContext, { userId, keys }: PeerSetup): Promise<Ask> {
  const { connection, shakeHands } = await dialByHand(t, host.address, { userId, keys });
  // Must be finished before the connection carries calls, since it is here that the device shows
  // whose it is.
  await shakeHands();
  return askOver(connectionContractTransport(connection));
}

test('every system contract answers a client of its host', async () => {
  // The scheduler is added by hand because it has no row above and is reached through the alarm.
  // Comparing the full lists makes this fail for a system contract that has no example, and also
  // for one listed twice.
  const contractIds = [schedulerContractId, ...examples.map(([{ contractId }]) => contractId)];
  const listedIds = listSystemContracts().map(({ contractId }) => contractId);
  assert.deepEqual(contractIds.sort(), listedIds.sort());

  const ask = askOver((await openCommandLine(host.program.home)).transport);
  for (const [definition, address, input, read, expected] of examples) {
    assert.deepEqual(read(await ask(definition, address, input)), expected, definition.name);
  }
  // A day ahead in milliseconds, far enough that this alarm is still waiting at the end of the
  // run. The last test counts on finding it.
  const at = Date.now() + 86_400_000;
  const { schedules } = await ask(alarm, 'tool set run', { at });
  assert.deepEqual([schedules.length, schedules[0].toolName, schedules[0].at], [1, 'ring', at]);
  // A second alarm, due at once. Asking again without `at` schedules nothing more, so the count
  // must settle at 1: the alarm set for tomorrow has not rung.
  await ask(alarm, 'tool set run', { at: Date.now() });
  await eventually(async () => assert.equal((await ask(alarm, 'tool set run')).rings, 1));
});

test("the user's other device gets the same answers, but for what is local to the host", async (t) => {
  // Signs in with the host user's own ID and keys, so what is refused below is refused for coming
  // from another device and not for coming from another person.
  const ask = await askFromDevice(t, host.user);
  for (const [definition, address, input, read, expected, reach] of examples) {
    const answer = ask(definition, address, input);
    // The pattern is tied to the end of the message, so the refusal must give exactly this as its
    // reason.
    if (reach === 'local') await assert.rejects(answer, /\(host system contract is local-only\)$/);
    else assert.deepEqual(read(await answer), expected, definition.name);
  }
  // The scheduler has no row in `examples`, so the loop did not try it.
  const scheduler = system.getSchedulerContractDefinition();
  await assert.rejects(ask(scheduler, 'tool list run'), /is local-only/);
  // Nor by a detour.
  const operations = system.getDeviceOperationsContractDefinition();
  // `runTool` itself may be called from here, and it takes the name of another tool. The host must
  // therefore judge the target too, or this would be a way round the refusal of
  // `get-user-home-directory`.
  const byName = { toolIdOrName: 'get-user-home-directory' };
  await assert.rejects(ask(operations, 'tool runTool run', byName), /Tool target is local-only/);
  // Names some third device. The host must refuse to pass the call on, even for its own user.
  const onward = { targetDeviceId: newid() };
  await assert.rejects(ask(operations, 'tool getDeviceStatus run', {}, onward), /cannot relay/);
});

test('a fellow member may count changes and notify, and no more; a stranger nothing', async (t) => {
  const groupId = await host.program.call('foundGroup', 'Team');
  const bob = await startPeer(t, newUser());
  const { publicKey, publicBoxKey } = bob.keys;
  // Bob gets the lowest role that these tests use, so what he is allowed below needs no right to
  // write. The approval is made with the host user's keys and carries Bob's public ones.
  const approval = await host.program.call('approve', {
    groupId,
    role: GroupMemberRole.Reader,
    joiner: { userId: bob.userId, publicKey, publicBoxKey },
    approverKeys: host.user.keys,
  });
  // Joining puts the approval into Bob's own store, and connecting then lets his profile reach the
  // host.
  await bob.call('join', approval);
  await bob.call('connect', host.address);
  // Each asks over a connection dialled by hand, apart from the one that Bob's peer program keeps.
  // The stranger is a new user whom nobody has approved.
  const [member, stranger] = [await askFromDevice(t, bob), await askFromDevice(t, newUser())];
  const inGroup = { dataContextId: groupId };

  const syncCheck = system.getSyncCheckContractDefinition();
  const request = { before: MAX_ID, tableName: 'Groups' };
  const countFrom = (ask: Ask, store?: Partial<ContractCall>) =>
    ask(syncCheck, 'tool countChanges run', request, store);
  // Until the host has the member's signed profile, it cannot tell whose device it is.
  const { counts } = await eventually(() => countFrom(member, inGroup));
  // One table was asked for and one is reported, with a single change in it.
  assert.deepEqual([counts.length, counts[0].count], [1, 1]);

  const notifications = system.getNotificationsContractDefinition();
  // Shared by the notice and its retraction, which also carry the same `key`, `noon`. The sender
  // has to be the calling user, so it is Bob here.
  const about = { recipientUserId: userId, groupId, fromUserId: bob.userId, createdAt: Date.now() };
  const notice = { ...about, notificationId: newid(), level: 'quiet', title: 'Lunch', key: 'noon' };
  const deliver = (record: object) =>
    member(notifications, 'tool deliverNotification run', record, inGroup);
  assert.deepEqual(await deliver(notice), { accepted: true });
  // The same notice, now in the host user's name. Bob is a member and may deliver, but not on
  // behalf of someone else.
  await assert.rejects(deliver({ ...notice, fromUserId: userId }), /is not the calling user/);
  const retraction = { ...about, retract: true, key: 'noon' };
  assert.deepEqual(await member(notifications, 'tool deliverRetraction run', retraction, inGroup), {
    accepted: true,
  });

  // Goes through every tool of each definition, not just the one in the row. The input is empty,
  // and the pattern makes sure that the call is refused for who is asking and not for what the
  // input lacks.
  for (const [definition, , , , , reach] of examples) {
    const reason = reach === 'local' ? /is local-only/ : /tool is not remotely callable/;
    for (const { name } of definition.tools) {
      if (SHARED_TOOLS.includes(name)) continue;
      await assert.rejects(member(definition, `tool ${name} run`, {}, inGroup), reason, name);
    }
  }
  const logs = system.getLogsContractDefinition();
  // Tables are closed to other people altogether, though this one answers the user's own device.
  await assert.rejects(member(logs, 'table ConsoleLogs list', {}, inGroup), /only tool runs are/);
  // Without a data context, and with the host user's personal one, the count that was allowed in
  // the group is refused: membership opens the group's store only.
  for (const store of [undefined, { dataContextId: userId }]) {
    await assert.rejects(countFrom(member, store), /a shared group data context is required/);
  }
  // The same request that Bob made with success, so the only difference is who asks.
  await assert.rejects(countFrom(stranger, inGroup), /unverified caller identity/);
});

test('a host whose clock is years behind, as after a power cut, starts and answers all the same', async (t) => {
  // The next host uses the same home, so this one has to be gone before it starts.
  await host.program.stop();
  // Turns the function's source text into a call with an offset. The offset is negative: with a
  // clock at the start of 2025 it is -157,852,800,000 milliseconds, which leads back to the start
  // of 2020. Encoding lets the code stand inside a data URL.
  const shift = encodeURIComponent(`(${shiftClock})(${Date.UTC(2020) - Date.now()})`);
  // Node runs the imported code before the program's own, so the host never sees the true time,
  // not even while starting. User and home are those of the stopped host, which makes this a
  // restart with the old data.
  const late = await startHost({
    user: host.user,
    home: host.program.home,
    env: { NODE_OPTIONS: `--import=data:text/javascript,${shift}` },
  });
  t.after(() => late.program.stop());
  const ask = askOver((await openCommandLine(late.program.home)).transport);
  const { members } = await ask(system.getGroupMembersContractDefinition(), 'tool getMembers run');
  assert.equal(members[0].userId, userId);
  const { schedules } = await ask(alarm, 'tool set run');
  // Only the alarm set a day ahead in the first test is left; the one that rang is gone. Seen from
  // 2020 the remaining one lies years ahead, and it must still be listed.
  assert.equal(schedules.length, 1);
});
