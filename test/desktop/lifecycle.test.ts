/*
 * Runs the desktop host as a real program and checks how it starts, shares a home folder with
 * other launches, and ends. The tests drive it through call, then wait for its exit code and look
 * at its output, its files and its browser's process. Several hand the home of one host to the
 * next, so that both meet the same lock. startHost is used where a page must load, launchHost
 * where none may come.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../support/eventually';
import { type Host, launchHost, startHost, untilPageSays } from './start-host';

/**
 * Both ways of being gone end in a throw: the read fails once the entry has vanished, and the
 * inner assertion fails on a line such as "4711 (name) Z 1". For "4711 (name) S 1" nothing throws,
 * so the outer assertion fails and eventually tries again.
 */
function untilEnded(processId: number): Promise<void> {
  // Where nothing reaps orphans, an ended process stays listed as a zombie.
  const state = () => readFileSync(`/proc/${processId}/stat`, 'utf8');
  return eventually(() => assert.throws(() => assert.doesNotMatch(state(), /\) Z /)));
}

test('links reach the one window in order, however late its page listens', async () => {
  const first = await startHost({ args: ['orvel://cold'] });
  await first.call('minimize');
  // This launch hands its link over and exits with 0, so startHost, which waits for a loaded page,
  // would not fit.
  const second = await launchHost({ home: first.home, args: ['--flag', 'orvel://warm'] });
  assert.equal(await second.exited, 0);
  await eventually(async () => assert.notEqual(await first.call('windowState'), 'minimized'));

  // The listener comes only after both links were sent, so they have to be kept until now. The
  // undeclared links becomes a global that later scripts can read.
  await first.call(
    'run',
    'links = []; hostChannel.on("orvel-open-url", (_, url) => links.push(url))',
  );
  await untilPageSays(first, 'links', ['orvel://cold', 'orvel://warm']);
  await eventually(() => {
    const entry = readFileSync(join(first.home, '.local/share/applications/orvel.desktop'), 'utf8');
    assert.match(entry, /^Exec=.*host\.js"? %u$/m);
  });

  // With another DB_NAME the same home holds two running hosts: this one loads its own page while
  // the first is still up.
  const beside = await startHost({ home: first.home, env: { DB_NAME: 'second' } });
  assert.equal(await beside.stop(), 0);
});

test('after a kill the browser ends by itself, and the next start has lock and window', async () => {
  const killed = await startHost();
  // The id has to be fetched before the kill, as a dead host answers no calls.
  const browserId = await killed.call('processId', 'browser');
  await killed.stop('SIGKILL');
  const next = await startHost({ home: killed.home });
  await untilEnded(browserId);
  assert.equal(await next.stop(), 0);
});

/**
 * Leaves the secret key on the clipboard and proves it, since a later check for an empty clipboard
 * would otherwise pass without any clearing.
 */
async function copySecretKey(host: Host): Promise<void> {
  for (const name of ['File', 'Copy Secret Key', 'Copy to Clipboard', 'OK']) {
    await host.call('click', name);
  }
  assert.equal(await host.call('readClipboard'), 'the secret key');
}

test('closing the window quits, and the clipboard can still be reached on the way out', async () => {
  const host = await startHost({ env: { TELL_CLIPBOARD_AT_EXIT: 'true' } });
  await host.call('closeWindow');
  assert.equal(await host.exited, 0);
  assert.match(host.output, /Left behind/);
});

/**
 * The shortcut may end the host before it answers the call, so that failure is dropped; the exit
 * code is checked afterwards in each case.
 */
const exits: Record<string, (host: Host) => Promise<unknown>> = {
  'the shortcut of Quit': (host) => host.call('press', 'Ctrl+q').catch(() => {}),
  'an interrupt': (host) => host.stop('SIGINT'),
  'the closing of its terminal': (host) => host.stop('SIGHUP'),
};
for (const [name, exit] of Object.entries(exits)) {
  test(`${name} is held back until a copied secret key is cleared`, async () => {
    const host = await startHost({ env: { TELL_CLIPBOARD_AT_EXIT: 'true' } });
    const browserId = await host.call('processId', 'browser');
    await copySecretKey(host);
    await exit(host);
    assert.equal(await host.exited, 0);
    assert.match(host.output, /Left behind: ""/);
    await untilEnded(browserId);
  });
}

test('a restart finds the lock free, and does not open its link again', async () => {
  const host = await startHost({ args: ['--flag', 'orvel://invite'] });
  await host.call('restart');
  assert.equal(await host.exited, 0);
  // A file that is not there yet makes the read throw, which is retried like a wrong content.
  await eventually(() =>
    assert.equal(readFileSync(join(host.home, 'relaunch'), 'utf8'), '["--flag"]'),
  );
});

test('a launch during the exit waits for its end, and then starts', async () => {
  const leaving = await startHost();
  await leaving.call('lingerAtExit', 2000);
  // Not awaited, so that the next launch falls into the lingering exit.
  const exited = leaving.stop();
  const socket = join(leaving.home, '.config/Orvel/instance.sock');
  await eventually(() => assert.equal(existsSync(socket), false));
  const next = await startHost({ home: leaving.home });
  assert.deepEqual([await exited, await next.stop()], [0, 0]);
});

/**
 * Each reason is the end of the expected sentence. The program called false exits with 1 at once,
 * hence the exit code in the last one.
 */
const withoutWindow: [string, Record<string, string>][] = [
  ['there is no display to show it on', { ORVEL_HEADLESS: '', DISPLAY: '', WAYLAND_DISPLAY: '' }],
  [
    'there is no display to show it on',
    { ORVEL_HEADLESS: '', DISPLAY: 'unix:4711', WAYLAND_DISPLAY: '' },
  ],
  ['install Chromium, Chrome or Edge, or name one in ORVEL_BROWSER', { ORVEL_BROWSER: 'missing' }],
  ['the browser stopped while starting (exit code 1)', { ORVEL_BROWSER: 'false' }],
];
test('without a window the host says why in one sentence, and goes on', async () => {
  for (const [reason, env] of withoutWindow) {
    const host = await launchHost({ env });
    assert.equal(await host.call('isDbAccessEnabled'), false);
    assert.equal(await host.stop(), 0);
    // The pattern returns each output line that has "window" in it, so a second such line would
    // fail the test too.
    assert.deepEqual(host.output.match(/.*window.*/g), [
      `Orvel runs without its window: ${reason}.`,
    ]);
  }
});

test('uncaught failures are logged, ever more rarely, and end nothing', async () => {
  const host = await launchHost({ env: { ORVEL_BROWSER: 'missing' } });
  await host.call('throwUncaught', 250);
  await eventually(() => assert.match(host.output, /rejection in the main process: refused/));
  assert.equal(await host.stop(), 0);
  // The first log has no count and matches as ":". Of the 250 failures, the first five are logged
  // one by one, then only the 100th and the 200th.
  assert.deepEqual(
    host.output.match(/(?<=\[ProcessHealth\] Uncaught exception in the main process).*?:/g),
    [':', ...[2, 3, 4, 5, 100, 200].map((count) => ` (${count} times):`)],
  );
});
