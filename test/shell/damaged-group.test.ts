/*
 * Cuts the database file of one group in half while the application is stopped, and then checks in
 * the window that only this group is out of reach. A second device of the same user is connected
 * before the damage, and is where the group comes from again once the local database is deleted.
 * The steps build on one another and cannot be reordered.
 */
import { readdirSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { answerMessageBox } from '../support/message-boxes';
import { startPeer } from '../support/peers';

const app = await startApp();
after(() => app.stop());

test('a group whose database is damaged leaves the way to all else open, and opens again once it is fetched', async (t) => {
  const laptop = await startPeer(t, app.user);
  await laptop.call('connect', await app.host.call('address'));
  await app.button('Current group: Personal').click();
  await app.button('Create Group').click();
  await app.page.keyboard.type('Engine Room');
  await app.reloadBy(() => app.page.keyboard.press('Enter'));
  await app.button('Current group: Engine Room').click();
  // Personal is the current group again before the stop, so the next start does not begin in the
  // damaged group.
  await app.reloadBy(() => app.button('Personal').click());

  await app.stop();
  const folder = join(app.host.home, 'orvel', 'data', 'dbs');
  // The `$` passes over SQLite's side files, whose names go on after `.sqlite`.
  const name = readdirSync(folder).find((each) => /_group_.*\.sqlite$/.test(each))!;
  // An SQLite file is a whole number of pages of even size, so half of it is a whole number of
  // bytes, too.
  truncateSync(join(folder, name), statSync(join(folder, name)).size / 2);
  await app.startAgain();
  await app.button('Current group: Personal').click();
  await app.button('Engine Room').click();
  await app.see('This group does not open');
  await app.see(/The database of the group "Engine Room" is damaged/);
  await app.reloadBy(() => app.button('Open Personal').click());
  await app.goTo('identity/groups');
  await app.untilListed(['Engine Room | No description yet']);
  await app.goTo('identity/people');
  await app.see('No people yet');
  await app.goTo('network-viewer');
  await app.see('Total Members');
  await app.button('Current group: Personal').click();
  await app.button('Engine Room').click();
  await app.see('This group does not open');
  // The host has been started again since the first connection, so its address is asked for anew
  // in each try.
  await eventually(async () => laptop.call('connect', await app.host.call('address')));
  // The reload follows the answer to the message box, so both steps belong inside the callback.
  await app.reloadBy(async () => {
    await app.button('Delete Local Database').click();
    await answerMessageBox(app.page);
  });
  await app.button('Current group: Engine Room').waitFor();
});
