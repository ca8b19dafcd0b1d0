import assert from 'node:assert/strict';
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Keychain } from '../../server/credentials/keychain';
import { eventually } from './eventually';
import { homeEnvironment, scratchFolder } from './scratch';

export class MemoryKeychain implements Keychain {
  readonly secretsByAccount = new Map<string, string>();

  async get(account: string) {
    return this.secretsByAccount.get(account);
  }

  async set(account: string, secret: string) {
    this.secretsByAccount.set(account, secret);
  }

  async delete(account: string) {
    this.secretsByAccount.delete(account);
  }
}

/** The environment of a process that finds no keyring, whatever the developer's desktop has. */
export const NO_KEYRING = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent' };

/**
 * Starts a real, empty, unlocked keyring on a bus of its own, and answers the environment that
 * leads a process to it. Both end with this process.
 */
export async function startKeyring(): Promise<typeof NO_KEYRING> {
  const home = scratchFolder();
  const bus = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(home, 'bus')}` };
  const env = { PATH: process.env.PATH, ...homeEnvironment(home), XDG_RUNTIME_DIR: home, ...bus };
  const ask = async (...args: string[]) =>
    (await promisify(execFile)('dbus-send', ['--session', '--print-reply', ...args], { env }))
      .stdout;
  const busNames = () => ask('--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ListNames');

  const busArgs = ['--session', '--nofork', `--address=${bus.DBUS_SESSION_BUS_ADDRESS}`];
  await endWithUs(spawn('dbus-daemon', busArgs, { env, stdio: 'ignore' }));
  await eventually(busNames);

  const keyringArgs = ['--foreground', '--unlock', '--components=secrets'];
  const keyring = spawn('gnome-keyring-daemon', keyringArgs, {
    env,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  await endWithUs(keyring);
  keyring.stdin.end('password');
  // Asked for too early, the bus would start a second keyring, a locked one.
  await eventually(async () => assert.match(await busNames(), /org\.freedesktop\.secrets/));
  const defaultCollection = () =>
    ask(
      '--dest=org.freedesktop.secrets',
      '/org/freedesktop/secrets',
      'org.freedesktop.Secret.Service.ReadAlias',
      'string:default',
    );
  await eventually(async () => assert.match(await defaultCollection(), /collection/));
  return bus;
}

async function endWithUs(child: ChildProcess): Promise<void> {
  process.prependOnceListener('exit', () => child.kill('SIGKILL'));
  await once(child, 'spawn');
  child.unref();
}
