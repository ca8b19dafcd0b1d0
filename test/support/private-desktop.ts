import assert from 'node:assert/strict';
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { eventually } from './eventually';
import { homeEnvironment, scratchFolder } from './scratch';

const signalsByChild = new Map<ChildProcess, NodeJS.Signals>();
process.prependOnceListener('exit', () => {
  for (const [child, signal] of signalsByChild) child.kill(signal);
});

/** A real message bus with nobody on it yet. It ends with this process, as does all started on it. */
export async function startPrivateBus() {
  const home = scratchFolder();
  const address = `unix:path=${join(home, 'bus')}`;
  const env = {
    PATH: process.env.PATH,
    ...homeEnvironment(home),
    XDG_RUNTIME_DIR: home,
    DBUS_SESSION_BUS_ADDRESS: address,
  };
  const run = async (program: string, ...args: string[]) =>
    (await promisify(execFile)(program, args, { env })).stdout;
  const ask = (...args: string[]) => run('dbus-send', '--session', '--print-reply', ...args);
  const names = () => ask('--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ListNames');

  const args = ['--session', '--nofork', `--address=${address}`];
  await endWithUs(spawn('dbus-daemon', args, { env, stdio: 'ignore' }));
  await eventually(names);
  return {
    address,
    env,
    run,
    ask,
    /** Waits until a service has taken the name. */
    untilServed: (name: string) =>
      eventually(async () => assert.ok((await names()).includes(name))),
  };
}

export type PrivateBus = Awaited<ReturnType<typeof startPrivateBus>>;

/** A real X server without a screen. Answers its `DISPLAY`. */
export async function startDisplay(): Promise<string> {
  // Left to itself, it may take the number of one that is just clearing its socket away.
  const display = `:${1000 + (process.pid % 50_000)}`;
  const args = [display, '-displayfd', '1', '-nolisten', 'tcp', '-screen', '0', '1280x800x24'];
  args.push('-noreset'); // or it turns clients away for a moment whenever the last one has gone
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'pipe', 'ignore'] });
  await endWithUs(server, 'SIGTERM'); // so that it clears its socket away
  const [number] = await once(server.stdout, 'data');
  Object(server.stdout).unref();
  return `:${String(number).trim()}`;
}

/** A real notification daemon, with a user's hands and eyes at it. */
export async function startNotificationDaemon(bus: PrivateBus, display: string) {
  const env = { ...bus.env, DISPLAY: display };
  await endWithUs(spawn('dunst', [], { env, stdio: 'ignore' }));
  await bus.untilServed('org.freedesktop.Notifications');
  const monitor = spawn('dbus-monitor', ['--session'], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  await endWithUs(monitor);
  let traffic = '';
  monitor.stdout.setEncoding('utf8').on('data', (text) => {
    traffic += text;
  });
  await once(monitor.stdout, 'data');
  Object(monitor.stdout).unref();
  return {
    untilShown: (count: number) =>
      eventually(async () => {
        assert.equal(Number(await bus.run('dunstctl', 'count', 'displayed')), count);
      }),
    /** Waits for a message on the bus, written as `dbus-monitor` does but on one line. */
    untilHeard: (pattern: RegExp) =>
      eventually(() => assert.match(traffic.replace(/\s+/g, ' '), pattern)),
    click: () => bus.run('dunstctl', 'action'),
    dismiss: () => bus.run('dunstctl', 'close'),
  };
}

export async function endWithUs(
  child: ChildProcess,
  signal: NodeJS.Signals = 'SIGKILL',
): Promise<void> {
  signalsByChild.set(child, signal);
  await once(child, 'spawn');
  child.unref();
}
