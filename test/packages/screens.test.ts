// The package list and a package's own page, in the real window of a real host.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import { newid } from '../../sdk/util/ids';
import { startApp } from '../support/app';
import { chooseFrom } from '../support/choice-menus';
import { eventually } from '../support/eventually';
import { acceptMessageBoxes, type BoxButton } from '../support/message-boxes';
import { reviewScreen } from '../support/page-checks';
import { scratchFolder } from '../support/scratch';
import { consuming, providedContract, type TestBuild } from '../support/stored-packages';

/**
 * Comes first on the app's PATH, so a script written here is found before an installed program of
 * the same name. The folder picker test writes one while the app is already running.
 */
const programs = scratchFolder();
const app = await startApp({ env: { PATH: [programs, process.env.PATH].join(delimiter) } });
after(() => app.stop());
const { page } = app;
/**
 * Read anew at every message box, through the function passed below, so a test can change the
 * answer while the app runs. The one loop that sets it to 'Cancel' ends with 'OK', which the tests
 * after it rely on.
 */
let pressed: BoxButton = 'OK';
/**
 * Texts are taken in the order the boxes came up. A test that causes a box has to take it with
 * boxes.next(), even when it ignores the text, or a later check would be handed the old question.
 */
const boxes = acceptMessageBoxes(page, () => pressed);

const credential = { ref: 'api', secretVar: 'KEY', header: 'X-Key', format: '{secret}' };
const network = { allowedHosts: ['api.example.org'], credentials: [credential] };
/**
 * A second group beside the user's own. Later tests put packages into it by passing this id as the
 * last argument, to see what is offered or asked when an app comes from a group.
 */
const groupId = await app.host.call('createGroup', 'Engine Room');
await app.reload();
// Stays at its single version throughout, so the list tests can use it as the package that has no
// update to offer.
await app.host.call('storePackage', {}, { name: 'Almanac', description: 'Sunrise and tides' });
/**
 * The tests share this package and build on each other: versions, name and policy left by one are
 * the starting point of the next, until the uninstall test removes it. They have to run in the
 * order written.
 */
const { packageId } = await app.host.call(
  'storePackage',
  { network, provides: [providedContract('Forecast')] },
  { name: 'Weather', description: 'Rain **and** shine' },
);

const search = page.getByPlaceholder('Search, add, or create package');
/**
 * Matches any part of a row's text, so a short name can hit more than one row. Version numbers
 * here stay apart: 'v1.1.0' does not occur in 'v1.10.0'. Rows that are in the page but not visible
 * are left out.
 */
const rowOf = (text: string) => page.getByRole('listitem').filter({ hasText: text, visible: true });
const choice = (name: string) => page.getByRole('combobox', { name, exact: true });
/**
 * The button's name goes on after the label, and a string name matches a part of it, so the menu
 * is found whatever is chosen at the time. 'Following:' does not hit 'Following (this device):',
 * since the colon stands elsewhere.
 */
const menuOf = (label: string) => page.getByRole('button', { name: `${label} ` });
/**
 * Gives the source of an expression, which app.until runs in the window until it has the expected
 * value. A field that is not set comes out as null, so a test can wait for its absence too.
 */
const stored = (field: string) =>
  `OrvelSDK.Packages().get('${packageId}').then((row) => row.${field} ?? null)`;
/**
 * Reads this device's own preferences for the package, where the expression above reads the stored
 * row that the group shares. Which of the two changes tells whether a click was meant for the
 * device or the group.
 */
const devicePrefs = (field: string) =>
  `OrvelSDK.packagePrefsVar('${packageId}')().${field} ?? null`;

async function storeVersion(build: TestBuild): Promise<string> {
  return (await app.host.call('storeVersion', packageId, build)).packageVersionId;
}

/**
 * Compares the whole list, so order counts and an extra package fails as well as a missing one. It
 * tries again because the list may still be catching up with the last click.
 */
function expectListed(names: string[]): Promise<void> {
  const links = page.getByRole('list', { name: 'Packages' }).getByRole('link');
  return eventually(async () => assert.deepEqual(await links.allTextContents(), names));
}

test('a save keeps what changed meanwhile, and a discard empties a field again', async () => {
  await app.goTo(`packages/${packageId}`);
  await app.see('api sets X-Key from KEY (user)');
  await app.button('Close Weather').waitFor();
  await page.getByLabel('Update URL:').fill('https://example.org/feed');
  await app.button('Toggle Dropdown').click();
  await app.button('Discard Changes').click();
  await boxes.next();
  await eventually(async () => assert.equal(await page.getByLabel('Update URL:').inputValue(), ''));

  // The new name is still unsaved when the host switches the active version behind the open form.
  // Saving may write just the field that was edited: if it wrote back the whole row as first
  // loaded, the wait for the new activePackageVersionId would fail.
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Weather Pro');
  const activePackageVersionId = await storeVersion({
    version: '1.0.1',
    network,
    provides: [providedContract('Forecast')],
  });
  await app.host.call('changePackage', packageId, { activePackageVersionId });
  await app.button('Save Changes').click();
  await app.until(stored('name'), 'Weather Pro');
  await app.until(stored('activePackageVersionId'), activePackageVersionId);
});

test('the follow policy is saved for the group, and overridden for this device', async () => {
  const override = page.getByLabel('Override on this device');
  // True while the device's own choice of version equals the group's. Turning the override on
  // copies the running version, so nothing changes under the user. Turning it off removes the
  // preference, and a missing value no longer equals the row's id.
  const keepsItsVersion = `OrvelSDK.Packages().get('${packageId}').then((row) =>
    row.activePackageVersionId === OrvelSDK.packagePrefsVar('${packageId}')().activePackageVersionId)`;
  await override.click();
  await app.until(devicePrefs('followRange'), 'latest');
  await app.until(keepsItsVersion, true);
  await chooseFrom(menuOf('Following (this device):'), 'Stable + Beta');
  await app.until(devicePrefs('followTags'), 'stable,beta');
  await reviewScreen(page, 'package-info');
  await override.click();
  await app.until(devicePrefs('followTags'), null);
  await app.until(keepsItsVersion, false); // it follows the group again

  await chooseFrom(menuOf('Auto-Update Range:'), 'Patch (same major.minor version)');
  await app.until(stored('versionFollowRange'), 'patch');
  // Outside the patch range, since 1.0.1 to 1.1.0 changes the minor number. With betas followed it
  // is therefore announced but not taken. With 'Stable' alone a beta does not count, and the same
  // package is up to date.
  await storeVersion({ version: '1.1.0', versionTag: 'beta' });
  await chooseFrom(menuOf('Following:'), 'Stable + Beta');
  await app.see('Newer minor version available');
  await chooseFrom(menuOf('Following:'), 'Stable');
  await app.see('Up to date');
  await app.until(stored('followVersionTags'), 'stable');
});

test('versions are listed newest first, and can be pinned, promoted, activated and deleted', async () => {
  await storeVersion({ version: '1.10.0', versionTag: 'dev' });
  await page.getByRole('tab', { name: 'Versions' }).click();
  await app.see('4 versions');
  const numbers = page.getByRole('list', { name: 'Versions' }).locator('strong');
  // 1.0.0 was stored at the top of the file, 1.0.1 by the save test, 1.1.0 by the policy test and
  // 1.10.0 just now, so a change to those tests changes this list.
  assert.deepEqual(await numbers.allTextContents(), ['v1.10.0', 'v1.1.0', 'v1.0.1', 'v1.0.0']);
  await app.see(/by Ada Lovelace/);
  await reviewScreen(page, 'package-versions');

  await app.button('Pin').click();
  await app.until(stored('versionFollowRange'), 'pinned');
  await app.button('Pinned').waitFor();
  await rowOf('v1.1.0').getByRole('button', { name: 'Promote' }).click();
  // One step does two things: the beta becomes stable, and the group is switched to it although it
  // was just pinned. This device has no override at this point, so it moves along with the group.
  await app.button('beta → stable and use for group').click();
  await app.see('Running v1.1.0 (stable) on this device');
  await rowOf('v1.0.1').getByRole('button', { name: 'Activate' }).click();
  await app.see('Running v1.0.1 (stable) on this device');
  await app.see(/is pinned to v1\.0\.1 and takes no updates/);
  // Neither the group nor this device runs 1.0.0 any more, so the deletion goes through and four
  // versions become three.
  await app.button('Delete v1.0.0').click();
  assert.match(await boxes.next(), /^Delete version v1\.0\.0 \(.{8}\)\?$/);
  await app.see('3 versions');

  await rowOf('v1.10.0').getByRole('button', { name: 'Activate' }).click(); // for this device alone
  await app.button('Pin').click();
  // The same button wrote to the group's row earlier. Now that the device runs a version of its
  // own, the pin lands in the device's preferences instead.
  await app.until(devicePrefs('pinned'), true);
  await page.evaluate(`OrvelSDK.updatePackagePrefs('${packageId}', { pinned: undefined })`);
  // The group still runs 1.0.1 while this device runs 1.10.0. The first box is the question, the
  // second the refusal, so two are taken.
  await app.button('Delete v1.0.1').click();
  await boxes.next();
  assert.match(await boxes.next(), /^Failed to delete version: The group runs it/);
  // Puts the device back on 1.0.1, which the list test needs in order to find v1.1.0 on offer.
  await rowOf('v1.0.1').getByRole('button', { name: 'Activate' }).click();
  await app.see('Running v1.0.1 (stable) on this device');
});

test('a folder is granted through the picker, which may be cancelled, and revoked', async () => {
  // Stands in for the system's folder dialog with a shell script of that name. The mode makes it
  // executable when it is first created; the second call merely replaces the text.
  const pickerDoes = (line: string) =>
    writeFileSync(join(programs, 'zenity'), `#!/bin/sh\n${line}`, { mode: 0o755 });
  await page.getByRole('tab', { name: 'Folders' }).click();
  await app.see('No folder grants.');
  await app.host.call('createGroup', 'Boiler Room');
  await choice('Group').selectOption('Boiler Room');
  // Ending with a failure code and printing no path is how the dialog reports that the user
  // cancelled.
  pickerDoes('exit 1');
  await app.button('Add folder').click();
  // A trial click waits until the button can be pressed, without pressing it. The count of alerts
  // below does not wait, so looking sooner could miss an error that was still on its way.
  await app.button('Add folder').click({ trial: true });
  assert.equal(await page.getByRole('alert').count(), 0);

  pickerDoes(`echo ${programs}`);
  await app.button('Add folder').click();
  await page.getByRole('row', { name: `${programs} Boiler Room ${packageId} readwrite` }).waitFor();
  await reviewScreen(page, 'package-folders');
  await app.button('Revoke').click();
  assert.equal(await boxes.next(), 'Revoke this folder grant?');
  await app.see('No folder grants.');
});

test('the list puts updates first, searches, and switches between release and dev', async () => {
  await page.getByRole('link', { name: 'Packages' }).click();
  // Weather Pro leads while it has an update waiting. Once that is installed neither package has
  // one, and Almanac moves to the front.
  await expectListed(['Weather Pro', 'Almanac']);
  await app.see('v1.1.0 available');
  await reviewScreen(page, 'package-list');
  await app.button('Update').click();
  await expectListed(['Almanac', 'Weather Pro']);
  await app.button('Use Dev').click();
  await app.see('release: v1.1.0');
  await page.getByRole('img', { name: /different version than the group/ }).waitFor();
  await app.button('Use Release').click();
  await app.button('Use Dev').waitFor();

  // Both words occur in 'Sunrise and tides', but in the other order and with a capital, so a
  // search for the phrase as typed would find nothing.
  await search.fill('tides sunrise');
  await expectListed(['Almanac']);
});

test('a typed address or id is asked about, and its failure is told', async () => {
  const id = newid();
  // Nothing is expected to listen on port 1 of this machine, so the connection fails without any
  // outside network. The id is new, so no package can have it.
  const url = 'http://127.0.0.1:1/notes.git';
  for (const [text, question, failure] of [
    [url, `Add remote package: ${url}`, /^Error adding remote package: [^\n]+$/],
    [id, `Install package ${id} into this context`, /^Error installing package: /],
  ] as const) {
    // The spaces around the text have to be trimmed, since the question is compared in full. The
    // box is answered with OK, so the attempt goes ahead and a second box brings the failure.
    await search.fill(` ${text} `);
    await search.press('Enter');
    assert.equal(await boxes.next(), question);
    assert.match(await boxes.next(), failure);
  }
  await app.goTo(`packages/${id}`);
  await app.see('Package not found');
});

test('a name and description of any length leave the window alive, and uninstalling leads back to a list without the package', async () => {
  // 'Long ' has 5 characters and the description's piece 10, which makes 500000 and 400000. Those
  // are the lengths that the shortened texts on the page report below.
  const [name, description] = ['Long '.repeat(100_000), '**a** `b` '.repeat(40_000)];
  await app.goTo('packages');
  await app.host.call('changePackage', packageId, { name, description });
  await page.getByRole('link', { name: /… \(500000 characters\)$/ }).click();
  await page.getByRole('tab', { name: 'Info' }).click();
  await app.see(/… \(400000 characters\)$/);
  await app.button('Toggle Dropdown').click();
  await app.button('Uninstall').click();
  await boxes.next();
  await expectListed(['Almanac']);
  await app.button('Close Packages').waitFor();
});

test('a waiting app shows the chain of what it lacks, and a provider can be turned on', async () => {
  // Trips needs Maps from Atlas, Atlas needs Storage from Disk, and Disk is turned off. One
  // missing start thus holds up two others, and turning on Disk has to set off the whole chain.
  const [maps, storage] = [providedContract('Maps'), providedContract('Storage')];
  await app.host.call('storePackage', { provides: [storage] }, { name: 'Disk', disabled: true });
  await app.host.call(
    'storePackage',
    { provides: [maps], consumes: [consuming(storage)] },
    { name: 'Atlas' },
  );
  // Made up front because the bundles are plain text that must name the same package and screen as
  // the build that carries them.
  const [tripsId, orvelUIId] = [newid(), newid()];
  const build = {
    packageId: tripsId,
    consumes: [consuming(maps)],
    appNavs: [{ name: 'Trips', navigationPath: 'app', iconClassName: 'bi-map' }],
    routesBundle: `exportRoutes({ routes: [{ packageId: '${tripsId}', orvelUIId: '${orvelUIId}', uiCategory: 'screen', path: 'package-nav/${tripsId}' }] })`,
    uiBundle: `exportUIs({ uis: [{ orvelUIId: '${orvelUIId}', propsSchema: zod.z.object({}), content: () => 'On the road' }] })`,
  };
  await app.host.call('storePackage', build, { name: 'Trips' });
  await app.goTo('');
  await app.button('Trips, waiting to start').click();
  await app.see('It needs Maps, and no package in Personal provides it yet.');
  await app.see("Installed in Personal, but it's waiting too.");
  await app.see("Installed in Personal, but it's turned off.");
  await reviewScreen(page, 'package-waiting-chain');
  await app.button('Turn on').click();
  await app.see('On the road');
});

test('the user is told what an app outside the sandbox could do before it runs', async () => {
  const build: TestBuild = { provides: [providedContract('All')], executionMode: 'privileged' };
  const description = `Ask [Di](orvel://user/${newid()}) **first**`;
  const almanac = await app.host.call('storePackage', {}, { name: 'Star Almanac' });
  await app.host.call('storePackage', build, { name: 'Butler', description }, groupId);
  // The update asks for more than the installed version had, so pressing Update has to raise the
  // same kind of question as adding a new app.
  await app.host.call('storeVersion', almanac.packageId, { ...build, version: '2.0.0' });

  // Cancel goes first, because after an OK both the app and the update are installed and there is
  // nothing left to ask about.
  for (const answer of ['Cancel', 'OK'] as const) {
    pressed = answer;
    await app.goTo('');
    await app.button(/^Get apps/).click();
    await app.see('Ask Di first');
    await app.button('Add Butler').click();
    assert.match(await boxes.next(), /^Butler could do all that you can on all your computers/);
    if (answer === 'OK') await app.see('Installed');
    await app.button('Close').click();

    await app.goTo('packages');
    await rowOf('Star Almanac').getByRole('button', { name: 'Update' }).click();
    assert.match(await boxes.next(), /^v2\.0\.0 could do all that you can on all your computers/);
    await rowOf('Star Almanac')
      .getByText(answer === 'OK' ? 'up to date' : 'v2.0.0 available')
      .waitFor();
    // This count does not wait, so it comes after the row above has settled.
    assert.equal(await rowOf('Butler').count(), answer === 'OK' ? 1 : 0);
    if (answer === 'OK') continue;
    // After a refusal the focus has to return to the button that raised the question, for those
    // who work with the keyboard. The Versions tab, the other way to the same update, is held to
    // this too.
    await app.until('document.activeElement.innerText', 'Update');

    await app.goTo(`packages/${almanac.packageId}`);
    await page.getByRole('tab', { name: 'Versions' }).click();
    await app.button('Activate').click();
    assert.match(await boxes.next(), /^v2\.0\.0 could do all/);
    await app.until('document.activeElement.innerText', 'Activate');
  }
});

test('a dev version added to a group says that it runs nowhere, and can be activated', async () => {
  await app.host.call('storePackage', { versionTag: 'dev' }, { name: 'Draft' });
  // Switches the window to the group, since a dev version in the user's own context would not be
  // an addition to a group. The tests below stay in that group.
  await app.reloadBy(() => page.evaluate(`userContext.currentlyActiveGroupId('${groupId}')`));
  await app.button('Get apps').click();
  await app.button('Add Draft').click();
  await app.see(/v1\.0\.0 is a dev version, which no other device runs/);
  await app.see('Installed');
  await app.button('Close').click();

  await app.goTo('packages');
  await page.getByRole('link', { name: 'Draft' }).click();
  await app.see(/Only a dev version/);
  await page.getByRole('tab', { name: 'Versions' }).click();
  await app.button('Activate').click();
  await app.see('Running v1.0.0 (dev) on this device');
});

test("a group's app that an Admin updates may leave its sandbox, and goes on for them", async () => {
  const compass = await app.host.call('storePackage', {}, { name: 'Compass' }, groupId);
  const build: TestBuild = { provides: [providedContract('All')], executionMode: 'privileged' };
  const update = { ...build, version: '2.0.0' };
  await app.host.call('storeVersion', compass.packageId, update, groupId);
  await app.goTo('packages');
  await rowOf('Compass').getByRole('button', { name: 'Update' }).click();
  await rowOf('Compass').getByText('up to date').waitFor();
  await app.goTo(`packages/${compass.packageId}`);
  await page.getByRole('tab', { name: 'Info' }).click();
  await app.see('This package does not declare outbound network access.');
});

test("a group's app that may do all and has no screen starts once it is activated", async () => {
  // Provides a contract but has no navigation entry, so there is nothing to open, and activating a
  // version is the way left to start it.
  const build: TestBuild = { provides: [providedContract('Tidying')], executionMode: 'privileged' };
  const tidier = await app.host.call('storePackage', build, { name: 'Tidier' }, groupId);
  await app.goTo(`packages/${tidier.packageId}`);
  await app.see(/It starts once you open it, or activate a version of it/);
  await page.getByRole('tab', { name: 'Versions' }).click();
  await app.button('Activate').click();
  await app.see('Running v1.0.0 (stable) on this device');
});
