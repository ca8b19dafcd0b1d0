/*
 * Drives the update controller from start to exit with a fake update client, a fake application
 * and a mocked clock. The fakes write what they are asked to do into one list of steps, and most
 * assertions compare that list, joined by commas, after some time has been let pass. Replacing the
 * callbacks of the fake feed holds a check or a download open or makes it fail. The two tables run
 * the same scenario over many settings, once for "Update & restart" and once for a plain quit.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { type TestContext, test } from 'node:test';
import { deferred } from '../../sdk/util/deferred';
import { nextTurn } from '../../sdk/util/timers';
import { callOf } from '../../test/support/contracts';
import { AppUpdateController } from './controller';
import { createAppUpdatesResolution } from './provider';
import type { AppUpdateControllerDeps, UpdateClient, UpdateClientEvents } from './types';

const MINUTE_MS = 60_000;
const never = () => new Promise<never>(() => {});

/** A controller at version 1.0.0 under a fake clock. `steps` tells what it has made others do. */
function setUp(t: TestContext, overrides: Partial<AppUpdateControllerDeps> = {}) {
  // The clock starts at 60,000 ms and not at 0, because the time of the last published progress
  // starts at 0: the first report must already lie more than 500 ms after it. The mock must be on
  // before the controller is built, which picks up `Date.now` in its constructor.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: MINUTE_MS });
  const steps: string[] = [];
  const logs: string[] = [];
  const feed = {
    version: '1.1.0',
    stages: true,
    // The fake client awaits these two before it reports a result, so a test can swap in a promise
    // that it settles itself.
    checked: async () => {},
    downloaded: async () => {},
  };
  const nativeUpdater = new EventEmitter<{ staged: [] }>();
  const updater: UpdateClient = Object.assign(new EventEmitter<UpdateClientEvents>(), {
    autoDownload: true,
    autoInstallOnQuit: true,
    async check() {
      steps.push('check');
      updater.emit('checking');
      await feed.checked();
      updater.emit(feed.version === '1.0.0' ? 'nothingNewer' : 'found', feed.version);
    },
    async download() {
      // Tells the two uses of a download apart. The flag starts as true here, so a first fetch
      // recorded as 'download' also proves that the controller has turned it off.
      steps.push(updater.autoInstallOnQuit ? 'stage' : 'download');
      await feed.downloaded();
      updater.emit('downloaded', { version: feed.version, file: '/update' });
      if (updater.autoInstallOnQuit && feed.stages) nativeUpdater.emit('staged');
    },
    quitAndInstall: ({ runAfter }: { runAfter: boolean }) =>
      void steps.push(runAfter ? 'install and run' : 'install'),
  });
  const log = (line: string) => void logs.push(line);
  const controller = new AppUpdateController({
    updater,
    nativeUpdater,
    app: {
      version: '1.0.0',
      relaunchAfterExit: (path) => steps.push(path ? `relaunch ${path}` : 'relaunch'),
      quit: () => steps.push('quit'),
      exit: (code) => steps.push(`exit ${code}`),
      hide: () => steps.push('hide'),
      removeAllListeners: () => {},
    },
    platform: 'win32',
    supported: true,
    shutdownForRestart: async () => void steps.push('stop'),
    readInstallOnRestart: async () => true,
    logger: { log, warn: log, error: log },
    random: () => 0.5,
    // The path '/update' is made up, so the default look at the disk would make installs fail.
    fileExists: () => true,
    ...overrides,
  });
  /** Lets that much time pass, and answers the steps since the last call. */
  async function pass(ms = 0): Promise<string> {
    // Two turns let promise chains that are already under way settle before the clock moves.
    await nextTurn().then(nextTurn);
    // Time passes in slices of at most 30 s with a turn after each, so that a timer's follow-up
    // work can set the next timer at about the right moment. 45 s would be a tick of 30,000 and
    // one of 15,000.
    for (let left = ms; left > 0; left -= MINUTE_MS / 2) {
      t.mock.timers.tick(Math.min(left, MINUTE_MS / 2));
      await nextTurn();
    }
    return steps.splice(0).join(', ');
  }
  return { controller, updater, feed, logs, pass, status: controller.status };
}

test('a newer version is downloaded once, with its progress told twice a second at most', async (t) => {
  const { controller, updater, feed, pass, status } = setUp(t);
  const download = deferred();
  feed.downloaded = () => download.promise;
  controller.start();
  assert.equal(await pass(), 'check, download');
  const percents: unknown[] = [];
  status.subscribe(({ downloadPercent }) => percents.push(downloadPercent));
  // -3 is published as 0. The 50 follows in the same millisecond, so it is stored but not
  // published.
  for (const percent of [-3, 50]) updater.emit('progress', percent);
  await controller.checkForUpdates();
  assert.equal(await pass(500), '');
  // Exactly 500 ms after the 0 was published, which is enough: 100.4 is rounded to 100 and goes
  // out. The last entry is undefined because the status has no percentage once the download is
  // ready.
  updater.emit('progress', 100.4);
  download.resolve();
  await pass();
  assert.deepEqual(percents, [0, 100, undefined]);

  controller.applySettings({ installOnRestart: true });
  // The daily check finds 1.1.0 again, which is already at hand, so no second download follows.
  // The error after it is shown but does not take the download away.
  assert.equal(await pass(24 * 60 * MINUTE_MS), 'check');
  updater.emit('error', 'offline');
  const { state, downloadedVersion, installOnQuitArmed, error } = status();
  assert.deepEqual(
    [state, downloadedVersion, installOnQuitArmed, error],
    ['downloaded', '1.1.0', true, 'offline'],
  );
  feed.version = '1.2.0';
  await controller.checkForUpdates();
  assert.equal(await pass(), 'check, download');
});

test('a slow check lets its caller go after 30 s, and is published when it ends', async (t) => {
  const { controller, feed, pass, status } = setUp(t);
  const answer = deferred();
  Object.assign(feed, { version: '1.0.0', checked: () => answer.promise });
  // The two callers share one check, yet each waits on its own limit. Both are let go with the
  // state 'checking', while the check stays open until the answer comes.
  const checks = Promise.all([controller.checkForUpdates(), controller.checkForUpdates()]);
  assert.equal(await pass(30_000), 'check');
  assert.deepEqual(
    (await checks).map(({ state }) => state),
    ['checking', 'checking'],
  );
  answer.resolve();
  await pass();
  assert.equal(status().state, 'up-to-date');
});

type Case = [
  name: string,
  deps: Partial<AppUpdateControllerDeps>,
  feed: object,
  steps: string,
  state: string,
];

/**
 * In each row, the steps are those after two requests in a row, so a step listed once also shows
 * that the second request did not repeat it.
 */
const restartCases: Case[] = [
  [
    'installs after the runtimes have stopped',
    {},
    {},
    'check, download, stop, install and run',
    'installing',
  ],
  [
    'only restarts without an update',
    {},
    { version: '1.0.0' },
    'check, stop, relaunch, quit',
    'restarting',
  ],
  [
    'only restarts a build without updates',
    { supported: false },
    {},
    'stop, relaunch, quit',
    'restarting',
  ],
  [
    'stops nothing when the file has gone',
    { fileExists: () => false },
    {},
    'check, download',
    'error',
  ],
  [
    'stops nothing when the download fails',
    {},
    { downloaded: () => nextTurn().then(() => Promise.reject('full')) },
    'check, download',
    'error',
  ],
  [
    'relaunches an AppImage itself',
    { appImagePath: '/a' },
    {},
    'check, download, stop, install, relaunch /a',
    'installing',
  ],
  [
    'has macOS stage first',
    { platform: 'darwin' },
    {},
    'check, download, stage, stop, install and run',
    'installing',
  ],
];
for (const [name, deps, feedChanges, steps, state] of restartCases) {
  test(`Update & restart ${name}`, async (t) => {
    const { controller, feed, pass, status } = setUp(t, deps);
    Object.assign(feed, feedChanges);
    const actions = [
      controller.installUpdateAndRestart().action,
      controller.installUpdateAndRestart().action,
    ];
    // The second call joins the first. With updates supported both answer 'checking', as nothing
    // has been downloaded yet; without them both answer 'restarting'.
    assert.equal(actions[0], actions[1]);
    assert.deepEqual([await pass(), status().state], [steps, state]);
  });
}

const mac = { platform: 'darwin' } as const;
/**
 * These start with a finished download. Where the stop is replaced by one that fails, no 'stop' is
 * recorded, so the row expects 'install' alone.
 */
const exitCases: Case[] = [
  ['installs what is downloaded', {}, {}, 'stop, install', 'installing'],
  [
    'heeds the stored setting',
    { readInstallOnRestart: async () => false },
    {},
    'stop, quit',
    'downloaded',
  ],
  [
    'does not install when the setting cannot be read',
    { readInstallOnRestart: never },
    {},
    'stop, quit',
    'downloaded',
  ],
  ['does not install a file that has gone', { fileExists: () => false }, {}, 'stop, quit', 'error'],
  [
    'goes on past a failed stop',
    { shutdownForRestart: () => Promise.reject('stuck') },
    {},
    'install',
    'installing',
  ],
  ['leaves a staged update to macOS', mac, {}, 'stop, hide, stage, quit', 'installing'],
];
for (const [name, deps, feedChanges, steps, state] of exitCases) {
  test(`a quit ${name}`, async (t) => {
    const { controller, feed, pass, status } = setUp(t, deps);
    await controller.checkForUpdates();
    await pass();
    Object.assign(feed, feedChanges);
    void controller.handleExit({ relaunch: false });
    // The first call decides: no row expects a relaunch, although this one asks for it.
    void controller.handleExit({ relaunch: true });
    // Five seconds are as long as the controller waits for the stored setting, so the read that
    // never answers has timed out by then.
    assert.deepEqual([await pass(5000), status().state], [steps, state]);
  });
}

test('on macOS a quit gives staging two minutes, and an install keeps the download when it takes five', async (t) => {
  const { controller, feed, pass, status } = setUp(t, mac);
  feed.stages = false;
  controller.installUpdateAndRestart();
  // Nothing is stopped while staging is awaited, so the application is still usable when the five
  // minutes are over.
  assert.equal(await pass(5 * MINUTE_MS), 'check, download, stage');
  assert.deepEqual(
    [status().state, status().error],
    ['downloaded', 'Timed out waiting for macOS to stage the update'],
  );
  void controller.handleExit({ relaunch: true });
  // The earlier timeout does not block a second try: 'stage' is recorded again, and after two more
  // minutes the application restarts without the update.
  assert.equal(await pass(2 * MINUTE_MS), 'stop, hide, stage, relaunch, quit');
});

test('a quit overtakes an install that waits for its download, but not one that has begun', async (t) => {
  const waiting = setUp(t);
  const download = deferred();
  waiting.feed.downloaded = () => download.promise;
  waiting.controller.installUpdateAndRestart();
  await waiting.pass();
  await waiting.controller.handleExit({ relaunch: false });
  // The download ends only after the quit. The waiting install then wakes, sees that an exit is
  // under way and adds no step.
  download.resolve();
  assert.equal(await waiting.pass(), 'stop, quit');

  // The mocked timers cannot be enabled twice in a row, and `setUp` enables them.
  t.mock.timers.reset();
  const begun = setUp(t);
  begun.controller.installUpdateAndRestart();
  await begun.pass();
  await begun.controller.handleExit({ relaunch: false });
  assert.equal(await begun.pass(), '');
});

for (const failure of ['an error', 'a hang']) {
  test(`${failure} of the installer brings the current version back, once`, async (t) => {
    const { controller, updater, pass } = setUp(t);
    controller.installUpdateAndRestart();
    await pass();
    if (failure === 'an error') updater.emit('error', new Error('refused'));
    // A hang is still tolerated at 29,999 ms and ended in the next minute. After an error the
    // second entry is empty, so the time limit does not bring the application back again.
    const steps = [await pass(29_999), await pass(MINUTE_MS)];
    assert.deepEqual(
      steps,
      failure === 'an error' ? ['relaunch, exit 0', ''] : ['', 'relaunch, exit 0'],
    );
  });
}

test('an announced version is looked for ever less often, for a day or until the feed has it', async (t) => {
  const { controller, feed, logs, pass } = setUp(t);
  feed.version = '1.0.0';
  // An incomplete number, a prerelease, the running version and an older one: none of them leads
  // to a check.
  for (const version of ['1.2', '1.2.3-beta', '1.0.0', '0.9.0'])
    controller.onServicesVersion(version);
  assert.equal(await pass(MINUTE_MS), '');
  controller.onServicesVersion('1.1.0');
  // Minutes from one check to the next. The wait doubles from 5 to 40 and then stays at 60, and
  // hearing the same version again neither resets nor shortens it.
  for (const minutes of [0.5, 5, 10, 20, 40, 60, 60]) {
    controller.onServicesVersion('1.1.0');
    assert.deepEqual([await pass(minutes * MINUTE_MS - 1), await pass(1)], ['', 'check']);
  }
  await pass(24 * 60 * MINUTE_MS);
  assert.equal(logs.filter((line) => line.includes('never offered')).length, 1);

  feed.version = '1.2.0';
  // Having given up on 1.1.0 does not keep a later version from being looked for.
  controller.onServicesVersion('1.2.0');
  assert.equal(await pass(60 * MINUTE_MS), 'check, download');
});

test('another device may update this one only when that is allowed and needs no password', async (t) => {
  const { controller } = setUp(t, { installNeedsElevation: true });
  const { tools, permissionCheck, ...contract } = createAppUpdatesResolution(controller);
  const install = (context: object) => () =>
    tools!.installUpdateAndRestart!.toolFn({}, { incomingCallContext: {}, ...context });
  const fromAfar = install({ incomingCallContext: { callerDeviceId: 'other' } });
  assert.throws(fromAfar, /does not allow other devices/);
  controller.applySettings({ remoteRestartAllowed: true });
  // The permission alone is not enough: with it granted, the refusal is now about the password.
  assert.throws(fromAfar, /needs an administrator password/);
  assert.throws(
    () =>
      permissionCheck!(callOf(contract, 'tool installUpdateAndRestart run'), {
        callerPackageId: 'p',
      }),
    /Permission denied: packages cannot call install/,
  );
  // Without a calling device the request counts as local, and neither rule applies.
  assert.doesNotThrow(install({}));
});
