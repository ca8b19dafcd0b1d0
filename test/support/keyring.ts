import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import type { Keychain } from '../../server/credentials/keychain';
import { eventually } from './eventually';
import { endWithUs, startPrivateBus } from './private-desktop';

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
  const { address, env, ask, untilServed } = await startPrivateBus();
  const keyringArgs = ['--foreground', '--unlock', '--components=secrets'];
  const keyring = spawn('gnome-keyring-daemon', keyringArgs, {
    env,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  await endWithUs(keyring);
  keyring.stdin.end('password');
  // Asked for too early, the bus would start a second keyring, a locked one.
  await untilServed('org.freedesktop.secrets');
  const defaultCollection = () =>
    ask(
      '--dest=org.freedesktop.secrets',
      '/org/freedesktop/secrets',
      'org.freedesktop.Secret.Service.ReadAlias',
      'string:default',
    );
  await eventually(async () => assert.match(await defaultCollection(), /collection/));
  return { DBUS_SESSION_BUS_ADDRESS: address };
}
