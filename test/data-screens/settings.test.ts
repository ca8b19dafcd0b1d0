/*
 * Drives the settings pages of one running app and checks both what they show and what the host
 * has stored. The tests share that app and its page, so they need to run in order: the name saved
 * by the first is checked by the second, and the third and fourth go on from the page before them.
 * The last test starts a second app for the same user and looks at it from the first. A helper at
 * the end serves a signed release for the update test to find.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import {
  digestOfFile,
  feedEntryName,
  signFeedEntry,
} from '../../server/app-updates/client/feed-entry';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { reviewScreen } from '../support/page-checks';
import { scratchFolder } from '../support/scratch';
import { serveFolder } from '../support/static-folder';
import { startScreens } from './fixture';
import type { DataScreenCommands } from './host';

const { app, openTab, untilBoxes, declineNextQuestion } = await startScreens({
  env: { ORVEL_FORCE_DEV_UPDATE_CONFIG: '1' },
});
/**
 * Read relative to the working directory, so the tests have to be started from the folder that
 * holds this package.json.
 */
const { version } = JSON.parse(readFileSync('package.json', 'utf8'));

/**
 * Repeats the lookup because a click returns before its value is stored. A row that does not exist
 * yet gives undefined, which differs from { value }, so the wait simply goes on.
 */
const untilStored = (name: string, value: unknown) =>
  eventually(async () =>
    assert.deepEqual((await app.host.call('variable', name))?.value, { value }),
  );

test('saving the name keeps what the row has gained since the page was opened', async () => {
  await app.goTo('Profile/');
  await app.see(`Orvel ${version}`);
  assert.equal(await app.field('Display name').inputValue(), 'Ada Lovelace');
  assert.ok(await app.button('Save').isDisabled());
  assert.equal(await app.button('Logout').count(), 0);
  await reviewScreen(app.page, 'settings-user');

  const added = [{ type: 'https' as const, url: 'https://127.0.0.1:1/identity' }];
  // Changes two fields of the row from outside the page while the form is open. If saving wrote
  // back the row as it was first loaded, these anchors would be lost.
  await app.host.call('changeMe', { anchors: added, name: 'Ada on another device' });
  // The new name in the field shows that the change has reached the page, so the edit below is
  // made on top of it.
  await eventually(async () =>
    assert.equal(await app.field('Display name').inputValue(), 'Ada on another device'),
  );
  await app.field('Display name').fill('Ada King');
  await app.button('Save').click();
  // Save is disabled again once there is nothing left to save. This waits for that state, where
  // isDisabled() would answer at once, and only then is the row read.
  await app.button('Save').and(app.page.locator(':disabled')).waitFor();
  const { name, anchors } = await app.host.call('me');
  assert.deepEqual([name, anchors], ['Ada King', added]);

  await openTab('Files');
  await app.page.getByRole('region', { name: 'Files' }).waitFor();
});

test('the advanced actions ask first, and tell what the host made of them', async () => {
  await app.goTo('settings');
  await openTab('Advanced');
  // The next test creates the old folder, so here there must be nothing to offer.
  assert.equal(await app.button('Delete Old Data Directory').count(), 0);
  await app.page.getByRole('checkbox', { name: 'Reload Packages on Page Load:' }).uncheck();
  await untilStored('reloadPackagesOnPageRefresh', false);

  await app.button('Reset All Device Sync Info').click();
  await untilBoxes('All device sync info has been reset.  Syncing in progress...');
  const resetting = app.button('Reset Change Tracking');
  // Waits until the button has the focus again after its message boxes have closed. It is checked
  // for a refused question and for an accepted one.
  const hasFocus = () => resetting.and(app.page.locator(':focus')).waitFor();
  // Has to come before the click that raises the question. A refusal leaves one box, while the
  // accepted round below shows the question and then the result.
  declineNextQuestion();
  await resetting.click();
  await untilBoxes(/Continue\?$/);
  await hasFocus();
  await resetting.click();
  await untilBoxes(/Continue\?$/, 'Change tracking reset successfully.');
  await hasFocus();
  // No other device holds a copy.
  await app.button('Delete Local Database').click();
  // The \w asks for some reason after the colon, so an empty one would not pass.
  await untilBoxes(/^Are you sure/, /^Failed to delete local database: \w/);
  assert.equal((await app.host.call('me')).name, 'Ada King');
});

test('an old data folder is offered for deletion, and goes only on a yes and once it was copied', async () => {
  // 2 ** 21 is 2,097,152 one-byte characters, which the page shows as 2 MB. The command answers
  // with the path of the file, and dirname turns that into the folder to be deleted.
  const folder = dirname(
    await app.host.call('writeUserData', 'orvel-data/old', 'x'.repeat(2 ** 21)),
  );
  await app.reload();
  await openTab('Advanced');
  await app.see(`Old location: ${folder} (2 MB)`);
  await reviewScreen(app.page, 'settings-advanced');

  declineNextQuestion();
  await app.button('Delete Old Data Directory').click();
  await untilBoxes(/free ~2 MB/);
  await app.button('Delete Old Data Directory').click();
  // This time the question is accepted, but the deletion is refused while the marker file written
  // below does not exist.
  await untilBoxes(/free ~2 MB/, /^Failed to delete: .* has not been copied/);
  assert.ok(existsSync(folder));

  // An empty file is enough, since its presence is what counts. The same click then deletes the
  // folder.
  writeFileSync(join(app.host.home, 'orvel/data/.migrated-from-userdata'), '');
  await app.button('Delete Old Data Directory').click();
  await untilBoxes(/free ~2 MB/, 'Old data directory deleted.');
  await app.button('Delete Old Data Directory').waitFor({ state: 'detached' });
  assert.ok(!existsSync(folder));
});

test('an update on the feed shows in the settings and in the network popover', async () => {
  await openTab('Updates');
  await app.see(/^Update problem: /); // there is no feed yet
  await app.button('Restart').waitFor();
  // First, so that the end of this test installs nothing.
  await app.page.getByRole('checkbox', { name: /^Install updates automatically/ }).uncheck();
  // Waits for the stored value, as the ticked-off box alone does not prove that the host knows of
  // it.
  await untilStored('installAppUpdatesOnRestart', false);

  await app.host.call(
    'writeUserData',
    'dev-update-config.json',
    JSON.stringify(await serveRelease('99.0.0')),
  );
  await app.button('Check now').click();
  await app.see('Version 99.0.0 is ready to install');
  await app.button('Update & restart').waitFor();
  await reviewScreen(app.page, 'settings-updates');

  // The button's accessible name carries the update's state at its end, so finding it by this
  // pattern already checks that text.
  await app.button(/^Network .*; Version 99\.0\.0 is ready to install$/).click();
  await app.page.getByRole('dialog').getByRole('button', { name: 'Update & restart' }).waitFor();
  await reviewScreen(app.page, 'update-popover', { widths: [1280] });
  await app.page.keyboard.press('Escape');
});

test('another device is restarted only if it allows that, and is followed while it is away', async (context) => {
  // Started with the first app's user, so that each app lists the other among that user's devices.
  const other = await startApp<DataScreenCommands>({
    entry: 'test/data-screens/host.ts',
    user: app.user,
    env: { APPIMAGE: join(scratchFolder(), 'orvel') }, // which installs without a password
  });
  // Also stops the second app when an assertion fails halfway. After a full run it has been
  // stopped already, and this is a second call.
  context.after(() => other.stop());
  await other.host.call('ignoreRestarts');
  await other.host.call('connect', await app.host.call('address'));
  await other.goTo('settings');
  await other.page.getByRole('tab', { name: 'Updates' }).click();
  assert.ok(await other.button('Check now').isDisabled());
  const permission = other.page.getByRole('checkbox', { name: /^Allow my other devices/ });

  // Waits until the other app has written its variables, as the permission has just been changed
  // there. The link is found by the end of its address, the other app's device id, so the first
  // app does not open its own entry.
  async function openDevice(): Promise<void> {
    await other.page.evaluate('OrvelSDK.waitForVariableWrites()');
    await app.goTo('identity/devices');
    await app.page.locator(`a[href$="${await other.host.call('deviceId')}"]`).click();
    await app.see(`Version ${version} · Updates are not available for this build`);
  }

  await permission.uncheck();
  await openDevice();
  await app.see('This device does not allow remote restarts.');
  assert.ok(await app.button('Restart').isDisabled());
  await reviewScreen(app.page, 'remote-update');

  await permission.check();
  await openDevice();
  await app.button('Restart').click();
  await untilBoxes(/^Restart .+\? It will check for an update first\.$/);
  await app.see('Request sent');
  // The device goes away for good here, so the page first shows that it is restarting and in the
  // end offers to retry.
  await other.stop();
  await app.see('Restarting…');
  await app.button('Retry').waitFor();
});

/**
 * Builds a feed in a fresh folder. The file is written first because its digest goes into the
 * entry, and the entry is then signed with a key pair made for this call alone. The result holds
 * the address and the public key, which the caller stores as the update configuration.
 */
async function serveRelease(version: string) {
  const folder = scratchFolder();
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  const [file, content] = ['orvel.deb', 'a release'];
  writeFileSync(join(folder, file), content);
  // The length in characters equals the size in bytes only because the content is plain ASCII: 'a
  // release' gives 9 for both.
  const release = {
    version,
    file,
    size: content.length,
    sha512: await digestOfFile(join(folder, file)),
  };
  writeFileSync(
    join(folder, feedEntryName(process)),
    JSON.stringify(signFeedEntry(release, process, privateKey)),
  );
  // In the JWK form of an Ed25519 key, x is the bare public key in base64url.
  return { url: (await serveFolder(folder)).url, publicKey: publicKey.export({ format: 'jwk' }).x };
}
