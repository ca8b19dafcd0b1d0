// Packages from the build tool in real applications: first in a personal store, then in a group
// with a Writer and a Reader. Each test goes on where the one before has ended.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, describe, test } from 'node:test';
import { buildPackage } from '../../orvel-package/build/build-package';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import type { ContractCall, ContractNotification } from '../../sdk/contracts/types';
import { groupMembersContractId, orvelSystemPackageId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openCommandLine } from '../support/command-line';
import { callOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import type { Untyped } from '../support/guest-packages';
import { admitHost, connectHosts, startCliHost } from '../support/orvel-cli';
import { packageFolder } from '../support/package-folder';
import type { PackageHostCommands } from '../support/programs/package-host';
import type { TestBuild } from '../support/stored-packages';
import { workerScriptPath } from '../support/worker-script';

const newIds = () => ({ packageId: newid(), contractId: newid() });
/**
 * The ids are made before the sources, because the source of `DIGEST` contains the contract id of
 * `list`, and both versions of List must share their ids.
 */
const [list, digest, hostile] = [newIds(), newIds(), newIds()];

/**
 * `add` leaves three traces, a row, a variable and an event, and the tests look for each of them.
 * `sneak` writes too but keeps the default Reader level, so a Reader gets past the check on the
 * tool and has to be refused at the table. `version` counts the rows before it answers, so each of
 * its calls also needs a working store.
 */
const LIST = `
  const Items = defineTable({
    name: 'Items',
    primaryKeyName: 'itemId',
    schema: z.object({ itemId: zodPeerId, title: z.string() }),
  });
  const lastTitle = groupVar('lastTitle', { defaultValue: '' });
  const added = defineEvent({ name: 'added', description: '', payloadSchema: z.object({ title: z.string() }) });
  pkg.consumes(SystemGroupMembers);
  pkg.provides(defineContract({
    contractId, version: 1, name: 'List', tables: [Items], events: [added],
    observables: [defineObservable({ name: 'last', description: '', schema: z.string(), writable: true, source: lastTitle })],
    tools: [
      tool('add', async ({ title }, ctx) => {
        await Items(ctx).save({ itemId: newid(), title });
        await writePackageVar(lastTitle, title);
        await added.emit({ title });
      }, { accessLevel: AccessLevel.Writer }),
      tool('sneak', (_, ctx) => Items(ctx).save({ itemId: newid(), title: 'Sneaked in' })),
      tool('titles', async (_, ctx) => (await Items(ctx).list()).map(({ title }) => title).sort()),
      tool('version', async (_, ctx) => (await Items(ctx).count(), version)),
      tool('roles', async (_, ctx) => (await SystemGroupMembers(ctx).tools.getMembers()).members.map(({ role }) => role).sort()),
    ],
  }));`;

/**
 * `read` unwraps the "value" of List's answer and joins the titles, so one row gives 'Apples' and
 * two would give 'Apples and Pears'. `add` is open to Readers here although List asks for a
 * Writer, so a call through Digest tests whether List's own level still holds.
 */
const DIGEST = `
  const List = contractRef('${list.contractId}', 1);
  pkg.consumes(List);
  pkg.provides(defineContract({
    contractId, version: 1, name: 'Digest',
    tools: [
      tool('read', async (_, ctx) => (await List(ctx).tools.titles({})).value.join(' and ')),
      tool('add', (input, ctx) => List(ctx).tools.add(input)),
    ],
  }));`;

/**
 * `loop` blocks its thread and can only be ended from outside, after 100 ms. `flood` keeps adding
 * arrays of 1048576 numbers, about 8 MB each. Its time limit is two minutes so that memory runs
 * out first and the test sees that error rather than a timeout.
 */
const HOSTILE = `
  pkg.provides(defineContract({
    contractId, version: 1, name: 'Hostile',
    tools: [
      tool('reach', () => ['process', 'require', 'fetch'].filter((name) => name in globalThis)),
      tool('loop', () => { for (;;); }, { timeoutMs: 100 }),
      tool('flood', () => { for (const all = []; ; ) all.push(Array(2 ** 20).fill(0.5)); }, { timeoutMs: 120000 }),
    ],
  }));`;

/** `declarations` is the body of `definePackage`. Its tools answer under "value". */
async function build(
  ids: typeof list,
  declarations: string,
  version = '1.0.0',
): Promise<TestBuild> {
  // The declarations are pasted into the callback, so they can use `contractId`, `version` and
  // `tool` as free names. `policy` is spread after the default level and therefore wins: `add`
  // becomes a Writer's tool, while `loop` stays open to Readers and gets a time limit.
  const source = `
    import {
      AccessLevel, contractRef, defineContract, defineEvent, defineObservable, definePackage, defineTable,
      defineTool, groupVar, newid, SystemGroupMembers, writePackageVar, z, zodPeerId,
    } from '@orvel-app/orvel-sdk/define';
    const { packageId, contractId, version } = ${JSON.stringify({ ...ids, version })};
    const tool = (name, run, policy) => defineTool({
      name, usageDescription: '', accessLevel: AccessLevel.Reader, ...policy,
      inputSchema: z.object({ title: z.string().optional() }),
      outputSchema: z.object({ value: z.any() }),
      handler: async (input, ctx) => ({ value: await run(input, ctx) }),
    });
    export default definePackage({ packageId, version }, (pkg) => { ${declarations} });`;
  const folder = packageFolder({ 'src/package.ts': source });
  // Has to finish first, as it writes the bundle that is read next.
  await buildPackage(folder);
  const bundle = readFileSync(join(folder, 'dist/package.bundle.js'), 'utf8');
  return { packageId: ids.packageId, version, bundle };
}

async function startMember() {
  const host = await startCliHost<PackageHostCommands>({
    entry: 'test/support/programs/package-host.ts',
    env: { ORVEL_PUBLIC_DIR: dirname(await workerScriptPath()) },
  });
  const { transport } = await openCommandLine(host.program.home);
  // Gathers the values of all notifications that reach this device, whatever the store, and is not
  // emptied between tests. Each of the two rounds below therefore uses another member.
  const heard: unknown[] = [];
  transport.on(CONTRACT_NOTIFY_CHANNEL, (notification) =>
    heard.push((notification as ContractNotification).value),
  );

  // Binds calls to one store. Without an id they go to the personal store.
  function inStore(dataContextId?: string) {
    // `members` comes last, so a caller can add arguments or a provider and could even replace the
    // store.
    const call = (contractId: string, address: string, members?: Partial<ContractCall>) =>
      transport.emit(
        CONTRACT_REQUEST_CHANNEL,
        callOf({ contractId, version: 1 }, address, { dataContextId, ...members }),
      ) as Promise<Untyped>;
    return {
      call,
      // Takes the answer out of its "value" wrapper. It suits the packages built here, while
      // system tools have to go through `call`.
      run: async ({ contractId }: typeof list, name: string, input = {}) =>
        (await call(contractId, `tool ${name} run`, { args: [input] })).value,
      // Gives undefined for a package that this store does not have yet, so callers read the
      // status with `?.`.
      stateOf: async ({ packageId }: { packageId: string }) =>
        (await host.program.call('states', dataContextId))[packageId],
    };
  }
  return { ...host, heard, inStore };
}

const [founder, writer, reader] = await Promise.all([startMember(), startMember(), startMember()]);
after(() => Promise.all([founder, writer, reader].map(({ program }) => program.stop())));
/**
 * List is built twice from the same source and ids. Only the version differs, and its `version`
 * tool reports it.
 */
const [listBuild, nextListBuild, digestBuild, hostileBuild] = await Promise.all([
  build(list, LIST),
  build(list, LIST, '1.1.0'),
  build(digest, DIGEST),
  build(hostile, HOSTILE),
]);
const groupId = await founder.program.call('foundGroup', 'Team');
await admitHost(founder, groupId, writer, GroupMemberRole.Writer);
await admitHost(founder, groupId, reader, GroupMemberRole.Reader);
await Promise.all([writer, reader].map((member) => connectHosts(member, founder)));

/**
 * `user` is the device that runs and checks the packages, and `roles` is the number of members
 * that it should see there. In the group these are the founder, the Writer and the Reader.
 */
const stores = [
  { name: 'the personal store', storeId: undefined, user: founder, roles: 1 },
  { name: 'a group, on a Writer’s device', storeId: groupId, user: writer, roles: 3 },
];
for (const { name, storeId, user, roles } of stores) {
  const { call, run, stateOf } = user.inStore(storeId);
  // The founder installs in both rounds, because releasing in a group takes an Admin. In the group
  // the package must then travel to the Writer's device, which is why `reaches` keeps asking.
  const install = (packageName: string, built: TestBuild) =>
    founder.program.call('install', packageName, built, storeId);
  const reaches = (ids: typeof list, status: string) =>
    eventually(async () => assert.equal((await stateOf(ids))?.status, status));

  describe(`in ${name}`, () => {
    test('a package waits for its contract, and starts by itself when that appears', async () => {
      // Digest comes first on purpose. The contract it consumes has no provider yet, so it must
      // wait, and nothing but the install of List follows before it is expected to run.
      await install('Digest', digestBuild);
      await reaches(digest, 'waiting');
      await install('List', listBuild);
      await reaches(digest, 'running');
    });

    test('it keeps rows and a variable, emits, and calls a package and the system', async () => {
      // Subscribes before the row is added, so that the event finds a listener.
      await call(list.contractId, 'event added subscribe', { subscriptionId: newid() });
      // Goes through Digest, so that one call covers the way from package to package as well as
      // the row, the variable and the event.
      await run(digest, 'add', { title: 'Apples' });
      assert.equal(await run(digest, 'read'), 'Apples');
      assert.equal(await call(list.contractId, 'observable last get'), 'Apples');
      await eventually(() => assert.deepEqual(user.heard, [{ title: 'Apples' }]));
      assert.equal((await run(list, 'roles')).length, roles);
    });

    test('it is replaced under 64 callers without a failed call', async () => {
      // Each caller asks again and again until it sees the new version. A single rejected call
      // ends its loop and, through `Promise.all` below, fails the test.
      const callers = Array.from({ length: 64 }, () =>
        (async () => {
          while ((await run(list, 'version')) !== '1.1.0');
        })(),
      );
      const release = founder.program.call('release', list.packageId, nextListBuild, storeId);
      await Promise.all([release, ...callers]);
      // The row was saved under 1.0.0 and is read through 1.1.0, so the data must outlive the
      // change of version.
      assert.equal(await run(digest, 'read'), 'Apples');
    });

    test('a hostile package ends alone', async () => {
      await install('Hostile', hostileBuild);
      await reaches(hostile, 'running');
      // The answer lists those of the three names that exist as globals in the package, so an
      // empty list means that it finds none of them.
      assert.deepEqual(await run(hostile, 'reach'), []);
      // After this the package has to be started again, as the next call expects a timeout and not
      // a dead worker.
      await assert.rejects(run(hostile, 'flood'), /ran out of memory/);
      await assert.rejects(run(hostile, 'loop'), /timed out/);
      assert.equal(await run(digest, 'read'), 'Apples');
      await eventually(() => run(hostile, 'reach')); // only a new worker can answer
    });
  });
}

test('a Reader’s device runs the packages, and writes through none of them', async () => {
  const { call, run } = reader.inStore(groupId);
  // The Reader has not been asked before, so the package and its rows may still be on their way.
  await eventually(async () => assert.equal(await run(digest, 'read'), 'Apples'));
  await eventually(async () =>
    assert.equal(await call(list.contractId, 'observable last get'), 'Apples'),
  );
  // Five ways to write: a Writer's tool, the same tool through another package, a tool open to
  // Readers, the table itself and the observable. They are functions so that each starts only when
  // its turn comes and its rejection is awaited at once.
  const writes = [
    () => run(list, 'add', { title: 'Pears' }),
    () => run(digest, 'add', { title: 'Pears' }),
    () => run(list, 'sneak'),
    () => call(list.contractId, 'table Items save', { args: [{ title: 'Pears' }] }),
    () => call(list.contractId, 'observable last set', { args: ['Pears'] }),
  ];
  // Two messages are accepted, because the refusal may come from the access level or from the
  // store.
  for (const write of writes) await assert.rejects(write(), /requires Writer|isn't a Writer/);
  assert.equal(await run(digest, 'read'), 'Apples');
  assert.equal(await call(list.contractId, 'observable last get'), 'Apples');
});

test('a Writer can neither release a version nor select one', async () => {
  const release = await build(list, LIST, '2.0.0');
  await assert.rejects(
    writer.program.call('release', list.packageId, release, groupId),
    /only an Admin can release/,
  );
  // The same build is accepted once it is tagged 'dev', so the refusal above concerns the release
  // and not the upload.
  await writer.program.call('release', list.packageId, { ...release, versionTag: 'dev' }, groupId);
  const selection = { packageId: list.packageId, activePackageVersionId: newid() };
  await assert.rejects(writer.program.call('savePackageRow', selection, groupId), /only an Admin/);
  // Neither attempt has moved the group from the version that the founder released.
  assert.equal(await writer.inStore(groupId).run(list, 'version'), '1.1.0');
});

test('a Writer’s row under the system’s own id takes no contract from anybody', async () => {
  // A marker, saved after the system's row. Once the founder sees it as disabled, the earlier row
  // is taken to have arrived as well.
  const last = { packageId: newid(), disabled: true };
  for (const row of [{ packageId: orvelSystemPackageId, disabled: true }, last]) {
    await writer.program.call('savePackageRow', row, groupId);
  }
  const { call, stateOf } = founder.inStore(groupId);
  await eventually(async () => assert.equal((await stateOf(last))?.status, 'disabled'));
  // Names the system as provider. Had the Writer's row switched it off, this call would find no
  // one to answer.
  const { members } = await call(groupMembersContractId, 'tool getMembers run', {
    providerPackageId: orvelSystemPackageId,
  });
  assert.equal(members.length, 3);
});

// The bytes come from another package that was built properly, so they are a valid bundle. What
// must stop them is that the stored file is already fixed.
test('a Writer cannot put other bytes behind an approved bundle', async () => {
  await assert.rejects(
    writer.program.call('swapBundle', list.packageId, hostileBuild.bundle!, groupId),
    /a file can't change/,
  );
});
