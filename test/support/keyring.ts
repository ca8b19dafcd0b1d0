import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Keychain } from '../../server/credentials/keychain';
import { eventually } from './eventually';
import { startPrivateBus } from './private-desktop';
import { scratchFolder } from './scratch';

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
 * Starts a real, unlocked keyring on a bus of its own, and answers the environment that leads a process to it. Both end
 * with this process. The keyring is empty, unless its folder has what an earlier one has kept there.
 */
export async function startKeyring(folder = scratchFolder()): Promise<typeof NO_KEYRING> {
  const { address, env, ask } = await startPrivateBus();
  const dataFolder = join(env.XDG_RUNTIME_DIR, '.local', 'share');
  for (const each of [folder, dataFolder]) mkdirSync(each, { recursive: true });
  symlinkSync(folder, join(dataFolder, 'keyrings'));
  // A keyring crashes when a program is killed that was just opening a session with it, and tests kill programs.
  // The system's own service would then start one that is locked.
  const services = join(env.XDG_RUNTIME_DIR, 'dbus-1', 'services');
  mkdirSync(services, { recursive: true });
  writeFileSync(join(services, 'org.freedesktop.secrets.service'), KEYRING_SERVICE);
  await ask('--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ReloadConfig');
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

const KEYRING_SERVICE = `[D-BUS Service]
Name=org.freedesktop.secrets
Exec=/bin/sh -c "printf password | gnome-keyring-daemon --foreground --unlock --components=secrets"
`;
