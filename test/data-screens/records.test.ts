// Value types, variables, tools and the search that finds them, in order.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { reviewScreen } from '../support/page-checks';
import { admit, newUser, startPeer } from '../support/peers';
import { startScreens } from './fixture';

const { app, openTab, untilBoxes, enterNewGroup } = await startScreens();
const save = app.button('Save Changes');
const search = app.field('Search across apps, tools, types, and people...');

const untilClean = () => save.and(app.page.locator(':disabled')).waitFor();
const stored = async (name: string) => (await app.host.call('variable', name)) ?? assert.fail(name);

async function create(noun: string, text: string): Promise<void> {
  await app.field(`Search or create ${noun}`).fill(text);
  await app.page.keyboard.press('Enter');
}

async function saveChanges(): Promise<void> {
  await save.click();
  await untilClean();
}

async function chooseFromSaveMenu(label: string): Promise<void> {
  await app.button('Toggle Dropdown').click();
  await app.button(label).click();
  await untilBoxes(/^Are you sure/);
}

test('the screens are registered under their fixed ids and priorities', async () => {
  const routes = await app.page.evaluate<string[]>(
    `getOrvelUIRoutes().map(({ orvelUIId, priority }) => orvelUIId + ' ' + priority)`,
  );
  for (const id of [
    'data-explorer-list-ui',
    'data-explorer-query-ui',
    '00m5fshz2g6ea23v8z6y0a1cj',
    '00m5fshz2g6ea23v8z6y0a1ci',
  ]) {
    assert.ok(routes.includes(`${id} 2`), id);
  }
});

test('a value type is created, edited and stored', async () => {
  await app.goTo('peer-types');
  await create('value type', 'my new  type');
  await app.button('Close my_new_type').waitFor();
  await untilClean();

  await app.field('Name:').press('Home');
  await app.page.keyboard.type('a b!c ');
  await app.field('Icon Class:').fill('bi bi-rocket');
  await app.field('Description').fill('Flies far');
  await reviewScreen(app.page, 'value-type');
  await openTab('Schema');
  await app.page.getByRole('combobox', { name: 'Kind of schema' }).selectOption('simple');
  await app.page.getByRole('combobox', { name: 'Value Type:' }).selectOption('number');
  await saveChanges();
  const [{ peerTypeId, ...row } = assert.fail()] = await app.host.call('valueTypes');
  assert.deepEqual(
    [row.name, row.iconClass, row.description, row.schema.type, row.schema.fields[0]?.type],
    ['a_bc_my_new_type', 'bi bi-rocket', 'Flies far', 'simple', 'number'],
  );
});

test('the list follows the table, and opening a row is no edit', async () => {
  await app.goTo('peer-types');
  await app.link('a_bc_my_new_type').waitFor();
  // The editor would spell this description differently.
  const description = '* snake_case\n* __bold__';
  const schema = { type: 'none' as const, fields: [] };
  await app.host.call('saveValueType', { peerTypeId: newid(), name: '', description, schema });
  await app.link('<empty-name>').waitFor();
  await reviewScreen(app.page, 'value-types');
  await app.field('Search or create value type').fill('snake');
  await app.link('a_bc_my_new_type').waitFor({ state: 'detached' });

  await app.link('<empty-name>').click();
  await openTab('Info');
  await app.field('Description').getByText('snake_case').waitFor();
  await app.button('Close Type').waitFor();
  assert.ok(await save.isDisabled());

  await app.field('Icon Class:').fill('bi bi-bug');
  await chooseFromSaveMenu('Discard Changes');
  await untilClean();
  assert.equal(await app.field('Icon Class:').inputValue(), '');
  await chooseFromSaveMenu('Delete');
  await app.link('a_bc_my_new_type').waitFor();
  assert.equal((await app.host.call('valueTypes')).length, 1);
});

test('a variable keeps its text to the letter, and a secret reaches only the clipboard', async () => {
  const text = 'sk_live_*a*`b`\\c';
  await app.goTo('variables');
  await create('environment variable', 'api  key');
  await app.button('Scope: User').waitFor();
  await untilClean();
  await app.field('Value:').fill(text);
  await saveChanges();
  assert.equal((await stored('api_key')).value.value, text);
  await reviewScreen(app.page, 'variable');

  const masked = app.page.locator('input[type=password]');
  const copy = async (expected: string) => {
    await app.button('Copy Value').click();
    await eventually(async () => assert.equal(await app.host.call('clipboard'), expected));
  };
  await app.page.getByRole('checkbox', { name: 'Is Secret:' }).check();
  await saveChanges();
  const encrypted = (await stored('api_key')).value.value;
  assert.notEqual(encrypted, text);
  assert.equal(await masked.inputValue(), encrypted);
  await copy(text);

  await masked.click();
  await app.page.keyboard.type('another');
  await saveChanges();
  await copy('another');

  const isSecret = app.page.getByRole('checkbox', { name: 'Is Secret:' });
  await isSecret.uncheck();
  await save.click();
  await untilBoxes(/^Save failed: api_key is stored encrypted\. .+ enter its value again$/);
  await copy('another');
  await app.field('Value:').fill('another');
  await saveChanges();
  assert.equal((await stored('api_key')).value.value, 'another');
  await isSecret.check();
  await saveChanges();
});

test('variables are parted by who made them, a name is taken once, and only texts are edited', async () => {
  await app.goTo('variables');
  await app.link('api_key').waitFor();
  assert.equal(await app.link('hasShownWelcomeModal').count(), 0);
  await create('environment variable', 'api key');
  await untilBoxes(/^Save failed: /);
  assert.equal((await stored('api_key')).isSecret, true);

  await openTab('System');
  await app.link('hasShownWelcomeModal').waitFor();
  assert.equal(await app.link('api_key').count(), 0);
  await reviewScreen(app.page, 'variables');
  await app.link('hasShownWelcomeModal').click();
  await app.see('This boolean value is read-only here');
  assert.equal(await app.field('Value:').inputValue(), 'true');
  assert.ok(await app.page.getByRole('checkbox', { name: 'Is Secret:' }).isDisabled());

  const row = {
    persistentVarId: newid(),
    name: 'list',
    scope: 'user' as const,
    value: { value: [1] },
  };
  await app.host.call('saveVariable', row);
  await app.goTo(`variables/${row.persistentVarId}`);
  await app.see('This object value is read-only here');
  await app.goTo(`variables/${newid()}`);
  await app.see('Variable not found');
});

test('a save keeps what is typed while it runs, and undoes nothing of others unasked', async (context) => {
  const link = await app.takeLink();
  context.after(link.restore);
  const row = {
    persistentVarId: newid(),
    name: 'shared',
    scope: 'user' as const,
    value: { value: 'a' },
  };
  await app.host.call('saveVariable', row);
  await app.goTo(`variables/${row.persistentVarId}`);
  const value = app.field('Value:');
  await value.fill('b');
  await link.cut();
  await app.host.call('saveVariable', { ...row, description: 'Theirs' });
  await save.click();
  await value.press('End');
  await app.page.keyboard.type('c');
  link.restore();
  await app.field('Description').getByText('Theirs').waitFor();
  assert.deepEqual([await value.inputValue(), await save.isEnabled()], ['bc', true]);
  assert.equal((await stored('shared')).value.value, 'b');
  await saveChanges();
  const saved = await stored('shared');
  assert.deepEqual([saved.value.value, saved.description], ['bc', 'Theirs']);

  await app.host.call('saveVariable', { ...saved, value: { value: 'theirs' } });
  await value.fill('mine');
  await save.click();
  await untilBoxes(/^Save failed: Value was changed elsewhere meanwhile/);
  await saveChanges();
  assert.equal((await stored('shared')).value.value, 'mine');
});

test("a tool's screen shows what the host's catalog knows of it", async () => {
  await app.goTo('tools/tests');
  await app.page.locator('a[href^="#tools/"]').first().waitFor();
  await reviewScreen(app.page, 'tools');
  await app.field('Search tools').fill('copyVariableToClipboard');
  await app.link(/copyVariableToClipboard/).click();
  await app.see(/^\w+@1$/);
  await app.see(/^contract$/);
  await app.see(/^\w+\+? \(\d+\)$/);
  await reviewScreen(app.page, 'tool');
  await openTab('Schema');
  const input = app.page.getByRole('region', { name: 'Input Schema' });
  await input.getByRole('row', { name: /^persistentVarId \w+ Yes/ }).waitFor();
  await input.getByRole('row', { name: /^groupId \w+ No/ }).waitFor();
  await reviewScreen(app.page, 'tool-schema');
  await app.goTo(`tools/${newid()}`);
  await app.see('Tool not found');
});

test('the search finds apps, tools, types and people, and opens them', async () => {
  await app.goTo('/SEARCH?x=1');
  await app.see('Search across everything');
  await reviewScreen(app.page, 'search-empty');
  await app.page.keyboard.type('no such thing');
  await app.see('Try different keywords');
  await search.fill('type');
  await app.button(/^a_bc_my_new_type/).waitFor();
  await reviewScreen(app.page, 'search');

  for (const [text, card, route] of [
    ['explorer', /^Data System App$/, /^data-explorer$/],
    ['copyVariableToClipboard', /copyVariableToClipboard Tool$/, /^tools\/\w+$/],
    ['my_new', /^a_bc_my_new_type Type$/, /^peer-types\/\w+$/],
    ['lovelace', /^Ada Lovelace Person$/, /^identity\/people\/\w+$/],
  ] as const) {
    await search.fill(text);
    await app.button(card).click();
    assert.match(await app.page.evaluate<string>('OrvelUI.mainContentPath()'), route);
    await app.goTo('search');
  }
  await app.see(/^Found 1 result$/);
});

test('a search that answers late or fails does not spoil a newer one', async () => {
  await app.page.evaluate(`{
    const types = OrvelSDK.PeerTypes();
    const list = types.list.bind(types);
    types.list = async (...query) => {
      types.list = () => Promise.reject(new Error('broken'));
      await new Promise((resolve) => { window.answer = resolve; });
      return (window.lateAnswer = list(...query));
    };
  }`);
  await search.fill('my_new');
  await app.until('typeof answer', 'function');
  await app.see('Searching...');
  await search.fill('lovelace');
  await app.see(/^Found 1 result$/);
  await app.page.evaluate(`(async () => {
    await answer();
    await lateAnswer;
    await OrvelSDK.Users().count();
    await new Promise(requestAnimationFrame);
  })()`);
  assert.equal(await app.button(/^Ada Lovelace Person$/).count(), 1);
});

test("a group's variable belongs to the group, and is offered no other scope", async () => {
  await enterNewGroup('Engine Room');
  await app.goTo('variables');
  await create('environment variable', 'fuel');
  await app.field('Value:').fill('coal');
  await saveChanges();
  await app.button('Copy Value').click();
  await eventually(async () => assert.equal(await app.host.call('clipboard'), 'coal'));

  await app.see('Scope: Group');
  assert.equal(await app.button(/^Scope:/).count(), 0);
  assert.equal((await stored('fuel')).scope, 'group');
});

test('a hostile row neither covers nor floods the list, and a Reader is told that nothing is saved', async (t) => {
  const [founder, laptop] = await Promise.all([startPeer(t, newUser()), startPeer(t, app.user)]);
  const groupId = await founder.call('createGroup', 'Reading Room');
  await admit(founder, groupId, laptop, GroupMemberRole.Reader);
  await laptop.call('connect', await app.host.call('address'));
  await app.button(/^Current group/).click();
  await app.reloadBy(() => app.button('Reading Room').click());
  await founder.call('connect', await app.host.call('address'));
  const schema = { type: 'none' as const, fields: [] };
  const row = {
    peerTypeId: newid(),
    name: 'cup',
    iconClass: 'modal d-block bi-cup',
    schema,
    description: 'tea '.repeat(1000),
  };
  await founder.call('saveValueType', row, groupId);

  const refusal = 'failed: You cannot change anything in this group.';
  await app.goTo('peer-types');
  await app.see('tea … (4000 characters)');
  await create('value type', 'mine');
  await untilBoxes(`Save ${refusal}`);
  await app.field('Search or create value type').fill(''); // the name is left there
  await app.link('cup').click();
  await app.field('Name:').fill('mug');
  await save.click();
  await untilBoxes(`Save ${refusal}`);
  await app.button('Toggle Dropdown').click();
  await app.button('Delete').click();
  await untilBoxes(/^Are you sure/, `Delete ${refusal}`);
  assert.deepEqual(await app.host.call('valueTypes'), [row]);

  const name = 'long '.repeat(1000);
  const cut = String.raw`(long )+… \(5000 characters\)$`;
  await founder.call('renameGroup', groupId, name);
  await app.button(new RegExp(`^Current group: ${cut}`)).waitFor();
});

test('a package of any name is listed by the beginning of it', async () => {
  await enterNewGroup('Names');
  const groupId = await app.page.evaluate<string>(
    'OrvelSDK.getUserContext().then((context) => context.currentlyActiveGroupId())',
  );
  await app.host.call('storePackage', {}, { name: 'long '.repeat(1000) }, groupId);
  await app.goTo('packages');
  await app.link(/^(long )+… \(5000 characters\)$/).waitFor();
});
