/*
 * Runs the same checks of storing, replacing and deleting against a keychain in memory and the
 * system's own, then tries the latter with a keyring that is killed and with none at all. Each use
 * of the system's keychain goes through a child process that forwards the three calls, so a second
 * use shows what outlives the first.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { MemoryKeychain, NO_KEYRING, startKeyring } from '../../test/support/keyring';
import { startProgram } from '../../test/support/program';
import type { KeychainCommands } from '../../test/support/programs/keychain-holder';
import type { Keychain } from './keychain';

/** In a process of its own, since the library keeps the first bus that it is led to. */
async function withSystemKeychain(
  env: Record<string, string>,
  use: (keychain: Keychain) => Promise<void>,
): Promise<void> {
  const holder = await startProgram<KeychainCommands>('test/support/programs/keychain-holder.ts', {
    env,
  });
  try {
    await use({
      get: (account) => holder.call('get', account),
      set: (account, secret) => holder.call('set', account, secret),
      delete: (account) => holder.call('delete', account),
    });
  } finally {
    // Runs when an assertion in `use` fails too, so that a failed test does not leave its holder
    // behind.
    await holder.stop();
  }
}

/**
 * Quotes, a line break, characters beyond ASCII and a length of over 4000 would each show a secret
 * that is cut or wrongly encoded.
 */
const LONG_SECRET = `{"name":"Zoë 🔑"}\n${'x'.repeat(4000)}`;

/**
 * Needs a keychain without 'Orvel Key', and leaves 'Orvel Key 2' behind, which the next process
 * looks for.
 */
async function assertKeepsSecrets(keychain: Keychain): Promise<void> {
  assert.equal(await keychain.get('Orvel Key'), undefined);
  // Deleting what is not there must succeed.
  await keychain.delete('Orvel Key');
  await keychain.set('Orvel Key', 'first');
  await keychain.set('Orvel Key 2', LONG_SECRET);
  await keychain.set('Orvel Key', 'second');
  assert.equal(await keychain.get('Orvel Key'), 'second');
  await keychain.delete('Orvel Key');
  assert.equal(await keychain.get('Orvel Key'), undefined);
  assert.equal(await keychain.get('Orvel Key 2'), LONG_SECRET);
}

test('the keychain in memory keeps, replaces and deletes secrets', () =>
  assertKeepsSecrets(new MemoryKeychain()));

test("the system's keychain does the same, and the next process finds them", async () => {
  const keyring = await startKeyring();
  await withSystemKeychain(keyring, assertKeepsSecrets);
  await withSystemKeychain(keyring, async (keychain) => {
    assert.equal(await keychain.get('Orvel Key 2'), LONG_SECRET);
  });
});

test('a keyring that crashes is asked again', async () => {
  const keyring = await startKeyring();
  const findProcess = ['--session', '--print-reply', '--dest=org.freedesktop.DBus', '/'].concat(
    'org.freedesktop.DBus.GetConnectionUnixProcessID',
    'string:org.freedesktop.secrets',
  );
  await withSystemKeychain(keyring, async (keychain) => {
    await keychain.set('Orvel Key', 'kept');
    for (let round = 0; round < 10; round++) {
      const env = { ...process.env, ...keyring };
      // Asked anew in each round, since a restarted keyring has another process id.
      const found = execFileSync('dbus-send', findProcess, { env, encoding: 'utf8' });
      // Begun but not awaited, so that the signal comes while four reads are pending. The set
      // below folds their equal answers into one.
      const answers = Promise.all([1, 2, 3, 4].map(() => keychain.get('Orvel Key')));
      process.kill(Number(/uint32 (\d+)/.exec(found)?.[1]), 'SIGTRAP');
      assert.deepEqual(new Set(await answers), new Set(['kept']));
    }
  });
});

test('without a keyring every operation fails, and nothing is kept elsewhere', () =>
  withSystemKeychain(NO_KEYRING, async (keychain) => {
    for (const attempt of [
      () => keychain.set('Orvel Key', 'secret'),
      () => keychain.get('Orvel Key'),
      () => keychain.delete('Orvel Key'),
    ]) {
      await assert.rejects(attempt, /keeps your keys in the system's keychain, and finds none/);
    }
  }));
