// Ann and Ben with two computers each, one of them always off, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { PackageResult } from '../../sdk/contracts/system/packages-shape';
import { newid } from '../../sdk/util/ids';
import { type App, startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { acceptMessageBoxes } from '../support/message-boxes';
import { cliEnvironment, OrvelCli } from '../support/orvel-cli';
import { writeFiles } from '../support/package-folder';
import { newUser } from '../support/peers';
import { scratchFolder } from '../support/scratch';
import { artifactText } from '../support/stored-packages';

const env = await cliEnvironment();

/**
 * Both computers run as the same user. The laptop is stopped only after the desk lists two
 * devices, so everything later happens while the desk knows of a second device that does not
 * answer. Only the desk is returned, since no test needs the laptop again.
 */
async function startPerson(name: string): Promise<App> {
  const user = newUser();
  const [desk, laptop] = await Promise.all([1, 2].map(() => startApp({ name, user, env })));
  await laptop!.host.call('connect', await desk!.host.call('address'));
  await desk!.goTo('identity/devices');
  await eventually(async () => {
    assert.equal(await desk!.page.getByRole('link', { name: /Seen / }).count(), 2);
  });
  await laptop!.stop();
  return desk!;
}

/**
 * Awaited at the top level, so both people are ready before the first test runs.
 */
const [ann, ben] = await Promise.all([startPerson('Ann'), startPerson('Ben')]);
after(() => Promise.all([ann.stop(), ben.stop()]));
/**
 * These arrays fill up while the tests run; the last test compares them with every question that
 * was asked.
 */
const questions = [ann, ben].map(({ page }) => acceptMessageBoxes(page).texts);
/**
 * Shared by both releases, which makes the second an update of the same package and not another
 * app.
 */
const [packageId, orvelUIId] = [newid(), newid()];

/** A page with one field, whose text all members of the group share. */
async function release(version: string, heading: string): Promise<void> {
  const folder = scratchFolder();
  const orvel = new OrvelCli(ann.host.home);
  const appNavs = [{ name: 'Shopping', navigationPath: 'app', iconClassName: 'bi-basket' }];
  const route = { packageId, orvelUIId, uiCategory: 'screen', path: `package-nav/${packageId}` };
  // The heading becomes the field's label, so finding 'To buy' or 'Groceries' tells which version
  // is on screen. The text lives in a group variable whose name stays the same in each release,
  // and so outlives the update. The field stays disabled until that variable has loaded, which
  // keeps a test from typing over a value that is still on its way.
  writeFiles(folder, {
    'package.json': JSON.stringify({ name: 'Shopping', version, orvel: { packageId, appNavs } }),
    'dist/package.bundle.js': artifactText({ packageId, version, appNavs }),
    'dist/routes.bundle.js': `exportRoutes(${JSON.stringify({ routes: [route] })})`,
    'dist/uis.bundle.js': `
      const list = OrvelSDK.groupVar('shopping', { defaultValue: '' });
      function content() {
        const [text] = OrvelUI.useObservable(list);
        const [isLoaded, setIsLoaded] = React.useState(false);
        React.useEffect(() => void list.loadingPromise.then(() => setIsLoaded(true)), []);
        const onChange = ({ target }) => list(target.value);
        const props = { 'aria-label': '${heading}', value: text, onChange, disabled: !isLoaded };
        return React.createElement('input', props);
      }
      exportUIs({ uis: [{ orvelUIId: '${orvelUIId}', propsSchema: zod.z.object({}), content }] })`,
  });
  // The import leaves a version tagged 'dev'; promoting that one to 'stable' is what makes it a
  // release.
  const [added] = await orvel.json<PackageResult>('packages', 'import', folder, '-c', 'personal');
  const build = added?.package.versions.find(({ versionTag }) => versionTag === 'dev');
  await orvel.text(
    'packages',
    'promote',
    build?.packageVersionId ?? '',
    'stable',
    '-c',
    'personal',
  );
}

async function enter(person: App, group: string): Promise<void> {
  await person.button(/^Current group/).click();
  // Choosing a group reloads the page, so the click is made inside the wait for that reload.
  await person.reloadBy(() => person.button(group).click());
}

/**
 * Expects the link to be on show in the first person's window. It goes straight to the other host,
 * as if the system had opened it, and the button then answers what that window asks.
 */
async function openLinkOf(from: App, to: App, button: string): Promise<void> {
  const url = await from.field('Invite link').inputValue();
  await to.host.call('openUrl', url);
  await to.button(button).click();
}

test('a link makes them contacts, and another lets the guest into the group at once', async () => {
  await ben.host.call('connect', await ann.host.call('address'));
  await ann.goTo('identity/people/invite');
  await openLinkOf(ann, ben, 'Accept');
  await ben.see('Contact added.');

  await ann.link('Create group').click();
  await ann.field('Group name').fill('Family');
  await ann.button('Create').click();
  await ann.button('Share a link').click();
  await ann.page.getByRole('combobox', { name: 'Role', exact: true }).selectOption('Writer');
  // With 'open' nobody has to approve, which is why Ben is in the group right after he clicks
  // Join.
  await ann.page.getByRole('combobox', { name: 'Approval' }).selectOption('open');
  await ann.button('Create link').click();
  await openLinkOf(ann, ben, 'Join');
  await ben.see('You joined Family.');
});

test('an app that the one adds is used by both, and so is its update', async () => {
  await release('1.0.0', 'To buy');
  await enter(ann, 'Family');
  await ann.button(/^Get apps/).click();
  await ann.button('Add Shopping').click();
  await ann.page.keyboard.press('Escape');
  await ann.button('Shopping').click();
  await enter(ben, 'Family');
  await ben.button('Shopping').click();
  // Ben has to confirm before the app opens, a step that Ann, who added it, does not have.
  await ben.button('Open apps').click();
  await ben.field('To buy').fill('milk');
  await eventually(async () => assert.equal(await ann.field('To buy').inputValue(), 'milk'));

  // Ann gets the new version without a click. The text must still be 'milk' for both, under the
  // new label.
  await release('1.1.0', 'Groceries');
  await ben.button('Open it').click(); // since he has typed there
  for (const person of [ann, ben]) {
    await eventually(async () =>
      assert.equal(await person.field('Groceries').inputValue(), 'milk'),
    );
  }
});

test('whoever is removed is out at once, and back by the next invite, with all that was written meanwhile', async () => {
  const groupId = await ann.page.evaluate('userContext.currentlyActiveGroupId()');
  for (const person of [ann, ben]) await person.goTo(`identity/groups/${groupId}`);
  const bensRow = ann.page.getByRole('group', { name: 'Ben', exact: true });
  await bensRow.getByTitle('Remove member').click();
  // Waiting for this makes sure that Ben is already out when Ann writes, so that 'milk, eggs'
  // really is something he missed.
  await ben.see('Your role: None');
  await ann.button('Shopping').first().click();
  await ann.field('Groceries').fill('milk, eggs');

  await ann.goTo(`identity/groups/${groupId}`);
  await ann.page.getByPlaceholder('Search contacts…').fill('ben');
  await ann.page.getByRole('option', { name: /^Ben/ }).click();
  await ann.button('Invite contact').click();
  await ben.goTo('identity/activity');
  await ben.button('Accept').click();
  await ben.button('Shopping').first().click();
  await eventually(async () =>
    assert.equal(await ben.field('Groceries').inputValue(), 'milk, eggs'),
  );
  // Covers all tests of the file: Ann was asked once, on removing Ben, and Ben never.
  assert.deepEqual(questions, [['Remove this member from the group?'], []]);
});
