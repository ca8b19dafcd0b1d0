import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NOTES } from '../support/notes-table';
import { reviewScreen } from '../support/page-checks';
import { startScreens } from './fixture';

const { app, untilBoxes, declineNextQuestion, enterNewGroup } = await startScreens();
const WIDE = { widths: [1280] };
const editor = app.field('SQL Query');

const region = (name: string) => app.page.getByRole('region', { name, exact: true });
const openScreen = (name: string) => app.link(name).click();

async function run(query: string): Promise<void> {
  await editor.fill(query);
  await editor.press('Control+Enter');
}

/** The names in the bar, the active one with a star. */
function untilQueryTabs(...names: string[]): Promise<void> {
  return app.until(
    `[...document.querySelectorAll('[aria-label=Queries] [aria-current]')].map((tab) => tab.innerText + (tab.ariaCurrent === 'true' ? '*' : ''))`,
    names,
  );
}

test('the tables are listed, and compaction keeps their rows', async () => {
  await app.host.call('addNotes', 'one', 'two');
  await app.goTo('data-explorer');
  const notesRow = region('Registered Tables').getByRole('row', {
    name: new RegExp(`^${NOTES} system 2 `),
  });
  await notesRow.waitFor();
  await app.see('Personal Data');
  await reviewScreen(app.page, 'explorer-tables', WIDE);

  await app.button('Compact Database').click();
  await untilBoxes('Database compacted successfully!');
  const choose = async (item: RegExp) => {
    await app.button('Toggle Dropdown').click();
    await app.button(item).click();
  };
  declineNextQuestion();
  await choose(/^Extreme Compaction/);
  await untilBoxes(/^Extreme Compaction will/);
  await choose(/^Extreme Compaction/);
  await untilBoxes(/^Extreme Compaction will/, 'Database compacted successfully! (Extreme mode)');
  await choose(/^Reset Change Tracking/);
  await untilBoxes(/Continue\?$/, 'Change tracking reset successfully!');
  await notesRow.waitFor();
});

test('a query reads, says what is wrong with it, and writes only with the switch on', async () => {
  await openScreen('Query');
  await app.button('Show Users table schema').click();
  await app.button('Execute Query').click();
  await app.page.getByRole('cell', { name: 'publicBoxKey' }).waitFor();
  await reviewScreen(app.page, 'explorer-query', WIDE);

  const update = `UPDATE ${NOTES} SET stars = 5`;
  for (const [query, outcome] of [
    ['  ', 'Error: Please enter a query'],
    ['SELECT * FROM nowhere', /^Error: Query execution failed: no such table/],
    [update, /^Error: .*Write operations require enabling writes/],
    [`SELECT * FROM ${NOTES} WHERE stars = 5`, 'Query executed successfully but returned no rows.'],
    ['SELECT NULL AS nothing_here', /^1 row$/],
  ] as const) {
    await run(query);
    await app.see(outcome);
  }
  await app.page.getByRole('cell', { name: 'null' }).waitFor();
  await app.page.getByRole('switch', { name: 'Enable Writes' }).check();
  await run(update);
  await app.see('Query executed successfully. 2 rows affected.');
  await app.button('Clear').click();
  await app.see('Example Queries');
});

test('a long result is drawn as the user scrolls', async () => {
  await run(
    'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 50000) SELECT i FROM n',
  );
  await app.see('50000 rows');
  const cells = region('Query Results').getByRole('cell');
  const drawnCount = await cells.count();
  assert.ok(drawnCount < 1000);
  await cells.last().scrollIntoViewIfNeeded();
  await cells.nth(drawnCount).waitFor();
});

test('each query tab keeps its text and result, and the last typing outlives the screen', async () => {
  await app.button('New query tab').click();
  await app.button('New query tab').click();
  await untilQueryTabs('Query 1', 'Query 2', 'Query 3*');
  await app.see('Example Queries');
  await editor.fill('SELECT 3');
  await app.button('Query 1').click();
  await app.see('50000 rows');
  await app.button('Query 2').click();
  await app.button('Close tab').nth(1).click();
  await untilQueryTabs('Query 1', 'Query 3*');
  assert.equal(await editor.inputValue(), 'SELECT 3');

  // In one turn of the page, and with no focus to lose: only the closing can save this.
  await app.button('List all indexes').evaluate(async (example: HTMLElement) => {
    example.click();
    await Promise.resolve();
    location.hash = '#/data-explorer';
  });
  await region('Registered Tables').waitFor();
  await app.page.evaluate('OrvelSDK.waitForVariableWrites()');
  await app.reload();
  await openScreen('Query');
  await untilQueryTabs('Query 1', 'Query 3*');
  assert.match(await editor.inputValue(), /type='index'$/);
  assert.ok(!(await app.page.getByRole('switch').isChecked()));
});

test('a table is deleted only under its exact name, in a dialog that stays after a refusal but not over another tab', async () => {
  await openScreen('Tables');
  await app.button('Delete Users').click();
  await app.page.keyboard.type('users');
  assert.ok(await app.button('Delete Table').isDisabled());
  await app.field('Type Users to confirm:').fill('Users');
  await reviewScreen(app.page, 'explorer-delete', WIDE);
  await app.button('Delete Table').click();
  await untilBoxes(/^Error deleting table: .*built-in table/);
  await app.page.keyboard.press('Control+Tab');
  await app.page.getByRole('dialog').waitFor({ state: 'detached' });
  await app.page.keyboard.press('Control+Shift+Tab');

  await app.button(`Delete ${NOTES}`).click();
  await app.page.keyboard.type(`${NOTES}\n`);
  await region('Deleted Tables')
    .getByRole('row', { name: /^Notes.* (just now|\d+m ago)$/ })
    .waitFor();
  assert.equal(await app.button(`Delete ${NOTES}`).count(), 0);
  await region('Unregistered Tables').getByText('View SQL').last().click();
  await region('Deleted Tables').scrollIntoViewIfNeeded();
  await reviewScreen(app.page, 'explorer-deleted', WIDE);
});

test('a group has its own store and its own query tabs, and a narrow window only a notice', async () => {
  await enterNewGroup('Engine Room');
  await app.goTo('data-explorer');
  await app.page.getByText('Current Data Context').locator('..').getByText('Engine Room').waitFor();
  await openScreen('Query');
  await untilQueryTabs('Query 1*');
  assert.equal(await app.button('Close tab').count(), 0);
  await run('SELECT name FROM Groups');
  await app.page.getByRole('cell', { name: 'Engine Room' }).waitFor();

  await app.page.setViewportSize({ width: 992, height: 800 });
  await app.see(/^Query Executor is only available in the desktop application\./);
});
