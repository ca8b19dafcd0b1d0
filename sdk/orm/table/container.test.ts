/*
 * Checks how a table container takes, keeps and drops definitions, working through a test user
 * context. Definitions arrive along two paths: from code, by registration or getTable, and from
 * rows saved in the definitions table as if another device had sent them. The tests share
 * openContainer, except the one about memory, which builds its own group so that nothing outside
 * holds it. Recording and garbage collection go on after the call that starts them, so assertions
 * on their results have to wait.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { eventually } from '../../../test/support/eventually';
import { NOTES, notesMetaData } from '../../../test/support/notes-table';
import { testUserContext } from '../../../test/support/user-context';
import { TableDefinitions } from '../../data/table-definitions';
import { getFullTableName } from '../../util/full-table-name';
import { newid } from '../../util/ids';
import { FieldType, type ITableMetaData } from '../types';

/**
 * A fifth field: the notes table has four without it, so the field count tells the two definitions
 * apart.
 */
const COLOUR = { name: 'colour', type: FieldType.string, optional: true };

async function openContainer(t: TestContext) {
  const { userDataContext } = await testUserContext();
  const logged: string[] = [];
  // Just the first argument is kept, so an error object that is passed after the text does not
  // show up in `logged`. The test context undoes the mocks when the test ends.
  for (const level of ['warn', 'error'] as const) {
    t.mock.method(console, level, (text: string) => logged.push(text));
  }
  const rows = TableDefinitions(userDataContext);
  return { container: userDataContext.tableContainer, rows, logged };
}

const rowOf = (metaData: ITableMetaData) => ({
  tableId: metaData.tableId!,
  name: getFullTableName(metaData),
  metaData,
  versionNumber: metaData.versionNumber ?? 0,
});

test('one refused definition registers none', async (t) => {
  const { container } = await openContainer(t);
  const refusals = [
    [{ name: 'Other', tableId: 'x' }, /^Error: Invalid tableId x for table Other/],
    [{ name: 'notes', tableId: newid() }, /differs only in case/],
  ] as const;
  // The sound definition comes first in each pair, so registering one by one would leave it behind
  // when the second throws. The second pair also shows that names are compared within one batch,
  // as the first is merely staged by then.
  for (const [changes, text] of refusals) {
    const definitions = [{ metaData: notesMetaData() }, { metaData: notesMetaData(changes) }];
    assert.throws(() => container.registerTableDefinitions(definitions), text);
    assert.throws(() => container.getTable(NOTES), {
      message: `There is no instantiated table or registered definition for ${NOTES}`,
    });
  }
});

test('only a changed definition, with overwrite, replaces the instance', async (t) => {
  const { container, logged } = await openContainer(t);
  const announced: number[] = [];
  // Added first, so the next listener hears of changes only if this one's failure is caught.
  container.onDefinitionChanged(() => assert.fail('a broken listener'));
  container.onDefinitionChanged(({ fields }) => announced.push(fields.length));
  const changed = notesMetaData({}, [COLOUR]);
  container.registerTableDefinition({ metaData: notesMetaData() });
  const first = container.getTable(NOTES);
  container.registerTableDefinition({ metaData: notesMetaData() }, { overwrite: true });
  container.registerTableDefinition({ metaData: changed });
  assert.equal(container.getTable(changed), first);
  container.registerTableDefinition({ metaData: changed }, { overwrite: true });
  assert.equal(container.getTable(NOTES).metaData, changed);
  // Four registrations give two announcements: 4 fields for the first, nothing for the identical
  // one or the one without overwrite, then 5.
  assert.deepEqual(announced, [4, 5]);
  assert.ok(logged.includes(`Table ${NOTES} is already registered.`));
});

test('a definition is recorded when it is new, of a higher version, or was deleted', async (t) => {
  const { container, rows, logged } = await openContainer(t);
  const recorded = () => rows.get(notesMetaData().tableId!);
  await container.saveTableDefinition(notesMetaData());
  // Both have version 0, so this one is skipped with a logged error and the row keeps its four
  // fields.
  await container.saveTableDefinition(notesMetaData({}, [COLOUR]));
  assert.equal((await recorded())?.metaData.fields.length, 4);
  assert.match(logged.join(), /two different definitions with the same versionNumber \(0\)/);

  const second = notesMetaData({ versionNumber: 1 }, [{ ...COLOUR, defaultValue: () => 'red' }]);
  await container.saveTableDefinition(second);
  // A function cannot be stored: the recorded field has lost its defaultValue and equals plain
  // COLOUR.
  assert.deepEqual((await recorded())?.metaData.fields.at(-1), COLOUR);

  await rows.save({ ...(await recorded())!, deleted: new Date() });
  assert.deepEqual(await container.getDeletedTableNames(), [NOTES]);
  // First use starts a recording that is not awaited here. It finds the row deleted and saves it
  // again without the mark, although the version is still 1.
  container.getTable(second);
  await eventually(async () => assert.deepEqual(await container.getDeletedTableNames(), []));
});

test('tables that are first used in one turn are all recorded', async (t) => {
  const { container, rows } = await openContainer(t);
  for (const name of ['A', 'B', 'C']) container.getTable(notesMetaData({ name, tableId: newid() }));
  // Each getTable queues its recording before it returns, so this wait covers all three. The
  // definitions table has no tableId and adds no row of its own.
  await container.whenDefinitionsRecorded();
  assert.equal(await rows.count(), 3);
});

test('the tables of a removed group leave memory', async () => {
  setFlagsFromString('--expose-gc');
  const userContext = await testUserContext();
  // The inner function keeps `group` out of this scope, where it could hold the container. Asking
  // for an unknown fallback starts the subscription to the definition rows, one more link that
  // must not keep the container alive.
  const removed = await (async () => {
    const group = userContext.getDataContext(newid());
    await group.tableContainer.getTable(notesMetaData()).save({ title: 'a' });
    await group.tableContainer.getFallbackTable('Unknown');
    userContext.removeGroupDataContext(group.dataContextId);
    return new WeakRef(group.tableContainer);
  })();
  await eventually(() => {
    // V8 gives gc to contexts that are created after the flag was set, hence a new one.
    runInNewContext('gc()');
    assert.ok(removed.deref() === undefined);
  });
});

test('a table known only from a synced row follows that row', async (t) => {
  const { container, rows } = await openContainer(t);
  // Finds nothing, but starts the subscription through which the rows saved below reach the
  // container.
  assert.equal(await container.getFallbackTable(NOTES), null);
  await rows.save(rowOf(notesMetaData()));
  assert.equal(await container.canResolveTable(NOTES), true);
  await (await container.getFallbackTable(NOTES))!.save({ title: 'kept' });

  t.mock.method(console, 'log', () => {});
  const newer = rowOf(notesMetaData({ versionNumber: 1 }, [COLOUR]));
  await rows.save(newer);
  assert.equal(container.getTable(NOTES).metaData.versionNumber, 1);
  // The instance is a new one over the same stored rows: what was saved under version 0 is found
  // under version 1.
  assert.equal(await container.getTable(NOTES).count({ title: 'kept' }), 1);

  const local = rowOf(notesMetaData({ localOnly: true, versionNumber: 2 }));
  await rows.save(local);
  assert.ok(container.getLocalOnlyTableNames().includes(NOTES));

  await rows.save({ ...local, deleted: new Date() });
  assert.equal(await container.getFallbackTable(NOTES), null);
  assert.equal(await container.canResolveTable(NOTES), false);
});

test('a synced row replaces no definition from code, and an unsound one is no table', async (t) => {
  const { container, rows } = await openContainer(t);
  const fromCode = notesMetaData();
  container.registerTableDefinition({ metaData: fromCode });
  // True says that the table can be had, not that the row was taken: even version 9 does not
  // displace code.
  assert.ok(
    container.registerFromTableDefinitionRecord(rowOf(notesMetaData({ versionNumber: 9 }))),
  );
  assert.equal(container.getTable(NOTES).metaData, fromCode);
  // The first name clashes by case with the registered table, the second fails the definition
  // rules. Both rows can be saved, since the check comes when the container wants to use them.
  for (const name of ['notes', 'x"; DROP TABLE y']) {
    const row = await rows.save(rowOf(notesMetaData({ name, tableId: newid() })));
    assert.equal(await container.canResolveTable(row.name), false);
    assert.equal(await container.getFallbackTable(row.name), null);
  }
});
