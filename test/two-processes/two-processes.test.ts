/*
 * Runs a host and a client as separate processes and checks what passes between them: rows, change
 * events, settings, console lines and refusals. startPair brings both up in the order they need,
 * and the tests then drive them by named commands, typed after the two programs. A later host can
 * be given the home folder of an earlier one, and so opens the same store. What arrives by event
 * is awaited with `eventually`, since the command that causes it may answer sooner.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { newDbSecret } from '../../sdk/identity/credential-record';
import { FieldType } from '../../sdk/orm/types';
import { deterministicPvarId, newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { NOTES } from '../support/notes-table';
import { startProgram } from '../support/program';
import type { commands as clientCommands } from './client';
import type { HostSetup, commands as hostCommands } from './host';

/**
 * The same for all tests, so that a second host finds the store that the first one wrote for this
 * user.
 */
const userId = newid();
const note = (title: string) => ({ noteId: newid(), title });

async function startClient(t: TestContext) {
  const client = await startProgram<typeof clientCommands>('test/two-processes/client.ts', {
    env: { ORVEL_IS_CLIENT: 'true' },
  });
  // Registered as soon as the process runs, so it is stopped even if a later step of the test
  // throws.
  t.after(() => client.stop());
  return client;
}

async function startPair(t: TestContext, setup: Partial<HostSetup> = {}, home?: string) {
  // Picked here because both sides need it: the host through its environment, the client as an
  // argument of `connect`.
  const port = await freePort();
  const host = await startProgram<typeof hostCommands>('test/two-processes/host.ts', {
    home,
    env: { FRONTEND_PORT: String(port) },
  });
  t.after(() => host.stop());
  const client = await startClient(t);
  // Must be answered before `connect`: it yields the token, and the server listens only once it is
  // done. A store that cannot be opened makes startPair reject here.
  const { token, storePath } = await host.call('start', { userId, ...setup });
  await client.call('connect', port, token, userId);
  return { host, client, port, storePath };
}

test('a client saves, lists and deletes rows, and hears every change once', async (t) => {
  const groupId = newid();
  const { host, client } = await startPair(t, { groupId });
  const saved = await client.call('save', { noteId: '', title: 'a' });
  // The saved row carries its id, so this is an update and not a second insert.
  await client.call('save', { ...saved, title: 'b' });
  const ofHost = await host.call('save', note('of the host'));
  const synced = await host.call('saveBelowTable', note('synced'));
  await client.call('save', note('shared'), {}, groupId);
  await client.call('delete', saved.noteId);
  // The first row is deleted and `shared` lies in the group, which leaves two, sorted by title.
  assert.deepEqual(await client.call('list'), [ofHost, synced]);
  // Compares the whole list, so an event heard twice fails the test just as a missing one does.
  await eventually(async () =>
    assert.deepEqual(await client.call('heard'), [
      'local insert a',
      'local update b',
      'local insert of the host',
      'remote insert synced',
      'group shared',
      'local delete b',
    ]),
  );
});

test('a client pages through rows, newest first', async (t) => {
  const { client } = await startPair(t);
  // With pages of 10 this makes four full pages and a last one of 5, so both kinds of page end are
  // crossed.
  await client.call('saveDated', 45);
  const expected = Array.from({ length: 45 }, (_, index) => 44 - index);
  assert.deepEqual(await client.call('secondsNewestFirst', 10), expected);
});

test('rows and settings survive a kill, a new field, and the loss of the package', async (t) => {
  const first = await startPair(t);
  const kept = await first.client.call('save', { ...note('a private title'), stars: 3 });
  await first.client.call('setSetting', 'colour', 'blue');
  // Leaves the host no time to close its store, so whatever it has confirmed must already be on
  // the disk.
  await first.host.stop('SIGKILL');

  const moreFields = [{ name: 'rank', type: FieldType.number, defaultValue: 7 }];
  const second = await startPair(t, { moreFields }, first.host.home);
  // The row was saved before `rank` existed, and gets its default value of 7.
  assert.deepEqual(await second.client.call('list'), [{ ...kept, rank: 7 }]);
  assert.equal(await second.client.call('setting', 'colour'), 'blue');
  await second.host.stop('SIGINT'); // closes the store, which folds its log into the file
  assert.ok(!readFileSync(second.storePath).includes(kept.title));

  // No field is passed this time, so `rank` can only be known from what the second host left in
  // the store.
  const third = await startPair(t, { lacksDefinition: true }, first.host.home);
  assert.deepEqual(await third.client.call('list'), [{ ...kept, rank: 7 }]);
});

test("a client's settings follow the host's, which encrypts and moves them", async (t) => {
  const { host, client } = await startPair(t);
  // The id is random, and the setting must still be found by its name.
  await host.call('saveLegacySetting', newid(), 'colour', 'red');
  assert.equal(await client.call('setting', 'colour'), 'red');
  await host.call('setSetting', 'colour', 'green');
  await eventually(async () => assert.equal(await client.call('setting', 'colour'), 'green'));
  await client.call('setSetting', 'token', 'plain', true);
  // The client reads back what `encryptData` made of the value, not the text that it sent.
  assert.equal(await client.call('setting', 'token'), '<plain>');
  // There are two rows and not three: the one with the random id has given way to one whose id is
  // derived from the name.
  const rows = await host.call('settingRows');
  assert.deepEqual(
    rows.map(({ persistentVarId, value }) => [persistentVarId, value.value]),
    [
      [deterministicPvarId('colour'), 'green'],
      [deterministicPvarId('token'), '<plain>'],
    ],
  );
});

test("a client's console appears in the host's", async (t) => {
  const { host, client } = await startPair(t);
  await host.call('keepConsole');
  await client.call('log', 'hello from the window');
  await eventually(() => assert.match(host.output, /\[ui\].* hello from the window/));
});

test('bad calls are refused with their own texts, write nothing and leave the host up', async (t) => {
  const { host, client, port } = await startPair(t);
  const hostOnly = 'writtenAt is host-only; use signAndSave to sign a new change';
  const notFound = (method: string) => `Method ${method} not found on table ${NOTES}`;
  // A call lists the arguments of `tableMethodCall`: context id, table, method, then those of the
  // method. A string must equal the whole message, while `/./` accepts any message that is not
  // empty.
  const cases: [call: unknown[], message: string | RegExp][] = [
    [[], 'tableName is required for tableMethodCall'],
    [['abc', NOTES, 'list'], 'groupId is not a valid id: abc'],
    [[userId, 'Nil', 'list'], 'There is no instantiated table or registered definition for Nil'],
    [[userId, NOTES, 'fly'], notFound('fly')],
    [[userId, NOTES, 'constructor'], notFound('constructor')],
    [[userId, NOTES, 'bulkSave', [note('a')], { writtenAt: 1 }], notFound('bulkSave')],
    [[userId, NOTES, ['save'], note('a'), { writtenAt: 1 }], notFound('save')],
    [[userId, NOTES, 'save', note('a'), { writtenAt: null }], hostOnly],
    [
      [userId, NOTES, 'save', note('a'), { editedFields: 'title' }],
      'editedFields must be a list of field names',
    ],
    [[userId, NOTES, 'save', { title: 5 }], /^Validation on insert failed for Notes_/],
    [[userId, NOTES, 'list', { title: { $like: 'a' } }], 'Unknown operator: $like'],
    [[userId, NOTES, 'save', 'no record'], /./],
    [[userId, NOTES, 'save'], /./],
  ];
  // The cases run in turn against one host, so each also shows that the one before left it
  // running.
  for (const [call, message] of cases) {
    await assert.rejects(client.call('callHost', ...call), { message });
  }
  // A second client, because the first is already connected with the right token.
  const stranger = await startClient(t);
  await assert.rejects(stranger.call('connect', port, 'wrong', userId), {
    message: 'unauthorized',
  });
  // None of the refused saves above has left a row.
  assert.equal(await client.call('callHost', '', NOTES, 'count'), 0);
  await eventually(() => assert.match(host.output, /dataContextId not provided/));

  await host.stop('SIGINT');
  // With the host gone, this text can only come from the client's own check, made before anything
  // is sent.
  await assert.rejects(client.call('save', note('a'), { writtenAt: 1 }), { message: hostOnly });
});

test('a wrong key, or a file that is no database, fails the start-up and changes nothing', async (t) => {
  const { host, client, storePath } = await startPair(t);
  await client.call('save', note('a'));
  // Closes the store, so that its file is at rest before its bytes are compared.
  await host.stop('SIGINT');
  async function assertRefused(setup: Partial<HostSetup>) {
    // The rejection alone would not show that the file was left as it was, so its bytes are
    // compared too.
    const before = readFileSync(storePath);
    await assert.rejects(startPair(t, setup, host.home), /file is not a database/);
    assert.ok(readFileSync(storePath).equals(before));
  }
  await assertRefused({ dbSecret: newDbSecret() });
  // The first key still opens the store and finds its one row, so the refused start did no damage.
  const intact = await startPair(t, {}, host.home);
  assert.equal(await intact.host.call('count'), 1);
  // The host must have closed the file before the test overwrites it.
  await intact.host.stop('SIGINT');
  writeFileSync(storePath, 'a shopping list\n'.repeat(1000));
  await assertRefused({});
});
