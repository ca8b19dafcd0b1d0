// From an empty folder to an app, and on to another person: two real hosts, each with its window.
// Each test goes on where the one before has ended.
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import { buildPackage } from '../../orvel-package/build/build-package';
import type { PackageDetails } from '../../sdk/contracts/system/packages-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { type App, startApp } from '../support/app';
import { authorEnvironment, editFile } from '../support/author-host';
import { eventually } from '../support/eventually';
import { acceptMessageBoxes } from '../support/message-boxes';
import { startNpmRegistry } from '../support/npm-registry';
import { admitHost, OrvelCli } from '../support/orvel-cli';
import { reviewScreen } from '../support/page-checks';
import { scratchFolder } from '../support/scratch';
import { consuming, providedContract } from '../support/stored-packages';
import type { JourneyCommands } from './journey-host';

const programs = scratchFolder();
const editorLog = join(programs, 'opened');
// An editor that only notes which folder it was asked to open. It has to be executable, and
// `printf %s` adds no newline, so the log can be compared with the path as it is.
writeFileSync(join(programs, 'code'), `#!/bin/sh\nprintf %s "$1" > ${editorLog}`, { mode: 0o755 });

const [registry, { ORVEL_RESOURCES_DIR = '' }] = await Promise.all([
  startNpmRegistry(),
  authorEnvironment(),
]);
const entry = 'test/packages/journey-host.ts';
/**
 * The scratch folder comes first, so its `code` is found before one that is installed on the
 * machine.
 */
const PATH = [programs, process.env.PATH].join(delimiter);
/**
 * Only Ann builds packages, so only she gets the registry, the resources and the PATH with the
 * editor. Ben starts with the plain application.
 */
const [ann, ben] = await Promise.all([
  startApp<JourneyCommands>({
    entry,
    name: 'Ann',
    env: { ...registry.environment, ORVEL_RESOURCES_DIR, PATH, SHELL: '/bin/sh' },
  }),
  startApp<JourneyCommands>({ entry, name: 'Ben' }),
]);
// The registry goes last, when no host can ask it for anything more.
after(async () => {
  await Promise.all([ann.stop(), ben.stop()]);
  registry.close();
});

acceptMessageBoxes(ann.page);
const orvel = new OrvelCli(ann.host.home);
const folder = join(ann.host.home, 'orvel', 'packages', 'my-list');
const screenSource = join(folder, 'src/screens/list-screen.tsx');
/**
 * Filled in by the tests: the first sets packageId, and the one that promotes the app sets
 * groupId. No later test can run without them.
 */
let packageId = '';
let groupId = '';

/**
 * A tile's name includes its state, as in "My List, dev build" or "My List, waiting to start". A
 * plain string therefore checks the state too, and a pattern leaves it open.
 */
const tile = ({ page }: App<JourneyCommands>, section: string, name: string | RegExp) =>
  page.getByRole('list', { name: section }).getByRole('button', { name, exact: true });

/** In the store that Ann's window shows. */
async function rebuild(path: string, text: string | RegExp, replacement: string): Promise<void> {
  editFile(path, text, replacement);
  await buildPackage(folder);
  // An empty groupId means the personal store. Once the group exists, every rebuild goes there, so
  // a test that wants the personal store has to call reload itself.
  await orvel.text('packages', 'reload', packageId, '-c', groupId || 'personal');
}

/**
 * Switching the group makes the page load again, so the switch is made inside `reloadBy`, and the
 * caller goes on with the new page.
 */
function enter(app: App<JourneyCommands>, storeId: string): Promise<void> {
  return app.reloadBy(() => app.page.evaluate(`userContext.currentlyActiveGroupId('${storeId}')`));
}

test('a package made on screen opens in the editor, has a tile, and shows what its tool adds', async () => {
  await tile(ann, 'System apps', 'Packages').click();
  await ann.button('Add a package').click();
  await ann.page.getByRole('link', { name: 'New Local Package' }).click();
  await ann.page.getByPlaceholder('Package Name').fill('My List');
  // The suggested folder follows from the name that was typed: "My List" gives `my-list`.
  await ann.page.getByPlaceholder('~/orvel/packages/my-list').waitFor();
  await reviewScreen(ann.page, 'package-new');
  await ann.button('Create Package').click();
  await ann.see('Adding Package');
  await ann.see('Running v0.0.1 (dev) on this device');
  // The editor is a process of its own and may write its log later than the page shows the result,
  // so the file may not exist at first.
  await eventually(() =>
    assert.equal(existsSync(editorLog) && readFileSync(editorLog, 'utf8'), folder),
  );
  packageId = JSON.parse(readFileSync(join(folder, 'src/ids.json'), 'utf8')).packageId;

  await ann.goTo('');
  await tile(ann, 'More in Personal', 'My List, dev build').click();
  await ann.see('Nothing here yet.');
  // Added from outside the window, so the open screen has to pick it up without a reload.
  await orvel.tool('add-item', { title: 'milk' });
  await ann.page.getByRole('checkbox', { name: 'milk' }).waitFor();
  await ann.button('Delete milk').click();
  await ann.see('Nothing here yet.');
  await reviewScreen(ann.page, 'template-undo', { widths: [1280] });
  await ann.button('Undo').click();
  // The restored item stays on as the oldest one in the list, and the counts of the next tests
  // include it.
  await ann.page.getByRole('checkbox', { name: 'milk' }).waitFor();
  await reviewScreen(ann.page, 'template-list');
});

test('a long list shows its newest items, counts all that are open, and shows more when asked', async () => {
  await ann.host.call('fillList', packageId, 250);
  // Every second one of the 250 items is done, which leaves 125 open, and milk makes 126.
  await ann.see('126 to go');
  const boxes = ann.page.getByRole('checkbox');
  // The first 200 are the newest, so milk appears only after "Show more", which brings the count
  // to 250 + 1 = 251.
  assert.equal(await boxes.count(), 200);
  await ann.button('Show more').click();
  await ann.page.getByRole('checkbox', { name: 'milk' }).waitFor();
  assert.equal(await boxes.count(), 251);
  assert.equal(await ann.button('Show more').count(), 0);
});

test('a tick keeps what was written in the item while the window was busy', async () => {
  // Set before the alert opens, since the alert halts the page until it is accepted. The rename is
  // made in between, so it reaches the store while the screen still has the old title.
  ann.page.once('dialog', async (box) => {
    await ann.host.call('renameItem', packageId, 'milk', 'oat milk');
    await box.accept();
  });
  // Alert and click belong to one piece of script, so the page cannot learn of the new title
  // between them. A tick that saved the whole old item would turn "oat milk" back into "milk".
  await ann.page.getByRole('checkbox', { name: 'milk' }).evaluate((checkbox: HTMLElement) => {
    alert('While this is open, the page hears of nothing.');
    checkbox.click();
  });
  // One tick takes 126 to 125. Finding "oat milk" checked shows that both changes were kept, and
  // unticking it restores the count for the next test.
  await ann.see('125 to go');
  await ann.page.getByRole('checkbox', { name: 'oat milk', checked: true }).click();
  await ann.see('126 to go');
});

test('the open tab follows each reload, through all three error cards and back', async () => {
  // A mark that a page load would wipe out. As it is still there after two of the error cards, the
  // views were swapped within the same page.
  await ann.page.evaluate('window.isSamePage = true');
  await rebuild(screenSource, 'to go', 'left to do');
  await ann.see('126 left to do');

  // The call throws when the component renders, after the bundle itself has loaded well.
  await rebuild(screenSource, 'const items =', "JSON.parse('{'); const items =");
  await ann.see('UI Component Error');
  await ann.see('Package: My List');
  // Only the source is mended here. The next rebuild includes it, so the second card cannot be
  // caused by the first fault.
  editFile(screenSource, "JSON.parse('{'); ", '');

  const uisSource = join(folder, 'src/uis.ts');
  const soundUIs = readFileSync(uisSource, 'utf8');
  // The screen now demands a prop that nobody passes, so it fails before it is rendered.
  await rebuild(uisSource, 'z.object({})', 'z.object({ listId: z.string() })');
  await ann.see('Props Validation Error');
  assert.equal(await ann.page.evaluate('window.isSamePage'), true);

  // A bundle that cannot run leaves the last views in place, so only a new page shows its card.
  await rebuild(uisSource, /$/, "throw new Error('Broken at the top');");
  await ann.reload();
  await ann.see('Bundle Loading Error');
  // Without the m flag, ^ and $ are the ends of the text, and s lets the dot cross lines, so the
  // whole file is replaced. That undoes both faults in it at once.
  await rebuild(uisSource, /^.*$/s, soundUIs);
  await ann.see('126 left to do');
});

test('what somebody has typed stays in the open app until it is saved or they ask for the new version', async () => {
  const field = ann.page.getByLabel('New item');
  await field.fill('eggs');
  // The focus leaves the field but the text stays in it, so it is the unsaved text that holds back
  // the new version.
  await ann.button('Show more').focus();
  await rebuild(screenSource, 'left to do', 'still open');
  await ann.see('My List has been updated.');
  await reviewScreen(ann.page, 'package-updated');
  assert.equal(await field.inputValue(), 'eggs');
  // Saving adds eggs, 126 + 1 = 127. The wording is still the old one, since the focus is in the
  // field again.
  await field.press('Enter');
  await ann.see('127 left to do'); // as long as the next item may be typed
  // With the field empty and the focus elsewhere, nothing is left to protect, and the new wording
  // comes in.
  await ann.button('Show more').focus();
  await ann.see('127 still open');

  await field.fill('flour');
  await rebuild(screenSource, 'still open', 'to go');
  // Asking for the new version gives up the text: flour is not saved, so the count stays at 127
  // and the field is empty.
  await ann.button('Open it').click();
  await ann.see('127 to go');
  assert.equal(await field.inputValue(), '');
});

test('what somebody has typed can be saved when the new version has raised the contract', async () => {
  const field = ann.page.getByLabel('New item');
  await field.fill('sugar');
  const itemsSource = join(folder, 'src/tables/items.ts');
  // The table, the contract and the client that calls it are raised together. Only the last edit
  // goes through `rebuild`, which then builds all of them. The open screen still has the client
  // for version 1.
  editFile(itemsSource, 'versionNumber: 1', 'versionNumber: 2');
  editFile(itemsSource, 'isDone: z.boolean()', 'isDone: z.boolean(), shop: z.string().optional()');
  editFile(join(folder, 'src/package.ts'), 'version: 1', 'version: 2');
  await rebuild(join(folder, 'src/client.ts'), 'contractId, 1', 'contractId, 2');
  await ann.see('My List has been updated.');

  await ann.page.getByRole('checkbox', { name: 'eggs' }).click();
  await ann.see('126 to go');
  await orvel.tool('add-item', { title: 'salt' });
  await ann.see('127 to go');
  await ann.button('Add').click();
  await ann.page.getByRole('checkbox', { name: 'sugar' }).waitFor();
  assert.equal(await field.inputValue(), '');
});

test('promoted and added through "Get apps", it reaches a member, and both edit the one list', async () => {
  await ann.goTo(`packages/${packageId}`);
  await ann.page.getByRole('tab', { name: 'Versions' }).click();
  await ann.button('Promote').click();
  await ann.button('dev → stable').click();
  await ann.see('Running v0.0.1 (stable) on this device');

  groupId = await ann.host.call('createGroup', 'Home');
  // `admitHost` wants the host under the name `program`, while an App has it as `host`.
  const [approver, joiner] = [ann, ben].map(({ user, host }) => ({ user, program: host }));
  await admitHost(approver!, groupId, joiner!, GroupMemberRole.Writer);
  // The address is asked for again on each attempt, so an outdated one is not tried twice.
  await eventually(async () => ben.host.call('connect', await ann.host.call('address')));
  await Promise.all([enter(ann, groupId), enter(ben, groupId)]);

  await ann.button('Get apps, 1 to add').click();
  const sheet = ann.page.getByRole('dialog', { name: 'Get apps for Home' });
  await sheet.getByRole('heading', { name: 'Personal' }).waitFor();
  await reviewScreen(ann.page, 'get-apps');
  await ann.button('Add My List').click();
  await sheet.getByText('Installed').waitFor();
  await ann.page.keyboard.press('Escape');
  // Closing the sheet has to give the focus back to the button that opened it, or keyboard users
  // would lose their place.
  await ann.until('document.activeElement.innerText', 'Get apps');

  for (const member of [ann, ben]) await tile(member, 'More in Home', 'My List').click();
  await ben.button('Open apps').click(); // Ann chooses the group's apps herself
  await ben.page.getByLabel('New item').fill('bread');
  await ben.button('Add').click();
  await ann.page.getByRole('checkbox', { name: 'bread' }).click();
  // The group has a list of its own: bread is its only item, whatever is open in Ann's personal
  // list, so her one tick finishes it.
  await ben.see('All done');

  const setBensRole = (role: GroupMemberRole) =>
    ann.host.call('setRole', groupId, ben.user.userId, role);
  await setBensRole(GroupMemberRole.Reader);
  // The new role takes a while to reach Ben's host. The whole attempt is repeated, with a short
  // wait for the message so that several attempts fit in.
  await eventually(async () => {
    await ben.page.getByLabel('New item').fill('cheese');
    await ben.button('Add').click();
    await ben.page.getByText('You cannot change anything in this group').waitFor({ timeout: 1000 });
  });
  await ben.page.getByRole('checkbox', { name: 'bread' }).click();
  // One message comes from adding and a second from ticking, so both kinds of change are refused.
  await eventually(async () =>
    assert.equal(await ben.page.getByText('You cannot change anything in this group').count(), 2),
  );
  // The next test needs Ben as a Writer.
  await setBensRole(GroupMemberRole.Writer);
});

test('a Writer can neither add, rename nor remove an app, and is told so', async () => {
  await ben.host.call('storePackage', {}, { name: 'Private' });
  await ben.goTo('');
  await tile(ben, 'More in Home', 'My List').click({ button: 'right' });
  await ben.page.getByRole('menuitem', { name: 'Details and versions' }).waitFor();
  // Counted only after another entry has appeared, since a menu that is not open yet has no
  // "Remove" either.
  assert.equal(await ben.page.getByRole('menuitem', { name: /^Remove/ }).count(), 0);
  await ben.page.keyboard.press('Escape');

  await ben.button(/^Get apps/).click();
  await ben.see('Only an admin of Home can add apps here.');
  await ben.see('No screen');
  assert.equal(await ben.button('Add Private').count(), 0);
  await ben.page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  const bensBoxes = acceptMessageBoxes(ben.page);
  await ben.goTo(`packages/${packageId}`);
  await ben.page.getByLabel('Name', { exact: true }).fill('His List');
  await ben.button(/^Save/).click();
  assert.match(await bensBoxes.next(), /^Save failed: Only an admin/);
  await ben.button('Toggle Dropdown').click();
  await ben.button('Uninstall').click();
  // The boxes come in the order in which they were shown. The question is accepted, so the
  // uninstall really is tried, and the second box is its refusal.
  assert.equal(await bensBoxes.next(), 'Are you sure you want to uninstall this?');
  assert.match(
    await bensBoxes.next(),
    /^Uninstall failed: You have no role in this group that allows it/,
  );
});

test('an app that lacks a contract waits, and starts by itself once its providers are added', async () => {
  // A chain of two: My List will need Maps from Atlas, and Atlas needs Storage from Disk. Both are
  // stored for Ann alone, so the group has neither.
  const [maps, storage] = [providedContract('Maps'), providedContract('Storage')];
  await ann.host.call('storePackage', { provides: [storage] }, { name: 'Disk' });
  await ann.host.call(
    'storePackage',
    { provides: [maps], consumes: [consuming(storage)] },
    { name: 'Atlas', description: `Every [road](orvel://road/${newid()}) there **is**` },
  );
  // Ends with the very text that it replaces, so the call to `provides` stays whole behind the new
  // line. The import has to gain `contractRef` as well.
  const needing = `pkg.consumes(contractRef('${maps.contractId}', 1)); pkg.provides(`;
  editFile(join(folder, 'package.json'), '"0.0.1"', '"0.0.2"');
  editFile(screenSource, 'All done', 'Nothing left');
  editFile(join(folder, 'src/package.ts'), 'pkg.provides(', needing);
  editFile(join(folder, 'src/package.ts'), 'defineContract,', 'contractRef, defineContract,');
  await buildPackage(folder);
  // Not through `rebuild`, which would put the build into the group, now that there is one.
  await orvel.text('packages', 'reload', packageId, '-c', 'personal');
  // The default is evaluated only when the list is empty, and then it fails the test at once.
  const [{ versions } = assert.fail()] = await orvel.json<PackageDetails>(
    'packages',
    'get',
    packageId,
    '-c',
    'personal',
  );
  await orvel.text(
    'packages',
    'promote',
    versions[0]!.packageVersionId,
    'stable',
    '-c',
    'personal',
  );

  // While the update waits, the running version goes on serving its own screen.
  await ann.goTo('');
  await tile(ann, 'More in Home', /^My List/).click({ button: 'right' });
  await ann.see(/v0\.0\.2 is waiting for Maps; v0\.0\.1 runs until then\./);
  await ann.page.getByRole('menuitem', { name: 'Open' }).click();
  await ann.see('All done'); // or the reload may come before the tab is there to be remembered
  await ann.page.evaluate('OrvelSDK.waitForVariableWrites()');
  await ann.reload();
  await ann.see('All done');

  await ann.goTo('');
  await tile(ann, 'More in Home', /^My List/).click({ button: 'right' });
  await ann.page.getByRole('menuitem', { name: 'Remove from Home…' }).click();
  await ann.button('Remove').click();
  // Three, because the removed app is on offer again beside Atlas and Disk.
  await ann.button('Get apps, 3 to add').click();
  // Added afresh, it has no earlier version in the group to run meanwhile, so it now waits instead
  // of serving the old screen.
  await ann.button('Add My List').click();
  await ann.see('Installed');
  await ann.page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  await ben.goTo('');
  for (const member of [ann, ben]) {
    await tile(member, 'More in Home', 'My List, waiting to start').click();
    await member.see('My List is waiting to start');
  }
  // The same waiting app is explained to each by what they can do: Ben may not add packages and
  // knows no provider, while Ann is offered Atlas from her personal store.
  await ben.see('Only an admin of Home can add packages here.');
  await ben.see('None of your groups has a package that provides it.');
  await ann.see('It needs Maps, and no package in Home provides it yet.');
  // The description is Markdown, and the card shows its text without the link and the bold type.
  await ann.see('In Personal · v1.0.0 · Every road there is');
  await ann.see('Adding it adds Disk too, which it needs.');
  await reviewScreen(ann.page, 'package-waiting');
  // Adding Atlas brings Disk along, which completes the chain. Both tabs then change from the
  // waiting notice to the new screen without a click.
  await ann.button('Add Atlas to Home').click();
  for (const member of [ann, ben]) await member.see('Nothing left');
});

test("the author's builds in a group show in her open tab, and the members keep the release", async () => {
  editFile(join(folder, 'package.json'), '"0.0.2"', '"0.0.3"');
  await rebuild(screenSource, 'Nothing left', 'First try');
  await ann.see('First try');
  await rebuild(screenSource, 'First try', 'Second try');
  await ann.see('Second try');
  // Checked after Ann has seen two builds, so a build that leaked to the members would have had
  // time to show.
  await ben.see('Nothing left');

  await orvel.text('packages', 'activate', packageId, '-c', groupId); // follows the group again
  await ann.see('Nothing left');
  // A new build takes her off the group's release once more.
  await rebuild(screenSource, 'Second try', 'Third try');
  await ann.see('Third try');

  await ann.goTo(`packages/${packageId}`);
  await ann.button('Toggle Dropdown').click();
  await ann.reloadBy(() => ann.button('Reload Package').click());
  await ann.see('Running v0.0.3 (dev) on this device');
});

test('a name without ASCII letters gets a folder of its own, and the editor opens that', async () => {
  await ann.goTo('packages/NewLocal');
  await ann.page.getByPlaceholder('Package Name').fill('Список');
  await ann.page.keyboard.press('Enter');
  // The folder lies beside `my-list`, with the name in lower case and its letters kept. The log is
  // overwritten each time, so it holds only this last call.
  await eventually(() => assert.equal(readFileSync(editorLog, 'utf8'), join(folder, '../список')));
});
