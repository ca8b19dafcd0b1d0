// The application as it is started, on a machine without a display: only its port leads in.

import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { newKeys } from '../../sdk/crypto/keys';
import type { ConnectedDevice } from '../../sdk/events/rpc';
import { newid } from '../../sdk/util/ids';
import { sleep } from '../../sdk/util/timers';
import { hostEnvironment, NO_DISPLAY } from '../support/application';
import { cliAuthPath, openCommandLine, readCliAuth } from '../support/command-line';
import { eventually } from '../support/eventually';
import { NO_KEYRING, startKeyring } from '../support/keyring';
import { cliEnvironment, OrvelCli } from '../support/orvel-cli';
import { newUser, startPeer } from '../support/peers';
import { type Program, startProgram } from '../support/program';
import { homeEnvironment, scratchFolder } from '../support/scratch';

const hosts: Program[] = [];
// Stops every host that came up, even when its test failed halfway.
after(() => Promise.all(hosts.map((host) => host.stop())));

/**
 * Unless a test says otherwise, a host has neither display nor keyring. The test's own values come
 * last and therefore win.
 */
async function launch(home: string, env: Record<string, string>): Promise<Program> {
  const usual = { ...NO_DISPLAY, ...NO_KEYRING, ...(await hostEnvironment()) };
  const host = await startProgram('server/main.ts', {
    home,
    env: { ...usual, ...env },
    isShippedBuild: true,
  });
  hosts.push(host);
  return host;
}

/**
 * Searches all output since the start, so a line printed before the call counts too. Patterns
 * anchored with ^ or $ need the m flag.
 */
const untilPrinted = (host: Program, text: RegExp) =>
  eventually(() => assert.match(host.output, text));

/**
 * Each call without an argument makes a new account; pass a user to let several processes share
 * one.
 */
function identityEnvironment({ userId, keys } = newUser()) {
  return { USER_ID: userId, SECRET_KEY: keys.secretKey };
}

test('it says why there is no window, prints its port, and lets in whoever may read its file', async () => {
  const home = scratchFolder();
  mkdirSync(dirname(cliAuthPath(home)), { recursive: true });
  // Writing to an existing file keeps its mode, so the host has to tighten 0644 to 0600 itself.
  writeFileSync(cliAuthPath(home), 'left by an older version', { mode: 0o644 });
  const host = await launch(home, await startKeyring());
  const { identity } = await openCommandLine(home);
  assert.equal(statSync(cliAuthPath(home)).mode & 0o777, 0o600);
  await untilPrinted(host, /^Orvel runs without its window: there is no display to show it on\.$/m);
  await untilPrinted(host, new RegExp(`listening on 127.0.0.1:${readCliAuth(home).port}$`, 'm'));

  const userId = newid();
  await identity.signIn({ userId, secretKey: newKeys().secretKey });
  assert.deepEqual(await identity.getSession(), { userId, registered: false });
});

test('without display and keyring it says how to go on, and that road outlives a restart', async (t) => {
  const home = scratchFolder();
  const first = await launch(home, await cliEnvironment());
  await untilPrinted(first, /see "orvel new-identity --help"/);
  const help = await new OrvelCli(home).text('new-identity', '--help');
  // Takes the commands out of the help text, which indents them by two spaces, and runs them as a
  // reader would paste them. If the help stops showing them, the match is null and the test fails
  // here.
  const road = help.match(/^ {2}(orvel new-identity .*|set -a.*)$/gm)!.join('\n');
  await first.stop();

  const PATH = `${home}/.local/bin:${process.env.PATH}`;
  const env = { PATH, ...homeEnvironment(home) };
  const names = ['USER_ID', 'SECRET_KEY', 'DB_SECRET'];
  const script = `${road}\nprintenv ${names.join(' ')}`;
  const take = () => execFileSync('sh', ['-c', script], { env, encoding: 'utf8' }).split('\n');
  // The output ends in a line break, so the last piece is empty and the three before it are the
  // values; what the first run printed ahead of them is skipped. The second run must print nothing
  // ahead, hence its first three.
  const values = take().slice(-4, -1);
  assert.deepEqual(take().slice(0, 3), values, 'pasted again, it keeps the account');
  assert.equal(statSync(join(home, 'orvel/identity.env')).mode & 0o777, 0o600);
  const identity = Object.fromEntries(names.map((name, index) => [name, values[index]!]));
  const second = await launch(home, { ...(await cliEnvironment()), ...identity });
  const orvel = new OrvelCli(home);
  // The restarted process was not started by launch, so the list of hosts does not know it and it
  // has to be told to quit.
  t.after(() => orvel.run('tools', 'run', 'quitApp'));
  await eventually(() => orvel.tool('create-group', { name: 'Kept' }));
  await orvel.tool('restartApp');
  // The old process must have ended before the group is looked for, so that the answer comes from
  // its successor, out of the same store.
  assert.equal(await second.exited, 0);
  await eventually(async () => assert.match(await orvel.text('groups', 'list'), /Kept/));
});

test('a restart waits for the process before it, which may keep its ports and stores a while', async (t) => {
  // Opening a named pipe for reading blocks until somebody opens it for writing. The preloaded
  // read therefore occupies the first process until answerReads is called.
  const home = scratchFolder();
  const [pipe, preload] = [join(home, 'pipe'), join(home, 'preload.cjs')];
  execFileSync('mkfifo', [pipe]);
  // As from a network drive that does not answer: the system waits for it, even at the exit.
  writeFileSync(preload, `require('node:fs').readFile('${pipe}', () => {});`);
  // Opening the pipe for both reading and writing releases the waiting reader, and closing it
  // again gives that reader the end of the file.
  const answerReads = () => closeSync(openSync(pipe, 'r+'));
  const first = await launch(home, {
    ...identityEnvironment(),
    ...(await cliEnvironment()),
    NODE_OPTIONS: `--require ${preload}`,
  });
  const orvel = new OrvelCli(home);
  // The pipe is answered once more after the quit, for a process that the preload holds in the
  // same way.
  t.after(() => orvel.run('tools', 'run', 'quitApp').finally(answerReads));
  await untilPrinted(first, /Orvel initialization complete/);
  await eventually(() => orvel.tool('restartApp'));
  // The first process withdraws its file early, while it still lives; the next one may not write a
  // new one before it is gone.
  await eventually(() => assert.throws(() => readCliAuth(home)));
  await sleep(5000); // for the next one to come as far as it can
  answerReads();
  assert.equal(await first.exited, 0);
  await eventually(() => orvel.text('groups', 'list'));
});

test('a host that finds its port taken runs on, and leaves the file to the one that answers', async () => {
  const home = scratchFolder();
  const first = await launch(home, identityEnvironment());
  await (await openCommandLine(home)).call('listConnectedDevices');
  const authorisation = readCliAuth(home);
  // The same home but another database, and the very port the first host listens on, so the port
  // is what the two compete for.
  const beside = { DB_NAME: 'beside', FRONTEND_PORT: String(authorisation.port) };
  const second = await launch(home, { ...identityEnvironment(), ...beside });
  await untilPrinted(second, /^Port \d+ is in use by another program/m);
  await untilPrinted(second, /Orvel initialization complete/);
  assert.equal(await second.stop(), 0);
  // The second host never got the port, so neither its run nor its end may touch the file of the
  // first.
  assert.deepEqual(readCliAuth(home), authorisation);

  // This one gets a port of its own and takes over the file. On its exit the entry of the first
  // host, which still runs, has to come back.
  const third = await launch(home, { ...identityEnvironment(), DB_NAME: 'beside' });
  await untilPrinted(third, /CLI auth file written/);
  assert.notDeepEqual(readCliAuth(home), authorisation);
  await third.stop();
  assert.deepEqual(readCliAuth(home), authorisation, 'the first one is found again');
  await first.stop();
  // Only when the last running host stops does the file disappear.
  assert.equal(existsSync(cliAuthPath(home)), false);
});

test('beside whoever has the usual port, a host takes another, and is found there', async () => {
  const homes = [scratchFolder(), scratchFolder()];
  for (const home of homes) await launch(home, { ...identityEnvironment(), FRONTEND_PORT: '' });
  for (const home of homes) await (await openCommandLine(home)).call('listConnectedDevices');
  const [first, second] = homes.map((home) => readCliAuth(home).port);
  // Both hosts are still running here, so each file has to lead to a different port.
  assert.notEqual(first, second);
});

test('a start that fails before anything runs says why, and ends as a failure', async () => {
  const home = scratchFolder();
  writeFileSync(join(home, 'file'), '');
  // The configuration folder would lie beneath a regular file, which the system refuses with
  // ENOTDIR.
  const host = await launch(home, { XDG_CONFIG_HOME: join(home, 'file') });
  assert.equal(await host.exited, 1);
  assert.match(host.output, /^Orvel cannot start, since .*: ENOTDIR/m);
});

test('a taken device port and a missing keyring are each told in one sentence', async (t) => {
  // Port 0 lets the system pick a free one, which stays occupied until the test ends.
  const squatter = createServer().listen(0, '127.0.0.1');
  t.after(() => squatter.close());
  await once(squatter, 'listening');
  const { port } = Object(squatter.address());
  const crowded = await launch(scratchFolder(), {
    ...identityEnvironment(),
    ...(await startKeyring()),
    SOCKET_SERVER_PORT: String(port),
  });
  const keyless = await launch(scratchFolder(), {});
  await untilPrinted(crowded, new RegExp(`^Port ${port} is in use by another program`, 'm'));
  await untilPrinted(keyless, /^Could not read the keychain: /m);
  // Expected troubles must appear as sentences, without a stack trace.
  assert.doesNotMatch(crowded.output + keyless.output, /Unhandled|^ +at /m);
});

test('a browser that never answers does not hold the exit back', async () => {
  const home = scratchFolder();
  const browser = join(home, 'browser');
  writeFileSync(browser, '#!/bin/sh\ntouch "$0-started"\nexec cat <&3\n', { mode: 0o700 });
  const host = await launch(home, { ORVEL_HEADLESS: 'true', ORVEL_BROWSER: browser });
  // Throws until the mark exists, so the signal is sent only once the browser has been started.
  await eventually(() => statSync(`${browser}-started`));
  await untilPrinted(host, /Frontend server listening/);
  assert.equal(await host.stop('SIGINT'), 0);
});

test('dbQuery needs the setting, and then reads the stores and changes none', async () => {
  const [home, identity] = [scratchFolder(), identityEnvironment()];
  const first = await launch(home, identity);
  const before = await openCommandLine(home);
  await assert.rejects(before.call('dbQuery', 'SELECT 1'), /Database access is not enabled\./);
  const setting = { name: 'cliDbAccessEnabled', scope: 'device', value: { value: true } };
  // The setting is saved as a row of the table, and the host is then started anew, after which its
  // file announces the access.
  await before.call('tableMethodCall', identity.USER_ID, 'PersistentVars', 'save', setting);
  await first.stop();

  await launch(home, identity);
  await eventually(() => assert.equal(readCliAuth(home).dbAccessEnabled, true));
  const { call } = await openCommandLine(home);
  const ownRow = { columns: ['userId', 'two'], rows: [[identity.USER_ID, 2]], rowCount: 1 };
  // Five ways to name the same store, of which leaving it out is one.
  for (const store of [undefined, null, 'personal', 'me', identity.USER_ID]) {
    const query = 'WITH known AS (SELECT userId FROM Users) SELECT userId, 2 AS two FROM known';
    assert.deepEqual(await call('dbQuery', query, store), ownRow);
  }
  const nothing = { columns: [], rows: [], rowCount: 0 };
  assert.deepEqual(await call('dbQuery', 'SELECT * FROM Users WHERE 0'), nothing);
  for (const [args, refusal] of [
    [['DELETE FROM Users RETURNING *'], /Only read-only queries are allowed/],
    [['PRAGMA journal_mode=delete'], /Only read-only queries are allowed/],
    [['SELECT 1', newid()], /is not available locally/],
    [[{ sql: 1 }], /dbQuery takes a query text/],
  ] as const) {
    await assert.rejects(call('dbQuery', ...args), refusal);
  }
});

test("the user's other devices reach its listener, and are listed in order", async (context) => {
  const [home, user, ports] = [scratchFolder(), newUser(), await hostEnvironment()];
  await launch(home, { ...identityEnvironment(user), ...ports });
  const peers = await Promise.all([startPeer(context, user), startPeer(context, user)]);
  for (const peer of peers) {
    await eventually(() => peer.call('connect', `http://127.0.0.1:${ports.SOCKET_SERVER_PORT}`));
  }
  const { call } = await openCommandLine(home);
  // The device ID comes first in each entry, so sorting puts them in its order, and the host must
  // list them likewise.
  const expected = peers.map(({ deviceId }) => [deviceId, user.userId, true, true]).sort();
  await eventually(async () => {
    const devices = await call<ConnectedDevice[]>('listConnectedDevices');
    assert.deepEqual(
      devices.map((each) => [each.deviceId, each.userId, each.verified, each.frameCipherArmed]),
      expected,
    );
  });
});

test('a store that does not open is told to whoever asks, with the way out', async () => {
  const [keyring, ownHome, userId] = [await startKeyring(), scratchFolder(), newid()];
  const first = await launch(ownHome, keyring);
  const credentials = { userId, secretKey: newKeys().secretKey };
  await (await openCommandLine(ownHome)).identity.signIn(credentials);
  await first.stop();
  const folder = join(ownHome, 'orvel/data/dbs');
  // The first host has stopped, so nothing holds the files while each store is overwritten with
  // 60,000 bytes of plain text.
  for (const name of readdirSync(folder)) {
    if (name.endsWith('.sqlite')) writeFileSync(join(folder, name), 'spoilt'.repeat(10_000));
  }
  await launch(ownHome, keyring);
  const { identity } = await openCommandLine(ownHome);
  await assert.rejects(identity.getSession(), /does not open.* File → Logout and sign in again/);
  // An account whose store does not open still counts as present, so a sign-in must not replace
  // it, not even with its own credentials.
  await assert.rejects(identity.signIn(credentials), /already holds an account/);

  const [givenHome, given] = [scratchFolder(), { ...identityEnvironment(), DB_SECRET: 'right' }];
  // The third pass shows that the attempt with the wrong secret left the store intact.
  for (const [DB_SECRET, refusal] of [
    ['right', undefined],
    ['wrong', /does not open.* DB_SECRET is not its key/],
    ['right', undefined],
  ] as const) {
    const host = await launch(givenHome, { ...given, DB_SECRET });
    const session = (await openCommandLine(givenHome)).identity.getSession();
    if (refusal) await assert.rejects(session, refusal);
    else assert.equal((await session).userId, given.USER_ID);
    await host.stop();
  }
});

test('an account behind a keychain that answers late is opened, and never replaced', async () => {
  const keyring = await startKeyring();
  const [home, userId] = [scratchFolder(), newid()];
  const first = await launch(home, keyring);
  await (await openCommandLine(home)).identity.signIn({ userId, secretKey: newKeys().secretKey });
  await first.stop();

  // The address names a socket file. Renaming it makes the keychain unreachable without stopping
  // it, and renaming it back lets it answer again.
  const bus = keyring.DBUS_SESSION_BUS_ADDRESS.replace('unix:path=', '');
  renameSync(bus, `${bus}-hidden`);
  await launch(home, keyring);
  const { identity, call } = await openCommandLine(home);
  await assert.rejects(identity.getSession(), /the system's keychain, and finds none/);
  renameSync(`${bus}-hidden`, bus);

  const newcomer = { userId: newid(), secretKey: newKeys().secretKey };
  // Before it runs, and while it does.
  for (const _ of ['stored', 'running']) {
    await assert.rejects(identity.signIn(newcomer), /already holds an account/);
    assert.equal((await identity.getSession()).userId, userId);
  }
  assert.equal(await call('tableMethodCall', userId, 'Users', 'count'), 1);
});
