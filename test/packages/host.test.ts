// Packages stored as rows, in the real application with its real isolated runtime.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import type { MentionResult } from '../../sdk/contracts/system/mentions-shape';
import type { ContractVersion } from '../../sdk/contracts/types';
import { httpContractId, mentionsContractId, schedulerContractId } from '../../sdk/system/ids';
import { openCommandLine } from '../support/command-line';
import { callOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { packageHostStarter } from '../support/start-package-host';
import { consuming, providedContract, type TestBuild } from '../support/stored-packages';

const notes = {
  ...providedContract('Notes', ['add', 'titles', 'remind', 'fetch']),
  events: [{ name: 'added', description: 'A note was added', payloadFields: [] }],
};
const digest = providedContract('Digest', ['read']);
const machine = providedContract('Machine', ['describe']);

/**
 * The provider is source text that runs in the package's own runtime, so it knows only the ids
 * that are written into it here. `remind` has the scheduler call `add` about 50 ms later, and
 * `fetch` goes through the HTTP contract, which is why both contracts are consumed.
 */
const notesBuild: TestBuild = {
  provides: [notes],
  consumes: [httpContractId, schedulerContractId].map((contractId) => ({ contractId, version: 1 })),
  network: { allowedHosts: ['localhost'] },
  tables: [
    {
      name: 'Notes',
      primaryKeyName: 'id',
      fields: [
        { name: 'id', type: 'id' },
        { name: 'title', type: 'string' },
      ],
      mentions: { kind: 'jotting', label: 'Note', titleField: 'title', route: 'app?id={id}' },
    },
  ],
  providerSource: `
    const notes = '${notes.contractId}';
    onWorkerStart(() => console.log('Notes are open'));
    onWorkerStop(() => console.log('Notes are closed'));
    registerContractTool(notes, 1, 'add', (note, ctx) => ctx.saveOwnedTableRecord('Notes', note));
    registerContractTool(notes, 1, 'titles', async (_, ctx) =>
      (await ctx.listOwnedTableRecords('Notes')).map(({ title }) => title).sort());
    registerContractTool(notes, 1, 'remind', (payload, ctx) =>
      ctx.callConsumedTool('${schedulerContractId}', 1, 'schedule',
        { at: Date.now() + 50, contractId: notes, version: 1, toolName: 'add', payload }));
    registerContractTool(notes, 1, 'fetch', ({ url }, ctx) =>
      ctx.callConsumedTool('${httpContractId}', 1, 'request', { requestId: url, method: 'GET', url }));`,
};

/**
 * Owns no data: it joins the sorted titles of Notes, so Apples and Pears give "Apples and Pears".
 * Its answer therefore shows that one package could call another.
 */
const digestBuild: TestBuild = {
  provides: [digest],
  consumes: [consuming(notes)],
  providerSource: `registerContractTool('${digest.contractId}', 1, 'read', async (_, ctx) =>
    (await ctx.callConsumedTool('${notes.contractId}', 1, 'titles', {})).join(' and '));`,
};

const startHost = await packageHostStarter();
/**
 * Replaced by each restart. The hook below looks it up when it runs, and so stops the host that is
 * current then.
 */
let host = await startHost();
let commandLine = await openCommandLine(host.home);
after(() => host.stop());

/**
 * The command line is opened on the running host, so both have to be replaced together. Call it
 * only after a stop.
 */
async function startAgain(): Promise<void> {
  host = await startHost();
  commandLine = await openCommandLine(host.home);
}

/**
 * Takes the route of the command line, not the test's own `host.call`. The answer type is the
 * caller's word and is not checked. A contract that lives in a group is found only with that
 * group's dataContextId.
 */
function run<Answer>(
  contract: ContractVersion,
  toolName: string,
  input = {},
  dataContextId?: string,
): Promise<Answer> {
  const call = callOf(contract, `tool ${toolName} run`, { args: [input], dataContextId });
  return commandLine.transport.emit(CONTRACT_REQUEST_CHANNEL, call) as Promise<Answer>;
}

test('a package waits for its contract, starts by itself when it appears, and calls it', async () => {
  // Installed before Notes on purpose, so that its contract has no provider yet.
  const digestId = await host.call('install', 'Digest', digestBuild);
  const statusOfDigest = async () => (await host.call('states'))[digestId]?.status;
  // It can do without, but its start hook cannot.
  const watcherId = await host.call('install', 'Watcher', {
    consumes: [{ ...consuming(notes), optional: true }],
    provides: [providedContract('Watcher')],
    providerSource: `onWorkerStart((ctx) =>
      ctx.subscribeConsumedEvent('${notes.contractId}', 1, 'added', () => {}));`,
  });
  const faultOfWatcher = async () =>
    (await host.call('states'))[watcherId]?.worker?.lastWorkerError;
  // The fault has to be seen first. Otherwise its absence further down could mean that the Watcher
  // had not started yet, instead of that it has recovered.
  await eventually(async () => assert.ok(await faultOfWatcher()));
  // A required contract keeps a package waiting, while an optional one lets it start, and fail in
  // its hook.
  assert.equal(await statusOfDigest(), 'waiting');
  await host.call('install', 'Notes', notesBuild);
  await run(notes, 'add', { title: 'Apples' });
  await eventually(async () => assert.equal(await statusOfDigest(), 'running'));
  assert.equal(await run(digest, 'read'), 'Apples');
  await eventually(async () => assert.equal(await faultOfWatcher(), undefined));
  await eventually(async () => {
    const [line] = await host.call('logRows', 'Notes');
    assert.deepEqual([line?.process, line?.message], ['worker', 'Notes are open']);
  });
});

test('the scheduler wakes its tool, and mentions find its rows', async () => {
  await run(notes, 'remind', { title: 'Pears' });
  // `remind` only plans the call, so the note turns up later and the list is asked for repeatedly.
  await eventually(async () => assert.equal(await run(digest, 'read'), 'Apples and Pears'));
  const mentions = { contractId: mentionsContractId, version: 1 };
  // The search is in lower case and the title is not. Kind and title come from the `mentions`
  // entry of the Notes table.
  const { results } = await run<{ results: MentionResult[] }>(mentions, 'search', { text: 'pear' });
  assert.deepEqual(
    results.map(({ kind, title, packageName }) => [kind, title, packageName]),
    [['jotting', 'Pears', 'Notes']],
  );
});

test('a privileged package finds the tools of the login shell, and none of our secrets', async () => {
  // The profile also prints a line, which must not get into the PATH: the check wants the first
  // entry to be exactly the folder set here.
  writeFileSync(join(host.home, '.profile'), 'echo Welcome; PATH=/from/profile');
  await host.call('install', 'Machine', {
    provides: [machine],
    executionMode: 'privileged',
    providerSource: `registerContractTool('${machine.contractId}', 1, 'describe', () =>
      ({ pid: process.pid, PATH: process.env.PATH, hasKey: 'SECRET_KEY' in process.env }));`,
  });
  const { PATH, hasKey } = await run<{ PATH: string; hasKey: boolean }>(machine, 'describe');
  assert.deepEqual([PATH.split(':')[0], hasKey], ['/from/profile', false]);
});

test('in a group, a broken release leaves the working one, also after a restart', async () => {
  const dataContextId = await host.call('foundGroup', 'Team');
  const contract = providedContract('Versions', ['tell']);
  // `tell` answers with its own version, which shows the release that is running. `more` comes
  // after the registration, so the broken 1.1.0 registers its tool first and throws then.
  const buildOf = (version: string, more = '') => ({
    version,
    provides: [contract],
    providerSource: `registerContractTool('${contract.contractId}', 1, 'tell', () => '${version}');${more}`,
  });
  const tell = () => run(contract, 'tell', {}, dataContextId);
  const packageId = await host.call('install', 'Versions', buildOf('1.0.0'), dataContextId);
  await host.call('release', packageId, buildOf('1.1.0', 'throw Error("Oops")'), dataContextId);
  const state = (await host.call('states', dataContextId))[packageId];
  assert.match(state?.lastError?.message ?? '', /Oops/);
  assert.equal(await tell(), '1.0.0');
  // The same call without the group finds no provider, so the package serves only the store it was
  // installed in.
  await assert.rejects(run(contract, 'tell'), /No contract provider registered/);

  await host.stop();
  // The start has to settle on 1.0.0 again although 1.1.0 is the newer release, and a sound 1.2.0
  // must still be able to take over.
  await startAgain();
  assert.equal(await tell(), '1.0.0');
  await host.call('release', packageId, buildOf('1.2.0'), dataContextId);
  assert.equal(await tell(), '1.2.0');
});

test('an exit stops the packages in good order, and the next start brings them back', async () => {
  // The answer shows that Notes is up before the exit, so its stop hook has something to report.
  await run(notes, 'titles');
  const { pid } = await run<{ pid: number }>(machine, 'describe');
  assert.equal(await host.stop(), 0);
  assert.match(host.output, /Notes are closed/);
  // Signal 0 is not delivered and only asks whether the process exists; ESRCH means that it is
  // gone.
  assert.throws(() => process.kill(pid, 0), { code: 'ESRCH' });

  await startAgain();
  assert.equal(await run(digest, 'read'), 'Apples and Pears');
});

test('a package reaches only the hosts that it has declared', async () => {
  const fetching = (url: string) => run(notes, 'fetch', { url });
  await assert.rejects(fetching('https://127.0.0.1:1/'), /which the package has not declared/);
  const port = await freePort();
  // Nothing listens on the free port, so a refused connection proves that the request passed the
  // check and reached the network.
  await assert.rejects(fetching(`https://localhost:${port}/`), /ECONNREFUSED/);
});
