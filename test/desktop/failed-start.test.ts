// The application as it is started from an icon, where nobody reads its terminal.
import assert from 'node:assert/strict';
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { findBrowser } from '../../server/desktop/browser/command';
import { hostEnvironment, windowEnvironment } from '../support/application';
import { eventually } from '../support/eventually';
import { startDisplay, startNotificationDaemon, startPrivateBus } from '../support/private-desktop';
import { type Program, startProgram } from '../support/program';
import { scratchFolder } from '../support/scratch';

/**
 * All tests share this bus, display and daemon, so each dismisses its notification to let the next
 * one count from zero.
 */
const [bus, display] = await Promise.all([startPrivateBus(), startDisplay()]);
const daemon = await startNotificationDaemon(bus, display);
/**
 * Collects every launch, so that the hook below also stops hosts left running by a failed test.
 */
const hosts: Program[] = [];
after(() => Promise.all(hosts.map((host) => host.stop())));

async function launch(home: string, env: Record<string, string>): Promise<Program> {
  const usual = { ...(await windowEnvironment()), ...(await hostEnvironment()) };
  const desktop = {
    ORVEL_HEADLESS: '',
    DISPLAY: display,
    WAYLAND_DISPLAY: '',
    DBUS_SESSION_BUS_ADDRESS: bus.address,
  };
  // The later spread wins: a test's own env overrides the desktop values, as when the last test
  // sets ORVEL_HEADLESS to 'true'.
  const host = await startProgram('server/main.ts', {
    home,
    env: { ...usual, ...desktop, ...env },
    isShippedBuild: true,
  });
  hosts.push(host);
  return host;
}

test('without a browser each launch is answered by a notification, and by the window once there is one', async () => {
  const home = scratchFolder();
  // Nothing exists at this path until the test links a browser there.
  const env = { ORVEL_BROWSER: join(home, 'browser') };
  const host = await launch(home, env);
  await daemon.untilHeard(/"Orvel runs without its window: install Chromium/);
  await daemon.untilShown(1);
  await daemon.dismiss();

  // The first host is still running, so this launch ends with 0 and the notification appears
  // again.
  assert.equal(await (await launch(home, env)).exited, 0);
  await daemon.untilShown(1);
  await daemon.dismiss();

  symlinkSync(findBrowser(), env.ORVEL_BROWSER);
  assert.equal(await (await launch(home, env)).exited, 0);
  // Looks at the output of the first host: the third launch has ended, and the window is opened by
  // the one that was running all along.
  await eventually(() => assert.match(host.output, /\[Bluetooth\] Handlers initialized/));
  await daemon.untilShown(0);
});

test('a start that fails before anything runs is told by a notification, and ends as a failure', async () => {
  const home = scratchFolder();
  // A plain file stands where the configuration folder should be, so creating anything beneath it
  // fails with ENOTDIR.
  writeFileSync(join(home, 'file'), '');
  const host = await launch(home, { XDG_CONFIG_HOME: join(home, 'file') });
  await daemon.untilHeard(/"Orvel cannot start, since it cannot write to its own folder: ENOTDIR/);
  await daemon.untilShown(1);
  await daemon.dismiss();
  assert.equal(await host.exited, 1);
});

test('a launch beside one that hangs is answered by a notification, and ends as a failure', async (t) => {
  const home = scratchFolder();
  const hanging = await launch(home, { ORVEL_HEADLESS: 'true' });
  // A process frozen by SIGSTOP does not act on gentler signals, while SIGKILL still ends it.
  t.after(() => hanging.stop('SIGKILL'));
  // Frozen only once it is listening, so that the next launch finds a host that is running but
  // silent.
  await eventually(() => assert.match(hanging.output, /Frontend server listening/));
  // Not awaited, because SIGSTOP pauses the process and does not end it.
  void hanging.stop('SIGSTOP');
  const next = await launch(home, {});
  await daemon.untilHeard(/"Orvel is running already, but does not answer/);
  await daemon.untilShown(1);
  await daemon.dismiss();
  assert.equal(await next.exited, 1);
});
