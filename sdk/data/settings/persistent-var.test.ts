/*
 * Checks that a variable held in memory and its row in the settings table stay in step through
 * loads, quick writes, renames, conflicts, encryption and failures. Calling a variable without an
 * argument reads it, and calling it with one sets it at once, while the row follows later. The
 * tests therefore await loadingPromise, read afresh after a change, before they look at the table.
 * Each test opens its own ephemeral user context, and since variables are cached by context, none
 * leaks into another test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inspect } from 'node:util';
import { testUserContext } from '../../../test/support/user-context';
import { rpcServerCalls } from '../../events/rpc';
import { deterministicPvarId, newid } from '../../util/ids';
import { deviceVar, groupDeviceVar, groupUserVar, groupVar, userVar } from './persistent-var';
import { type PersistentVarRow, PersistentVars } from './persistent-vars-table';
import { updateVariable } from './update-variable';

/**
 * The options carry the user context, which selects both the store and the cache of variables. A
 * test that makes a variable without them would share the process's cache.
 */
async function openSettings() {
  const userContext = await testUserContext({ ephemeral: true });
  const table = PersistentVars(userContext.userDataContext);
  const written: unknown[] = [];
  // Records values in the order of the table's change events, whoever saved them, so a test can
  // count writes and not just see the last value.
  table.dataChanged.subscribe(({ dataObject }) => written.push(dataObject.value.value));
  return { userContext, table, written, options: { userContext, defaultValue: 'default' } };
}

/**
 * The changes are spread last, so a test can replace any field, such as the id for a row that does
 * not have the derived one.
 */
function row(value: unknown, changes?: Partial<PersistentVarRow>): PersistentVarRow {
  return { persistentVarId: '', name: 'v', scope: 'user', value: { value }, ...changes };
}

test('only the last of quick values is written, and neither a default nor an early one', async () => {
  const { table, written, options } = await openSettings();
  const variable = userVar('$v', options);
  // A value set before the load ends is dropped: the next assertion reads the default.
  variable('before the load');
  await variable.loadingPromise;
  assert.equal(variable(), 'default');
  // Each round is compared with what is stored when it ends. The first ends on the default with
  // nothing stored, so nothing is written; the second writes "c"; the third ends on "c" again and
  // writes nothing; the last writes "default", because the row now holds "c".
  for (const values of [['a', 'default'], ['b', 'c'], ['d', 'c'], ['default']]) {
    for (const value of values) variable(value);
    await variable.loadingPromise;
  }
  assert.deepEqual(written, ['c', 'default']);
  assert.equal((await table.get(deterministicPvarId('$v')))?.name, '$v');
  // An equal request must return the same object, or two variables would compete for one row.
  assert.equal(userVar('$v', options), variable);
});

test('a value set while the one before is being saved is not lost', async (t) => {
  const { table, options } = await openSettings();
  const variable = await userVar('v', options).loadingPromise;
  // The original is bound before the mock replaces it; otherwise the mock would call itself
  // without end.
  const save = table.save.bind(table);
  t.mock.method(table, 'save', (saved: PersistentVarRow) => {
    // Sets the second value in the middle of the first one's save. The condition keeps the save of
    // "second" from setting it once more.
    if (saved.value.value === 'first') variable('second');
    return save(saved);
  });
  variable('first');
  await variable.loadingPromise;
  // The property is read again, since a new promise may cover the write of the value that arrived
  // during the save.
  await variable.loadingPromise;
  assert.deepEqual([variable(), await table.getPersistentVarValue('v')], ['second', 'second']);
});

test('a value changed in place is written', async () => {
  const { userContext, table } = await openSettings();
  const variable = await userVar('v', { userContext, defaultValue: [0] }).loadingPromise;
  for (const item of [1, 2]) {
    // The push alters the very array that the variable holds, so the copy set next has equal
    // content. A comparison with that live array would find no change and skip the write; the
    // rounds must store [0, 1] and then [0, 1, 2].
    variable().push(item);
    variable([...variable()]);
    await variable.loadingPromise;
  }
  assert.deepEqual(await table.getPersistentVarValue('v'), [0, 1, 2]);
});

test('a variable follows its row without writing back, and returns after a delete', async () => {
  const { table, written, options } = await openSettings();
  const variable = await userVar('v', options).loadingPromise;
  await table.save(row('from elsewhere'));
  await variable.loadingPromise;
  // The single event is the save from elsewhere. A second one would mean that the variable had
  // written the value back.
  assert.deepEqual([variable(), written.length], ['from elsewhere', 1]);
  await variable.delete();
  assert.deepEqual([variable(), await table.count()], ['default', 0]);
  // The same object must stay usable after its row is deleted.
  variable('again');
  await variable.loadingPromise;
  assert.equal(await table.getPersistentVarValue('v'), 'again');
});

test('a variable that was handed its stored value can be set back to its default', async () => {
  const { table, options } = await openSettings();
  await table.save(row('stored'));
  const variable = await userVar('v', { ...options, dbValue: 'stored' }).loadingPromise;
  // The default differs from the stored value that was handed in, so it counts as a change and
  // must reach the row.
  variable('default');
  await variable.loadingPromise;
  assert.equal(await table.getPersistentVarValue('v'), 'default');
});

for (const [scope, make] of Object.entries({ groupVar, groupDeviceVar, groupUserVar })) {
  test(`a ${scope} follows the active group, and each value stays with its own`, async () => {
    const { userContext, table, options } = await openSettings();
    const group = userContext.getDataContext(newid());
    const variable = await make('v', options).loadingPromise;
    variable('personal');
    // Switching the active context makes the variable load again, so its promise is awaited before
    // each read.
    group.setAsDefault();
    await variable.loadingPromise;
    assert.equal(variable(), 'default');
    variable('of the group');
    userContext.userDataContext.setAsDefault();
    await variable.loadingPromise;
    assert.equal(variable(), 'personal');
    // A group variable lies in the group's own table under its plain name. The other two lie in
    // the personal table, with the group's id added to the name.
    const stored =
      make === groupVar
        ? PersistentVars(group).getPersistentVarValue('v')
        : table.getPersistentVarValue(`v_${group.dataContextId}`);
    assert.equal(await stored, 'of the group');
  });
}

test('variables of one name but different scopes keep their values, whichever comes first', async () => {
  const makers = { deviceVar, userVar, groupVar };
  for (const [firstName, first] of Object.entries(makers)) {
    for (const [secondName, second] of Object.entries(makers)) {
      // Three makers give six ordered pairs. No group is active, so all three scopes use the
      // personal table and want the name "v", which its unique index grants to one row only.
      if (first === second) continue;
      const { table, options } = await openSettings();
      const read = async (make: typeof userVar) => (await make('v', options).loadingPromise)();
      await updateVariable(first('v', options), () => 'first');
      // The second variable must read its default, although a row for the first exists under the
      // shared name.
      const unset = await read(second);
      await updateVariable(second('v', options), () => 'second');
      const values = [unset, await read(first), await read(second)];
      assert.deepEqual(values, ['default', 'first', 'second'], `${firstName}, ${secondName}`);
      assert.equal(await table.count(), 2);
    }
  }
});

test('a renamed variable keeps its value when its old name is used again', async () => {
  const { table, options } = await openSettings();
  const renamed = await table.save(row('old'));
  // Only the name is edited, so the row keeps the id derived from "v". Storing "v" again must
  // first move this row to the id of "w", or the new value would land on the old one.
  await table.save({ ...renamed, name: 'w' }, { editedFields: ['name'] });
  await updateVariable(userVar('v', options), () => 'new');
  const values = ['v', 'w'].map((name) => table.getPersistentVarValue(name));
  assert.deepEqual(await Promise.all(values), ['new', 'old']);
});

test('a row with a legacy id moves to its derived id, with its value', async () => {
  const { table, options } = await openSettings();
  const legacy = await table.save(row('old', { persistentVarId: newid() }));
  assert.equal((await userVar('v', options).loadingPromise)(), 'old');
  // The whole row is compared, so the move must keep its modification time too, and leave no
  // second row behind.
  assert.deepEqual(await table.list(), [{ ...legacy, persistentVarId: deterministicPvarId('v') }]);
});

test('a row with a legacy id takes its derived id back from a variable that was renamed', async () => {
  const { table, options } = await openSettings();
  const renamed = await table.save(row('renamed'));
  await table.save({ ...renamed, name: 'w' }, { editedFields: ['name'] });
  await table.save(row('legacy', { persistentVarId: newid() }));
  // The row now named "w" still holds the id derived from "v". The migration moves it aside first;
  // without that step it would pass for an existing "v", and the legacy row would be deleted in
  // its favour.
  assert.equal((await userVar('v', options).loadingPromise)(), 'legacy');
  const values = ['v', 'w'].map((name) => table.getPersistentVarValue(name));
  assert.deepEqual(await Promise.all(values), ['legacy', 'renamed']);
});

test('when another row has taken the name, its value wins', async (t) => {
  const { table, options } = await openSettings();
  t.mock.method(console, 'warn', () => {});
  const variable = await userVar('v', options).loadingPromise;
  const save = table.save.bind(table);
  t.mock.method(table, 'save', async (ours: PersistentVarRow) => {
    // Puts a row with the same name under another id just before ours is saved, so that ours meets
    // the unique index.
    await save(row('theirs', { persistentVarId: newid() }));
    return save(ours);
  });
  variable('ours');
  await variable.loadingPromise;
  assert.equal(variable(), 'theirs');
});

test('of two rows with one name the derived id survives, with the newer content', async () => {
  const { table } = await openSettings();
  const derived = row('derived', { persistentVarId: deterministicPvarId('v'), modifiedAt: 5 });
  const legacy = row('legacy', { persistentVarId: '0'.repeat(25), modifiedAt: 5 });
  const newer = { ...legacy, modifiedAt: 6, description: 'd' };
  const loserId = legacy.persistentVarId;
  // With equal times the kept row's content stays. The arguments come in the other order below,
  // because the outcome must not depend on which row is first.
  assert.deepEqual(table.resolveUniqueConflict(legacy, derived), { winner: derived, loserId });
  // Time 6 beats 5, so the legacy row gives the content, while the derived id is still the one
  // that survives.
  assert.deepEqual(table.resolveUniqueConflict(derived, newer), {
    winner: { ...newer, persistentVarId: derived.persistentVarId },
    loserId,
  });
  // Rows with different names do not conflict, so there is nothing to resolve.
  assert.equal(table.resolveUniqueConflict(derived, { ...legacy, name: 'w' }), undefined);
});

test('a secret is encrypted exactly once', async (t) => {
  const { table, options } = await openSettings();
  // The brackets make each round of encryption visible: a value encrypted twice would read
  // "<<token>>".
  t.mock.method(rpcServerCalls, 'encryptData', async (text: string) => `<${text}>`);
  const plain = await table.save(row('plain'));
  await assert.rejects(table.replaceEncryptedValue(plain, 'x'), /variable v is not a secret/);
  const variable = await userVar('v', { ...options, isSecret: true }).loadingPromise;
  variable('token');
  await variable.loadingPromise;
  assert.equal(variable(), '<token>');
  // The row comes back with the value that is already stored, which the table takes as encrypted
  // and leaves alone.
  const stored = await table.save((await table.findOne())!);
  assert.equal(stored.value.value, '<token>');
  // This path stores the value as given, without encrypting it, and the variable follows the row.
  await table.replaceEncryptedValue(stored, '[rotated]');
  assert.equal(variable(), '[rotated]');
  // A null secret becomes empty text before encryption, hence "<>".
  assert.equal((await table.save({ ...stored, value: { value: null } })).value.value, '<>');
});

test('a secret that cannot be encrypted fails, is not logged, and the next one is saved', async (t) => {
  const { table, options } = await openSettings();
  const logged = t.mock.method(console, 'error', () => {});
  // The declared result is unknown so that a later implementation may return a string.
  const encrypt = t.mock.method(rpcServerCalls, 'encryptData', async (): Promise<unknown> => null);
  const variable = await userVar('v', { ...options, isSecret: true }).loadingPromise;
  variable('hunter2');
  await assert.rejects(variable.loadingPromise, /could not be encrypted/);
  assert.equal(await table.count(), 0);
  // Unlimited depth matters: by default inspect cuts off nested objects, and a logged secret could
  // hide below that level.
  const log = inspect(logged.mock.calls[0]?.arguments, { depth: null });
  assert.match(log, /Error saving persistent var/);
  assert.doesNotMatch(log, /hunter2/);
  // The failure must not block the variable: the next value is encrypted and saved as usual.
  encrypt.mock.mockImplementation(async () => 'sealed');
  variable('hunter3');
  await variable.loadingPromise;
  assert.equal(await table.getPersistentVarValue('v'), 'sealed');
});

test('an update that failed is written when it is asked for again', async (t) => {
  const { table, options } = await openSettings();
  t.mock.method(console, 'error', () => {});
  // Only the first save fails; after it the original method is back.
  t.mock.method(table, 'save', () => Promise.reject(new Error('busy')), { times: 1 });
  const update = () => updateVariable(userVar('v', options), () => 'wanted');
  await assert.rejects(update(), /busy/);
  // The variable may already hold "wanted" from the failed attempt, so the write must depend on
  // what was stored and not on what is in memory.
  await update();
  assert.equal(await table.getPersistentVarValue('v'), 'wanted');
});

test('after a failed load an update fails too, until the stored value can be read', async (t) => {
  const { table, options } = await openSettings();
  await table.save(row('stored'));
  t.mock.method(console, 'error', () => {});
  // Two failures, so that both the load and the first update meet one. The load's promise still
  // resolves, and it is the update that rejects.
  t.mock.method(table, 'list', () => Promise.reject(new Error('busy')), { times: 2 });
  const variable = await userVar('v', options).loadingPromise;
  const append = (text: string) => updateVariable(variable, (value) => value + text);
  await assert.rejects(append(' lost'), /busy/);
  // A plain write must not replace a value that nobody has seen.
  variable('blind');
  await variable.loadingPromise;
  assert.equal(await table.getPersistentVarValue('v'), 'stored');
  // Started together, the updates must run one after the other, each on the result of the one
  // before: "stored", "stored a", "stored a b".
  await Promise.all([append(' a'), append(' b')]);
  assert.equal(await table.getPersistentVarValue('v'), 'stored a b');
});
