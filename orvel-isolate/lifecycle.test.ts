/*
 * Runs guest packages in worker processes and checks what the host sees while they are installed,
 * replaced, promoted, killed and removed. Each test opens its own isolate through `open`, loads
 * packages into it, and judges by call results, health, console output and whether process ids are
 * still alive. What happens at its own pace is polled with `eventually`, and a `gate` holds a step
 * back until the test lets it go on. The data context, the notes table definition and
 * `process.env` are shared by the tests, so state kept there outlives a single isolate.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import '../sdk';
import { isRetirementOf } from '../sdk/contracts/provider/retired-endpoint-error';
import { TableDefinitions } from '../sdk/data/table-definitions';
import { DEFERRED_PROVIDER_SOURCE, getPackageNetworkPolicy } from '../sdk/package-runtime';
import { createIsolatedPackageTableGateway } from '../sdk/package-runtime/gateways';
import { newid } from '../sdk/util/ids';
import { fieldOf } from '../test/support/contracts';
import { eventually } from '../test/support/eventually';
import { gate } from '../test/support/gate';
import {
  contextTool,
  type GuestPackage,
  type GuestTool,
  guestPackage,
  type Untyped,
  withSource,
} from '../test/support/guest-packages';
import { installOptions, isProcessAlive, openIsolate } from '../test/support/isolate';
import { testUserContext } from '../test/support/user-context';
import type { IsolateOptions } from './factory';

/**
 * One hour. As a limit it keeps a timer from bringing about what a test waits for, so a test that
 * passes shows that something else did.
 */
const NEVER_MS = 3_600_000;

const { userDataContext: dataContext } = await testUserContext({ isSingleton: true });
const notesTable = { name: 'notes', primaryKeyName: 'id', fields: [fieldOf('id', { type: 'id' })] };
/**
 * Prints before it hangs, so a test can wait for "stdout: hanging" and know that the call has
 * reached the worker. The promise never settles, so such a call ends only from outside.
 */
const hang: GuestTool = () => {
  console.log('hanging');
  return new Promise(() => {});
};

async function open(t: TestContext, options?: IsolateOptions) {
  const isolate = await openIsolate(dataContext, options);
  // Runs also when an assertion has thrown, so a failed test leaves no workers running. The
  // disposal test has already disposed its runtime by then, so `dispose` must bear a second call.
  t.after(() => isolate.runtime.dispose());
  return isolate;
}

/**
 * Answers the arguments for `load` as a tuple to spread: the package with the deferred marker as
 * its source, and a loader that yields the real source. `beforeRead` runs at each read. Its result
 * is ignored, but a promise delays the read and a failure makes it fail.
 */
function deferredLoad(loaded: GuestPackage, beforeRead: () => unknown = () => {}) {
  const loadProviderSource = async () => {
    await beforeRead();
    return loaded.artifact.providerSource;
  };
  return [withSource(loaded, DEFERRED_PROVIDER_SOURCE), { loadProviderSource }] as const;
}

test('64 callers lose no call while their package is replaced again and again', async (t) => {
  // With an hour for draining and for stop hooks, an old worker that is gone within the test went
  // because its calls and its hook had finished, not because its time was up.
  const isolate = await open(t, {
    limits: { drainTimeoutMs: NEVER_MS, stopHooksTimeoutMs: NEVER_MS },
  });
  const first = guestPackage({
    tools: {
      work: async (_, ctx) => {
        // Makes the tool wait for the host in the middle of a call, so a replacement can fall into
        // an open call.
        await ctx.callOwnedTable('notes', 'count');
        return (globalThis as Untyped).startedEdition;
      },
    },
    main: (guest: Untyped) => {
      guest.onWorkerStart(async (ctx: Untyped) => {
        await ctx.listOwnedTableRecords('notes');
        // Set only after the hook has had its answer from the host. A call let in before the start
        // hooks are done would answer undefined, and that would show up in `answers`.
        guest.startedEdition = guest.edition;
      });
      guest.onWorkerStop(() => console.log('stopped', guest.edition));
    },
    manifest: { tables: [notesTable] },
  });
  // Puts an assignment before the same source, so `edition(3)` begins with `globalThis.edition =
  // 3;` and differs from the others in nothing else.
  const edition = (number: number) =>
    withSource(first, `globalThis.edition = ${number}; ${first.artifact.providerSource}`);
  const { run } = await isolate.load(edition(0));
  const answers = new Set<unknown>();
  const processIds: (number | undefined)[] = [];
  const callers = Array.from({ length: 64 }, async () => {
    // Each caller goes on until any of them has met edition 5. A single rejected call fails the
    // `Promise.all` below, which is how a lost call would show.
    while (!answers.has(5)) answers.add(await run('work'));
  });
  async function replaceFiveTimes(): Promise<void> {
    for (let number = 0; number < 5; number++) {
      // Edition n must have answered before n + 1 replaces it, or it could be skipped. The process
      // id has to be read before the load, as the health afterwards is that of the successor.
      await eventually(() => assert.ok(answers.has(number)));
      processIds.push(isolate.healthOf(first).processId);
      await isolate.load(edition(number + 1));
    }
  }
  await Promise.all([...callers, replaceFiveTimes()]);
  // A set keeps the order of first insertion, so this also proves that the editions first answered
  // in ascending order. Edition 5 is still running here, so its process id is not collected and no
  // "stopped 5" is expected.
  assert.deepEqual([...answers], [0, 1, 2, 3, 4, 5]);
  await eventually(() => assert.deepEqual(processIds.filter(isProcessAlive), []));
  assert.deepEqual(
    isolate.output.toSorted(),
    [0, 1, 2, 3, 4].map((n) => `stdout: stopped ${n}`),
  );
});

test('a replacement that fails leaves the running version as it was', async (t) => {
  const isolate = await open(t);
  const running = guestPackage({
    tools: { ctx: contextTool },
    manifest: { tables: [notesTable], network: { allowedHosts: ['old.example'] } },
  });
  const stable = { contractLifecycle: 'stable' } as const;
  const draft = { contractLifecycle: 'mutable', versionTag: 'dev' } as const;
  const caller = await isolate.load(running, stable);
  // The health is compared as a whole after each failure, so it is taken only once the start is
  // over. A snapshot with an earlier status would differ later for no fault of the replacement.
  await isolate.runtime.whenStarted(running.packageId);
  const health = isolate.healthOf(running);
  const manifest = {
    tables: [{ ...notesTable, versionNumber: 2 }],
    network: { allowedHosts: ['new.example'] },
  };
  const next = guestPackage({ after: running, tools: { ctx: contextTool }, manifest });
  // Throws at the given check and at no other. With 2, the first check counts down to 1 and
  // passes, the second reaches 0 and throws. Each case needs a fresh object, as the count is used
  // up.
  const overtakenAt = (check: number) => ({
    assertCurrent() {
      if (--check === 0) throw new Error('Package load invalidated');
    },
  });
  // The loads are wrapped in functions so that each begins only when its turn comes, after the
  // state left by the one before has been checked.
  const failures: [() => Promise<unknown>, RegExp][] = [
    [() => isolate.load(withSource(next, 'function (')), /^Error: SyntaxError: /],
    [() => isolate.load(withSource(next, 'throw new Error("at the top")')), /at the top/],
    [() => isolate.load(guestPackage({ after: running, manifest }), draft), /registration failed/],
    [() => isolate.load(next, overtakenAt(2)), /^Error: Package load invalidated$/],
    [() => isolate.load(next, overtakenAt(3)), /^Error: Package load invalidated$/],
    [() => isolate.load(...deferredLoad(next, () => assert.fail('no bundle'))), /no bundle/],
  ];
  for (const [replace, expected] of failures) {
    await assert.rejects(replace, expected);
    assert.deepEqual(await caller.ctx('listOwnedTableRecords', 'notes'), []);
    assert.deepEqual(isolate.healthOf(running), health);
    const policy = getPackageNetworkPolicy(dataContext.dataContextId, running.packageId);
    assert.deepEqual(policy?.allowedHosts, ['old.example']);
  }
});

test('an install that fails leaves nothing behind', async (t) => {
  const isolate = await open(t, { limits: { startTimeoutMs: 300 } });
  // The endless loop blocks the worker's own thread, so nothing inside can report the failure. The
  // host has to notice it by the start limit of 300 ms.
  const looping = withSource(guestPackage(), 'for (;;);');
  await assert.rejects(isolate.load(looping), /The package did not load in 300 ms/);
  assert.equal(isolate.runtime.isInstalled(looping.packageId), false);
  assert.equal(isolate.registry.getDefinition(looping.contractId, 1), undefined);

  const scriptless = await open(t, { workerScriptPath: '/no/such/worker.js' });
  await assert.rejects(scriptless.load(guestPackage()), /ENOENT/);
});

test('uninstalling stops the worker, however it resists, and retires its endpoints', async (t) => {
  const isolate = await open(t, { limits: { drainTimeoutMs: 50, stopHooksTimeoutMs: 50 } });
  const stubborn = guestPackage({
    tools: { hang },
    main: (guest) =>
      guest.onWorkerStop(() => {
        for (;;);
      }),
    manifest: { network: { allowedHosts: ['a.example'] } },
  });
  const caller = await isolate.load(stubborn);
  // The expectation is attached before the uninstall, so the rejection is already handled when it
  // comes. It is awaited only afterwards.
  const openCall = assert.rejects(caller.run('hang'), /The package was stopped/);
  await eventually(() => assert.deepEqual(isolate.output, ['stdout: hanging']));
  const { processId } = isolate.healthOf(stubborn);
  await isolate.runtime.uninstall(stubborn.packageId);
  await openCall;
  assert.equal(isProcessAlive(processId), false);
  assert.equal(isolate.runtime.isInstalled(stubborn.packageId), false);
  assert.equal(getPackageNetworkPolicy(dataContext.dataContextId, stubborn.packageId), undefined);
  // The error must be recognisable as the retirement of this very endpoint, since `send` in
  // outbound/consume.ts resolves the provider anew and tries once more only for such an error.
  await assert.rejects(caller.run('hang'), (error) => isRetirementOf(caller.endpoint, error));
});

test('disposal ends every worker, and an install that is under way', async (t) => {
  const isolate = await open(t);
  const running = guestPackage();
  await (await isolate.load(running)).run('echo');
  const { processId } = isolate.healthOf(running);
  // Not awaited, so that the disposal overtakes the install while it is under way.
  const installing = assert.rejects(isolate.load(guestPackage()), /replaced or removed/);
  await isolate.runtime.dispose();
  await installing;
  assert.equal(isProcessAlive(processId), false);
  await assert.rejects(isolate.load(guestPackage()), /runtime disposed/);
});

test('a promotion freezes the contract, raises the tables and leaves the worker alone', async (t) => {
  const { load, runtime, registry, healthOf } = await open(t);
  const released = guestPackage({ manifest: { tables: [notesTable] } });
  const promoted = guestPackage({
    after: released,
    manifest: { tables: [{ ...notesTable, versionNumber: 2 }] },
    tools: { open: () => 1, own: () => 2, passing: () => 3 },
    toolSettings: {
      own: { suggestedAccessLevel: undefined },
      passing: { suggestedAccessLevel: undefined, authorityPropagation: 'preserve' },
    },
  });
  const { packageId, contractId } = promoted;
  await load(released);
  await (await load(promoted, { versionTag: 'dev' })).run('open');
  const sharedVersion = async () =>
    (await TableDefinitions(dataContext).findOne({ name: `notes_${packageId}` }))?.versionNumber;
  const health = healthOf(promoted);
  assert.equal(registry.getDefinition(contractId, 1)?.devTag, 'dev');
  // The draft already asks for version 2, but the shared table stays at 1 until the contract
  // becomes stable.
  assert.equal(await sharedVersion(), 1);
  await runtime.updateContractLifecycle(packageId, installOptions({ contractLifecycle: 'stable' }));
  assert.equal(await sharedVersion(), 2);
  assert.equal(registry.getDefinition(contractId, 1)?.devTag, undefined);
  assert.deepEqual(healthOf(promoted), health);
  const levelOf = (toolName: string) =>
    runtime.getEffectiveToolLevel({ contractId, version: 1, toolName }, packageId);
  // A tool without settings gets 0. One whose suggested level is undefined gets 100, unless it
  // preserves the authority of its caller, which gives 0 again. An unknown tool has no level at
  // all.
  assert.deepEqual(['open', 'own', 'passing', 'missing'].map(levelOf), [0, 100, 0, undefined]);
});

test('deferred packages start a few at a time, and one that is called does not wait its turn', async (t) => {
  const limits = { backgroundStartDelayMs: 0, backgroundStartsAtOnce: 2 };
  const isolate = await open(t, { limits });
  const packages = Array.from({ length: 4 }, () => guestPackage());
  const { opened, open: letThemRead } = gate();
  const asked: number[] = [];
  for (const [position, each] of packages.entries()) {
    // `push` answers the new length, so the first two readers wait for the gate and hold both
    // background places. Later readers get false and read at once.
    await isolate.load(...deferredLoad(each, () => asked.push(position) <= 2 && opened));
  }
  await eventually(() => assert.deepEqual(asked, [0, 1]));
  assert.equal(await isolate.connect(packages[3]!).run('echo', 'at once'), 'at once');
  // Package 3 has overtaken package 2, which still waits for one of the two places.
  assert.deepEqual(asked, [0, 1, 3]);
  letThemRead();
  await eventually(() =>
    assert.ok(packages.every((each) => isolate.healthOf(each).status === 'running')),
  );
  assert.deepEqual(asked, [0, 1, 3, 2]);
});

test('a start hook that watches a table hears what changed there since the host began', async (t) => {
  const isolate = await open(t);
  const watching = guestPackage({
    tools: { heard: () => (globalThis as Untyped).heard },
    main: (guest: Untyped) => {
      guest.heard = [];
      guest.onWorkerStart((ctx: Untyped) =>
        ctx.watchOwnedTable('notes', ({ dataObject }: Untyped) => guest.heard.push(dataObject.id)),
      );
    },
    manifest: { tables: [notesTable] },
  });
  const { packageId } = watching;
  const { opened, open: letItStart } = gate();
  const caller = await isolate.load(...deferredLoad(watching, () => opened));
  const others = createIsolatedPackageTableGateway(dataContext);
  const table = { ...notesTable, packageId, tableName: notesTable.name };
  await others.register(table);
  const ids = [newid(), newid(), newid()];
  // Both rows are saved while the gate keeps the worker from getting its source, so the hook
  // cannot be watching yet. The third row comes when it does.
  for (const id of ids.slice(0, 2)) await others.save(table, { id });
  letItStart();
  await eventually(async () => assert.deepEqual(await caller.run('heard'), ids.slice(0, 2)));
  await others.save(table, { id: ids[2] });
  await eventually(async () => assert.deepEqual(await caller.run('heard'), ids));
});

test('a bundle that cannot be read fails the calls, until it arrives', async (t) => {
  // The pause before a restart is an hour, so the later success must come from the call itself,
  // which has the bundle read again.
  const isolate = await open(t, { limits: { restartDelaysMs: [NEVER_MS] } });
  const late = guestPackage();
  const message = 'The bundle of Late v1.0.0 is not on this device';
  let hasArrived = false;
  const caller = await isolate.load(
    ...deferredLoad(late, () => hasArrived || Promise.reject(new Error(message))),
  );
  await assert.rejects(caller.run('echo'), { message });
  assert.equal(isolate.healthOf(late).lastWorkerError?.message, message);
  hasArrived = true;
  assert.equal(await caller.run('echo', 1), 1);
  assert.equal(isolate.healthOf(late).lastWorkerError, undefined);
});

test('a package without code needs no process', async (t) => {
  // The script does not exist, so any attempt to start a process would fail.
  const { runtime } = await open(t, { workerScriptPath: '/no/such/worker.js' });
  const { artifact, packageId } = withSource(guestPackage({ manifest: { provides: [] } }), '');
  await runtime.install(artifact, installOptions());
  await runtime.whenStarted(packageId);
  assert.deepEqual(runtime.getPackageHealth(packageId), { status: 'idle' });
});

test('start hooks never hold up the install, and their failure shows in the health', async (t) => {
  const isolate = await open(t, { limits: { startTimeoutMs: NEVER_MS } });
  const waiting = guestPackage({
    main: (guest) => guest.onWorkerStart(() => new Promise(() => {})),
  });
  // The load resolves although the hook never does. The call is left open on purpose, and must
  // still be answered after the package has been replaced by one whose own hook fails.
  const waitingCall = (await isolate.load(waiting)).run('echo', 'handed on');
  assert.equal(isolate.healthOf(waiting).status, 'starting');

  const failing = guestPackage({
    after: waiting,
    main: (guest) =>
      guest.onWorkerStart(async (ctx) => {
        throw new Error(`no key: ${await ctx.getOwnedPersistentVar('user', 'key')}`);
      }),
  });
  await isolate.load(failing);
  await assert.rejects(isolate.runtime.whenStarted(failing.packageId), /no key: null/);
  assert.match(isolate.healthOf(failing).lastWorkerError!.message, /no key: null/);
  assert.equal(await waitingCall, 'handed on');
});

test('a start hook that fails at once is not taken for a source that fails', async (t) => {
  const isolate = await open(t);
  const failing = Array.from({ length: 24 }, (_, at) => {
    const hasty = guestPackage({
      main: (guest) => guest.onWorkerStart(() => Promise.reject(new Error('No start'))),
    });
    const { providerSource } = hasty.artifact;
    // The trailing comment grows from 0 to 460,000 characters, so the hook's failure meets sources
    // of very different size. Each load must resolve all the same.
    return withSource(hasty, `${providerSource}\n//${'x'.repeat(at * 20_000)}`);
  });
  await Promise.all(failing.map((each) => isolate.load(each)));
});

for (const [way, delayMs] of [
  ['at the next call', NEVER_MS],
  ['by itself', 50],
] as const) {
  test(`a worker that dies fails its open calls and restarts ${way}`, async (t) => {
    const isolate = await open(t, { limits: { restartDelaysMs: [delayMs] } });
    const mortal = guestPackage({
      tools: { hang, ctx: contextTool },
      contract: { events: [{ name: 'rang', description: '', payloadFields: [] }] },
      main: (guest, { contractId }) =>
        guest.onWorkerStart((ctx) =>
          ctx.subscribeConsumedEvent(contractId, 1, 'rang', (n) => console.log(n)),
        ),
    });
    const caller = await isolate.load(mortal);
    await caller.follow('event rang');
    const openCall = caller.run('hang');
    await eventually(() => assert.deepEqual(isolate.output, ['stdout: hanging']));
    const healths: string[] = [];
    isolate.runtime.subscribePackageHealth((packageId) => {
      const health = isolate.runtime.getPackageHealth(packageId);
      healths.push(`${health?.status} ${health?.lastWorkerError?.message}`);
    });
    const { processId } = isolate.healthOf(mortal);
    // The first three reach every process of a terminal or a service, and are the host's to act on.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP', 'SIGKILL'])
      process.kill(processId!, signal);
    const message = "The package's worker ended with SIGKILL";
    await assert.rejects(openCall, { message });
    // With the short delay all three changes must come before anything is called. With the long
    // one the call below has to cause the restart, and the same three are expected.
    if (delayMs !== NEVER_MS) await eventually(() => assert.equal(healths.length, 3));

    await caller.ctx('emitContractEvent', mortal.contractId, 1, 'rang', 'again');
    assert.deepEqual(healths, [`down ${message}`, `starting ${message}`, 'running undefined']);
    assert.deepEqual(caller.heard, ['again']);
    // The dead worker's subscription has gone with it.
    const output = ['stdout: hanging', `stderr: ${message}`, 'stdout: again'];
    await eventually(() => assert.deepEqual(isolate.output, output));
  });
}

test('a privileged package has the machine and the given PATH, but none of the host’s secrets', async (t) => {
  Object.assign(process.env, { SECRET_KEY: 'a', USER_ID: 'b', DB_SECRET: 'c', HARMLESS: 'd' });
  const isolate = await open(t, { privilegedEnv: { PATH: Promise.resolve('/given/bin') } });
  const privileged = guestPackage({
    tools: {
      ctx: contextTool,
      shell: (command) =>
        (globalThis as Untyped).require('node:child_process').execSync(command).toString(),
      print: () => {
        console.warn({ a: 1 });
        process.stdout.write('raw\n');
      },
      // The exit waits until the text has been written, and the pending promise keeps the call
      // open, so it fails with the exit code and the last words.
      leave: () =>
        process.stderr.write('last words', () => process.exit(3)) && new Promise(() => {}),
    },
    manifest: { executionMode: 'privileged', tables: [notesTable] },
  });
  const caller = await isolate.load(privileged);
  const environment = await caller.run(
    'shell',
    'echo $PATH $SECRET_KEY $USER_ID $DB_SECRET $HARMLESS',
  );
  // The shell expands the withheld variables to nothing, and `echo` joins the two words that
  // remain with one blank.
  assert.equal(environment, '/given/bin d\n');
  const row = { id: newid() };
  assert.deepEqual(await caller.ctx('saveOwnedTableRecord', 'notes', row), row);
  await caller.run('print');
  await eventually(() =>
    assert.deepEqual(isolate.output.toSorted(), ['stderr: {"a":1}', 'stdout: raw']),
  );
  await assert.rejects(caller.run('leave'), /ended with exit code 3: last words/);
});

test('packages tell days and hours as their user reads them, also after a flight', async (t) => {
  Object.assign(process.env, { TZ: 'Asia/Tehran', LC_ALL: 'de_DE.UTF-8' });
  const isolate = await open(t);
  const tell: GuestTool = () => {
    const format = new Intl.DateTimeFormat(undefined, { dateStyle: 'short', timeStyle: 'short' });
    return `${format.format(0)}, ${new Date(0).getHours()}`;
  };
  const callers = await Promise.all(
    (['sandbox', 'privileged'] as const).map((executionMode) =>
      isolate.load(guestPackage({ tools: { tell }, manifest: { executionMode } })),
    ),
  );
  const told = () => Promise.all(callers.map((caller) => caller.run('tell')));
  // Time 0 is midnight UTC, which is 03:30 in Tehran and 09:00 in Tokyo. The workers are not
  // loaded again after the change, so it must reach them while they run.
  assert.deepEqual(await told(), Array(2).fill('01.01.70, 03:30, 3'));
  process.env.TZ = 'Asia/Tokyo';
  await eventually(async () => assert.deepEqual(await told(), Array(2).fill('01.01.70, 09:00, 9')));
});
