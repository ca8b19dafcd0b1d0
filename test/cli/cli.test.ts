// The built `orvel`, as the application installs it, against real hosts: Ann's two devices, and Bob's.

import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import { createServer } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { Server as SocketServer } from 'socket.io';
import type { ToolCatalogEntry } from '../../sdk/contracts/catalog/entry';
import { parseInviteToken } from '../../sdk/invites/tokens';
import type { ConsoleLog } from '../../sdk/logging/console-logs-table';
import { logsContractId } from '../../sdk/system/ids';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { isid, newid } from '../../sdk/util/ids';
import { HOST_PROOF_PATH, hostProof } from '../../shared/host-proof';
import { hostEnvironment, NO_DISPLAY } from '../support/application';
import { cliAuthPath, openCommandLine, readCliAuth } from '../support/command-line';
import { eventually } from '../support/eventually';
import { NO_KEYRING } from '../support/keyring';
import {
  admitHost,
  type CliHost,
  cliEnvironment,
  connectHosts,
  OrvelCli,
  startCliHost,
} from '../support/orvel-cli';
import { newUser } from '../support/peers';
import { startProgram } from '../support/program';

/**
 * One user for two of the hosts makes the desk and the laptop devices of the same person, so the
 * device list can mark the laptop "(you)". Bob's host gets a user of its own. The tests below
 * share these hosts and run in order, so what one leaves behind, such as database access turned
 * on, still holds for the next.
 */
const user = newUser();
const hosts = await Promise.all([startCliHost({ user }), startCliHost({ user }), startCliHost()]);
after(() => Promise.all(hosts.map(({ program }) => program.stop())));
const [desk, laptop, bob] = hosts;
const { orvel } = desk;
/**
 * The id is that of the second host, as seen from the first. It goes after `--device` to make a
 * command of the desk act on the laptop.
 */
const laptopId = await connectHosts(desk, laptop);
const onLaptop = ['--device', laptopId];

async function createGroup(name: string): Promise<string> {
  return (await orvel.tool<{ groupId: string }>('create-group', { name })).groupId;
}

/**
 * The line becomes the source of a pattern, so a caller must escape its special characters, as in
 * `\\(removed\\)`. The anchors and the `m` flag demand a whole line: "Team" alone does not match
 * once the group is listed as removed. It polls, since a change made on one device takes time to
 * reach the other.
 */
function untilListed(host: CliHost, line: string): Promise<void> {
  return eventually(async () => {
    assert.match(await host.orvel.text('groups', 'list'), new RegExp(`^${line}$`, 'm'));
  });
}

/**
 * Starts a command that may run on without end, such as `logs -f`. The kill is registered with the
 * test at once, so a failed assertion cannot leave the process behind.
 */
function start(t: TestContext, cli: OrvelCli, ...args: string[]) {
  const running = cli.start(...args);
  t.after(() => running.child.kill());
  return running;
}

test('the catalog is listed whole or by a query', async () => {
  const tools = await orvel.json<ToolCatalogEntry>('tools', 'list');
  // A lower bound, so that adding tools does not break the test.
  assert.ok(tools.length >= 157);
  const table = await orvel.text('tools', 'list', 'group', 'owned');
  // An id such as `000orvel0tool0creategroup` has 25 characters. With two spaces of gap the column
  // takes 27, which is "ID" and 25 spaces.
  assert.match(table, /^ID {25}NAME +RUNS {2}DESCRIPTION\n/);
  assert.match(table, /^000orvel0tool0creategroup {2}create-group +yes {3}Create a group/m);
  assert.doesNotMatch(table, /app-version/);
});

// The removal is made on the desk and undone on the laptop, so changes are seen to travel in both
// directions.
test('a group made by a tool is soon listed by the other device, and so is its removal', async () => {
  const groupId = await createGroup('Team');
  await untilListed(laptop, `${groupId}  Team`);
  assert.deepEqual(await orvel.tool('remove-group', { groupId }), { groupId, name: 'Team' });
  await untilListed(laptop, `${groupId}  Team \\(removed\\)`);
  await laptop.orvel.tool('restore-group', { groupId });
  await untilListed(desk, `${groupId}  Team`);
});

test('a group is shared by a link, and with a contact directly', async () => {
  const groupId = await createGroup('Choir');
  const link = await orvel.text('groups', 'invite', groupId, '--role', 'writer', '--once');
  assert.match(link, /^orvel:\/\/i#[\w-]+\n$/);
  const { uses, group } = parseInviteToken(link);
  // `--once` becomes a single use. No option here asks for a mode, so "approve" is what a link
  // gets by default.
  assert.deepEqual([uses, group?.role, group?.mode], [1, GroupMemberRole.Writer, 'approve']);

  // Bob accepts the link before he invites Ann directly, because a direct invitation takes a
  // contact: the fresh id at the end is refused with "Contact not found".
  await bob.orvel.tool('acceptInvite', { token: link });
  const ownGroup = await bob.orvel.tool<{ groupId: string }>('create-group', { name: 'Band' });
  const direct = await bob.orvel.text('groups', 'invite', ownGroup.groupId, user.userId);
  assert.match(direct, /^Invited\. .* as soon as they can be reached/);
  assert.match(await orvel.error('groups', 'invite', groupId, newid()), /Contact not found/);
});

test('bad input gives one clear error, and changes nothing', async () => {
  // Many of the cases below try to create a group. The list is compared again at the end, so one
  // that slipped through would show there even if its error text matched.
  const before = await orvel.json('groups', 'list');
  const run = ['tools', 'run'];
  // Some cases look alike but differ in where they fail: `listTools` is ambiguous both here and on
  // the laptop, with a message for each. 9007199254740993 is 2^53 + 1, which a JavaScript number
  // would round to ...992, so it is refused instead of being changed silently. The string before
  // it holds an escaped quote and a digit, so the search for long numbers has to tell strings from
  // numbers. An empty `--device` is an error, and is not taken for this device.
  const cases: [args: string[], error: RegExp][] = [
    [[...run, 'no-such-tool'], /no tool "no-such-tool"\. See "orvel tools list"/],
    [[...run, 'create-grou', '{"name":"A"}'], /Did you mean:\n {2}\w+ {2}create-group: /],
    [[...run, 'group', '{"name":"A"}'], /no tool "group"\. Did you mean:/],
    [[...run, 'listTools'], /Several tools are named "listTools".*:\n.*\n.*\n$/],
    [[...run, 'listTools', ...onLaptop], /Ambiguous tool "listTools": matched 2 tools/],
    [[...run, 'getDeviceStatu', ...onLaptop], /Did you mean:\n {2}\w+ {2}getDeviceStatus: /],
    [[...run, 'create-group', '{"name":7}'], /validation failed for create-group: name: /],
    [[...run, 'create-group', '{"name":" "}'], /Group name is required/],
    [[...run, 'purgeRemovedGroups', '{"groupId":""}'], /no "groupId"\. .*: groupIds, orphans/],
    [[...run, 'create-group', '{name'], /must be one JSON object/],
    [[...run, 'create-group', '["A"]'], /must be one JSON object/],
    [[...run, 'create-group', '{"name":"\\"1","at":[9007199254740993]}'], /too many digits/],
    [[...run, 'create-group', '{"name":"A"}', '-c', newid()], /not available locally/],
    [[...run, 'create-group', '{"name":"A"}', '--device', ''], /need an id/],
    [[...run, 'create-group', '{"name":"A"}', ...onLaptop], /Tool target is local-only/],
    [[...run, 'app-version', '--device', newid()], /Device is not directly connected/],
    [[...run, 'schedule'], /validation failed for schedule/],
    [['groups', 'list', ...onLaptop], /only on this device/],
    [['logs', '-n', '0'], /argument '0' is invalid/],
    [['tool', 'list'], /unknown command 'tool'/],
  ];
  for (const [args, expected] of cases) {
    const error = await orvel.error(...args);
    assert.match(error, expected);
    // Counts the lines that begin with "error: ". With none, `match` gives null and the comparison
    // fails as well. The whole text is the failure message.
    assert.equal(error.match(/^error: /gm)?.length, 1, error);
  }
  assert.deepEqual(await orvel.json('groups', 'list'), before);
});

test('what a tool prints, the next one takes; one that did not succeed fails the command', async () => {
  // The text is six bytes in UTF-8, as "é" takes two, and `aMOpbGxv` in base64. Command-line JSON
  // has no type for bytes, so they go in and come out in this form.
  const bytes = Buffer.from('héllo').toString('base64');
  const name = '__NAN'; // for the host's own encoding, no number
  const saved = await orvel.tool<Record<string, unknown>>('save', { name, bytes });
  // The answer of `save` is passed on untouched, which shows that the printed form of a result is
  // also valid input.
  const read = await orvel.tool<Record<string, unknown>>('read', saved);
  assert.deepEqual([read.name, read.bytes], [name, bytes]);

  const photo = Buffer.alloc(200_000, 'photo').toString('base64'); // more than a command line takes
  // The `-` makes the command read its arguments from standard input, and `end` closes that stream
  // so that the reader knows it has everything. The photo's base64 has 266,668 characters, while
  // Linux allows a single argument 131,072 bytes.
  const { child, ended } = orvel.start('tools', 'run', 'save', '-');
  child.stdin.end(JSON.stringify({ name, bytes: photo }));
  const { bytes: stored } = await orvel.tool<{ bytes: string }>(
    'read',
    JSON.parse((await ended).stdout),
  );
  assert.equal(stored, photo);

  // Five characters cannot be complete base64, so "hello" stays text and the tool's own check
  // refuses it.
  const plainText = JSON.stringify({ name: 'a.txt', bytes: 'hello' });
  assert.match(await orvel.error('tools', 'run', 'save', plainText), /must be a Uint8Array/);

  // These tools return a result that reports the failure, where others throw. The command
  // therefore prints it to standard output as usual, and the exit code alone tells a script that
  // it did not succeed.
  for (const [tool, unknown, failure] of [
    ['disconnectDevice', { deviceId: newid() }, /"success": false/],
    ['purgeRemovedGroups', { groupIds: [newid()] }, /"reason"/],
  ] as const) {
    const { exitCode, stdout } = await orvel.run('tools', 'run', tool, JSON.stringify(unknown));
    assert.equal(exitCode, 1);
    assert.match(stdout, failure);
  }
});

test('the stores are read only once access is on, here and on another device', async () => {
  for (const where of [[], onLaptop]) {
    assert.match(await orvel.error('db', 'tables', ...where), /Database access is not enabled/);
  }
  // One set of arguments serves all three: the first two tools use `query`, while `runTool` is
  // asked to run `query-database` in turn. That detour must meet the same refusal.
  for (const tool of [['query-database'], ['queryDatabase', ...onLaptop], ['runTool']]) {
    const args = '{"query":"SELECT 1","toolIdOrName":"query-database"}';
    const error = await orvel.error('tools', 'run', ...tool, args);
    assert.match(error, /Database access is not enabled/);
  }
  // Without the `s` flag, `.` stops at a line end, so the failed call and its reason have to be on
  // one line in both formats.
  for (const format of [[], ['--json']]) {
    const logged = /dbQuery failed:.*Error: Database access is not enabled/;
    await eventually(async () => assert.match(await orvel.text('logs', '-e', ...format), logged));
  }
  // Just the desk is told, yet the loop below expects the laptop to answer queries too.
  await desk.program.call('setDbAccessEnabled', true);
  // ESC followed by `[2J` clears a terminal, and the newline would split a table row. JSON output
  // gives the name back exactly. The table replaces ESC with U+FFFD and the newline with a space,
  // which leaves 16 characters and, with the gap, a column of 18.
  const groupId = await createGroup('Readers\u001b[2J\nclub');
  const query = ['db', 'query', 'SELECT name, NULL AS blank FROM Groups', '-c', groupId];
  for (const where of [[], onLaptop]) {
    assert.match(await orvel.text('db', 'tables', ...where), /^Users$/m);
    const expected = [{ name: 'Readers\u001b[2J\nclub', blank: null }];
    await eventually(async () => assert.deepEqual(await orvel.json(...query, ...where), expected));
    // Access being on permits reading. A statement that writes is still refused.
    const write = await orvel.error('db', 'query', 'DELETE FROM Users', ...where);
    assert.match(write, /Only .* allowed/);
  }
  // What somebody else named cannot command the terminal, or pass for another row.
  assert.equal(
    await orvel.text(...query),
    'name              blank\nReaders\uFFFD[2J club  null\n',
  );

  // An object can hold one member called `id`, so the second column is renamed `id:1`. Character
  // 155 is U+009B, which some terminals obey like ESC and `[`. `JSON.stringify` would leave it as
  // it is, so the output has to escape it separately.
  assert.equal(
    await orvel.text('db', 'query', 'SELECT 1 AS id, char(155) AS id', '--json'),
    '{"id":1,"id:1":"\\u009b"}\n',
  );

  // A single value of 70 MB, far below `MAX_MESSAGE_BYTES`, so what refuses it is a limit on the
  // row.
  const huge = await orvel.error('db', 'query', 'SELECT zeroblob(70000000)', ...onLaptop);
  assert.match(huge, /A row of the result is too large/);

  // Joining the table with itself passes 500 rows from 23 tools on, as 23 × 23 is 529. The 500
  // printed lines each end in a newline, so splitting gives 501 pieces, the last one empty. A
  // shortened result is no failure: the exit code is 0, and the warning goes to standard error,
  // where it cannot spoil the JSON.
  const many = await orvel.run('db', 'query', 'SELECT 1 FROM Tools, Tools', '--json', ...onLaptop);
  assert.deepEqual([many.exitCode, many.stdout.split('\n').length], [0, 501]);
  assert.match(many.stderr, /^warning: .* first 500 rows/);
});

test("another device's tools are listed and run there", async () => {
  const devices = await orvel.json('devices');
  assert.ok(
    devices.some(({ deviceId, userId }) => deviceId === laptopId && userId === user.userId),
  );
  // All hosts of this test run on one machine, so the laptop bears this machine's name.
  const line = new RegExp(`^${laptopId} {2}${hostname()} +${user.userId} \\(you\\)`, 'm');
  assert.match(await orvel.text('devices'), line);
  const { exitCode, stdout, stderr } = await orvel.run('tools', 'list', 'UI', ...onLaptop);
  assert.deepEqual([exitCode, stderr, /app-version/.test(stdout)], [0, '', false]);
  assert.match(stdout, / {2}clickUI +yes /);

  const groupId = await createGroup('Remote');
  // The group was made on the desk a moment ago, and the laptop cannot answer for it until it has
  // arrived there.
  const status = await eventually(() =>
    orvel.tool<Record<string, unknown>>('getDeviceStatus', {}, '-c', groupId, ...onLaptop),
  );
  assert.deepEqual([status.deviceId, status.dataContextId], [laptopId, groupId]);
  const { call } = await openCommandLine(desk.program.home);
  assert.deepEqual(await call('getRemoteDeviceStatus', laptopId, groupId), status);
  // Asked directly, the host just says that the tool was not found, and the `$` makes sure nothing
  // follows. The command adds "Did you mean" to the same mistake, as an earlier test shows.
  const guess = call('remoteRunTool', laptopId, { toolIdOrName: 'getDeviceStatu' }, 'me');
  await assert.rejects(guess, /Tool not found: getDeviceStatu$/);
});

// `host` is where the rows are written. The commands run on the desk in both cases, and `where`
// tells them whose log to read.
for (const [name, host, where] of [
  ['here', desk, []],
  ['on another device', laptop, onLaptop],
] as const) {
  test(`the log ${name} is followed in order, with every row once`, async (t) => {
    // A fresh id in each message separates this test's rows from whatever else the host logs.
    const mark = newid();
    const log = (level: 'log' | 'error', text: string) =>
      host.program.call('log', level, `${mark} ${text}`);
    // Gives the word after each mark, in printed order and with repeats, so a row shown twice
    // fails the comparison. With no match it gives null, and the caller polls again.
    const marked = (text: string) => text.match(new RegExp(`(?<=${mark} )\\w+`, 'g'));
    await log('error', 'first');
    await log('log', 'second');
    await eventually(async () => {
      assert.deepEqual(marked(await orvel.text('logs', ...where)), ['first', 'second']);
    });
    assert.equal((await orvel.json<ConsoleLog>('logs', '-n', '2', ...where)).length, 2);

    const { printed } = start(t, orvel, 'logs', '-f', '-e', '--json', ...where);
    // Output arrives in pieces that may end within a line. The last part of the split is either
    // empty or such an unfinished line, which `JSON.parse` would reject, so it is dropped.
    const messages = () =>
      printed.stdout
        .split('\n')
        .slice(0, -1)
        .map((line) => JSON.parse(line).message);
    const expected = ['first'];
    // Each round waits until the earlier errors have been printed before it logs another, so the
    // new row reaches a follower that is already running. An "unwanted" row goes ahead of each
    // error and would show up in the next comparison if `-e` let it through.
    for (const next of ['third', 'fourth', 'fifth']) {
      await eventually(() => assert.deepEqual(marked(messages().join('\n')), expected));
      await log('log', 'unwanted');
      await log('error', next);
      expected.push(next);
    }
  });
}

test("a follower answers the host's events, and a closed pipe ends it quietly", async (t) => {
  const { child, printed, ended } = start(t, orvel, 'logs', '-f');
  await eventually(() => assert.notEqual(printed.stdout, ''));
  assert.equal(await desk.program.call('emitToClients'), true);

  // A closed pipe is noticed on the next write, so a row is logged after the reading end is gone.
  // Waiting for "close" keeps that order.
  child.stdout.destroy();
  await once(child.stdout, 'close');
  await desk.program.call('log', 'log', 'to a closed pipe');
  const { exitCode, stderr } = await ended;
  assert.deepEqual([exitCode, stderr], [0, '']);
});

test("a level is judged in the group that -c names, by the member's role there", async () => {
  // With access off, Bob's query would be refused whatever his role, and the test would say
  // nothing about levels.
  await bob.program.call('setDbAccessEnabled', true);
  for (const [role, label] of [
    [GroupMemberRole.Reader, 'Reader \\(20\\)'],
    [GroupMemberRole.Writer, 'Writer \\(40\\)'],
  ] as const) {
    const groupId = await createGroup(`With Bob as ${role}`);
    await admitHost(desk, groupId, bob, role);
    const inGroup = ['-c', groupId];
    // The path is relative, so the tests must be started in the folder that holds `package.json`.
    const { version } = JSON.parse(readFileSync('package.json', 'utf8'));
    assert.equal(await bob.orvel.tool('app-version', {}, ...inGroup), version);
    const query = { query: 'SELECT groupId FROM Groups' };
    const { rows } = await bob.orvel.tool<{ rows: unknown }>('query-database', query, ...inGroup);
    // The query names no group, yet one row comes back: `-c` chose the store of this group, not
    // Bob's own.
    assert.deepEqual(rows, [[groupId]]);
    const logs = { contractId: logsContractId, version: 1 };
    assert.ok(await bob.orvel.tool('getContractDefinition', logs, ...inGroup));

    for (const [tool, needed] of [
      ['get-user-home-directory', 'Owner'],
      ['create-group', 'Self'],
    ] as const) {
      assert.match(
        await bob.orvel.error('tools', 'run', tool, '{"name":"Mine"}', ...inGroup),
        new RegExp(`Permission denied: Tool requires ${needed} .* has ${label}`),
      );
    }
  }
  // Without `-c`, the tool that was just refused runs, since Bob is then judged as the user of his
  // own device.
  assert.equal(await bob.orvel.tool('get-user-home-directory'), bob.program.home);
});

test("a fellow member's device is closed to us until they trust us as Self", async () => {
  const groupId = await createGroup('Trust');
  await admitHost(desk, groupId, bob, GroupMemberRole.Writer);
  const onBobs = ['--device', await connectHosts(desk, bob)];
  // The last of these names a group in which both are members. That membership does not open Bob's
  // device either.
  for (const args of [['logs'], ['tools', 'list'], ['tools', 'list', '-c', groupId]]) {
    assert.match(await orvel.error(...args, ...onBobs), /Permission denied/);
  }
  // The call goes to Bob's host, because it is he who decides whom his device obeys. The next
  // command is repeated until this has taken effect.
  await bob.program.call('trust', user.userId, TrustLevel.Self);
  const status = await eventually(() =>
    orvel.tool<{ userId: string }>('getDeviceStatus', {}, ...onBobs),
  );
  assert.equal(status.userId, bob.user.userId);
});

// This test spoils the files of its host and stops it, so it starts one of its own.
test('without a user, a valid token or a running host it says so; help and ids need none', async (t) => {
  const env = { ...NO_DISPLAY, ...NO_KEYRING, ...(await hostEnvironment()) };
  const host = await startProgram('test/support/programs/cli-host.ts', {
    env: { ...env, ...(await cliEnvironment()) },
    isShippedBuild: true,
  });
  t.after(() => host.stop());
  const { home } = host;
  const alone = new OrvelCli(home);
  await eventually(async () => assert.match(await alone.error('devices'), /new-identity --help/));
  // Replaces the token and keeps the port, so the command still finds the running host and fails
  // on the token alone.
  writeFileSync(cliAuthPath(home), JSON.stringify({ ...readCliAuth(home), token: 'old' }));
  assert.match(await alone.error('devices'), /does not know the token/);

  await host.stop();
  // The configuration file outlives the host, which is how the error can name the place of the
  // application when nothing is running.
  const { appPath } = JSON.parse(readFileSync(join(home, 'orvel', 'cli-config.json'), 'utf8'));
  const notRunning = `error: Orvel is not running. Start the application and try again. It is installed at ${appPath}\n`;
  assert.equal(await alone.error('tools', 'list'), notRunning);
  // A file that is not valid JSON gives the same answer as a host that is gone, with no parsing
  // error.
  writeFileSync(cliAuthPath(home), '{');
  assert.equal(await alone.error('logs', '-f'), notRunning);

  assert.ok(isid((await alone.text('new-id')).trim()));
  for (const command of [[], ['tools'], ['tools', 'run'], ['logs']]) {
    assert.match(await alone.text(...command, '--help'), /--device .*\nExample:\n {2}orvel /s);
  }
});

test('whoever listens in place of a killed host learns neither the token nor a command', async (t) => {
  const { program, orvel: alone } = await startCliHost();
  // A killed process cannot tidy up, so its token and port stay on disk, and another program could
  // now listen on that port.
  await program.stop('SIGKILL');
  const left = readCliAuth(program.home);
  const heard: string[] = [];
  // Records what it is sent and answers with success but a made-up proof. A real one is the HMAC
  // of the challenge under the token, which this listener does not have.
  const forger = createServer((socket) => {
    socket.on('data', (bytes) => {
      heard.push(bytes.toString());
      socket.end('HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nyes, it is me');
    });
  }).listen(0, '127.0.0.1');
  t.after(() => forger.close());
  await once(forger, 'listening');
  const { port } = Object(forger.address());
  writeFileSync(cliAuthPath(program.home), JSON.stringify({ ...left, port }));
  assert.match(await alone.error('tools', 'run', 'secret-tool'), /so it is not your Orvel/);
  // One message is the challenge. After a wrong proof the command must send nothing more.
  assert.equal(heard.length, 1);
  assert.ok(!heard.join().includes(left.token) && !heard.join().includes('secret-tool'));
});

test('a command fails when the host goes away, also before it has let it in', async (t) => {
  const { printed, ended } = start(t, bob.orvel, 'logs', '-f');
  await eventually(() => assert.notEqual(printed.stdout, ''));
  // Bob's host is gone from here on, so tests that need it belong above this one.
  await bob.program.stop('SIGKILL');
  const { exitCode, stderr } = await ended;
  assert.deepEqual([exitCode, stderr], [1, 'error: The connection to Orvel was lost.\n']);

  const left = readCliAuth(bob.program.home);
  // Unlike the forger above, this server gives the right proof: for `/proof/abc` it signs "abc".
  // The command therefore goes on to open its socket, which is closed before it is let in.
  const quitting = createHttpServer(({ url = '' }, response) =>
    response.end(hostProof(left.token, url.slice(HOST_PROOF_PATH.length))),
  ).listen(0, '127.0.0.1');
  t.after(() => quitting.close());
  new SocketServer(quitting).use(({ conn }) => conn.close());
  await once(quitting, 'listening');
  const { port } = Object(quitting.address());
  writeFileSync(cliAuthPath(bob.program.home), JSON.stringify({ ...left, port }));
  assert.equal(await bob.orvel.error('devices'), stderr);
  // Now the request for the proof is cut off too. With no proof at all, the host counts as not
  // running, where a lost socket was reported as a lost connection.
  quitting.removeAllListeners('request').on('request', ({ socket }) => socket.destroy());
  assert.match(await bob.orvel.error('devices'), /Orvel is not running/);
});
