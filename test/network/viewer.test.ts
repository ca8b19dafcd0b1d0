// One person at the real window, with a second device. Each step goes on where the last ended.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { NOTES } from '../support/notes-table';
import { assertAccessible, reviewScreen } from '../support/page-checks';
import { newUser, startPeer } from '../support/peers';
import { sidecarEnvironment } from '../support/sidecar';
import type { NetworkHostCommands } from './host';
import { buttonIn, cardIn, clickAndAnswer, rerunAndCopy, troublesOf, untilText } from './screen';

/** "Details" is named "Show record details" for assistive technology, as are its like. */
const allow = ['label-content-name-mismatch'];

// The application and the laptop belong to the same user, and both run for the whole test. The
// steps share the page, the records and the link between the two, so their order matters: records
// saved before the first step become the conflicts of a later one, and the last step kills the
// laptop.
test('the network viewer, on two real hosts', async (t) => {
  const app = await startApp<NetworkHostCommands>({
    entry: 'test/network/host.ts',
    env: await sidecarEnvironment(),
  });
  t.after(() => app.stop());
  const { page, host } = app;
  const link = await app.takeLink();
  // Registered at once, so that a failure while the link is cut still restores it.
  t.after(link.restore);
  const laptop = await startPeer(t, app.user);
  const dialog = page.getByRole('dialog');
  const connections = cardIn(page, 'Active Connections');
  // A locator is looked up anew at each use, so a row may be named before it exists and followed
  // while it changes.
  const rowOf = (text: string) => page.getByRole('row').filter({ hasText: text }).first();

  /** After a failure the others could only time out, one by one. */
  async function step(name: string, run: () => Promise<void>): Promise<void> {
    // The promise of a subtest fulfils even when the subtest fails, so only this flag tells the
    // two apart. It is set after run, and a throw skips it.
    let hasPassed = false;
    await t.test(name, async () => {
      await run();
      hasPassed = true;
    });
    assert.ok(hasPassed, 'The steps after a failed one are not run');
  }

  const titles = ['apple', 'birch', 'cedar'];
  const [ours, theirs]: [string[], string[]] = [[], []];
  // Both devices save the same titles before they meet, which gives three conflicts over a unique
  // value. The ids are kept by position: ours[0] and theirs[0] are both 'apple'.
  for (const title of titles) {
    ours.push(await host.call('saveLabel', title));
    theirs.push(await laptop.call('saveLabel', title));
  }
  // A later step deletes this note from the application by hand and has it repaired from the
  // laptop.
  const lostId = await laptop.call('writeOldNote', 'soon lost');
  const groupId = await laptop.call('createGroup', 'Engine Room');

  await step('shows a link as it comes, with its rates and what it synchronises', async () => {
    await app.goTo('network-viewer');
    await app.see('No active connections');
    await app.see('No known disconnected devices');
    await untilText(rowOf('Personal'), 'No connected devices None Never');
    await page.getByRole('img', { name: 'Connections: 0' }).waitFor();

    await laptop.call('connect', await host.call('address'));
    // Gives the link enough traffic for its rates and totals to be worth showing.
    await laptop.call('saveMany', 500);
    await untilText(
      connections,
      `Ada Lovelace.* ${laptop.deviceId} Receiver - 2 \\d+ms 0.0% ↑.*/s / ↓\\d+\\.\\d+ .B/s .* KB / \\d{3}.\\d KB`,
    );
    await untilText(
      rowOf('Engine Room'),
      `1 device ${laptop.deviceId} .* 0.0% errors Last: \\d.* 1 preferred`,
    );
    await page.getByRole('img', { name: 'Connections: 1' }).waitFor();
    await page.getByRole('img', { name: /^Memory +[1-9]\d*%/ }).waitFor();
    await reviewScreen(page, 'network-viewer');
  });

  await step("reads, filters and exports the other device's logs", async () => {
    // Of these two errors only the first contains 'disk'. With the 101 entries below, 102 match
    // that word, which is more than the 100 shown; the level Error then leaves just one.
    await laptop.call('writeLogs', 'error', ['the disk is full', 'full moon']);
    await laptop.call(
      'writeLogs',
      'info',
      Array.from({ length: 101 }, (_, index) => `disk ${index}`),
    );
    await app.button('View Details').click();
    await untilText(dialog, /Path Type: direct .* Shared Groups \(2\) .* CPU Usage: \d+\.\d%/);
    assert.ok(await app.button('Export JSON').isDisabled());
    await dialog.getByLabel('Message words').fill('disk');
    await app.button('Load logs').click();
    await app.see('No matching remote logs.'); // they are older than an hour
    await dialog.getByLabel('Time range').selectOption('All retained');
    await buttonIn(dialog, 'Refresh').click();
    await app.see(
      'Showing 100 newest matching logs; narrow the filters to see a different slice; queried',
    );
    await assertAccessible(page);
    await dialog.getByLabel('Level').selectOption('Error');
    await buttonIn(dialog, 'Refresh').click();
    await untilText(dialog, /Showing 1 matching logs; queried .* error host the disk is full/);
    await reviewScreen(page, 'network-device');

    // The wait starts before the click, so the download cannot slip by in between.
    const [download] = await Promise.all([
      page.waitForEvent('download'),
      app.button('Export JSON').click(),
    ]);
    const { logs, queriedAt } = JSON.parse(await readFile(await download.path(), 'utf8'));
    assert.equal(download.suggestedFilename(), `remote-logs-${laptop.deviceId}-${queriedAt}.json`);
    assert.equal(logs[0].message, 'the disk is full');
    await page.keyboard.press('Escape');
    // Closing the dialog by keyboard must give the focus back to the button that opened it.
    await app.button('View Details').and(page.locator(':focus')).waitFor();
  });

  await step("lists a group's members, and synchronises it on request", async () => {
    const {
      userId,
      keys: { publicKey, publicBoxKey },
    } = newUser();
    // The new user is only a member on paper and has no device here. So the group counts two
    // members, while a sync notifies one connected device, the laptop.
    await laptop.call(
      'approve',
      groupId,
      { userId, publicKey, publicBoxKey },
      GroupMemberRole.Reader,
    );
    await rowOf('Engine Room').getByRole('button', { name: '2' }).click();
    await untilText(dialog, /Founder: Ada Lovelace .* Members \(2\) .* Reader/);
    await app.button('Sync now').click();
    await app.see('Notified 1 connected device');
    assert.match(
      await clickAndAnswer(app.button('Do full sync')),
      /^Do a full sync for "Engine Room"\?/,
    );
    await untilText(dialog, 'Notified 1 connected device Reset change tracking of 1 context');
    await reviewScreen(page, 'network-group');
    await buttonIn(dialog, 'Close').click();
  });

  await step('finds nothing broken in a pair that has no cloud service', async () => {
    await app.button('Troubleshoot').click();
    const report = await rerunAndCopy(page);
    // Counts a line for each check whatever its outcome, so a check that vanished from the report
    // would be noticed.
    assert.equal(report.match(/^ {2}(PASS|SKIP|WARN|FAIL) /gm)?.length, 20);
    await reviewScreen(page, 'troubleshooter');
    assert.deepEqual(troublesOf(report), []);
  });

  await step('settles a parked record in each of the three ways', async () => {
    await app.button(/^Network .*attention/).click();
    await app.button('Sync recovery').click();
    // The parked records are the laptop's, so the rows are found by its ids. The ids of the
    // application's own records appear as what they clash with.
    const [apple, birch, cedar] = theirs.map(rowOf);
    await untilText(apple!, 'Parked, conflict');
    await buttonIn(apple!, 'Show record details').click();
    await app.see(`Another record holds the same unique value: ${ours[0]}`);
    await buttonIn(apple!, 'About status Parked, conflict').click();
    await app.see('Two records want the same unique value');
    await page.keyboard.press('Escape');

    // This note came with no version of its own on this device, so there is nothing to keep. It
    // stays broken, so Retry leaves the row in place with a 2 in one of its cells.
    const broken = rowOf(await host.call('writeBrokenNote'));
    assert.ok(await buttonIn(broken, "Keep this device's version").isDisabled());
    await buttonIn(broken, 'Retry').click();
    await broken.getByRole('cell', { name: '2', exact: true }).waitFor();
    await reviewScreen(page, 'sync-recovery', { allow });
    assert.match(await page.getByRole('alert').innerText(), /Could not write 1 record/);

    // Here the application writes a good note first and then a broken one under the same id, so
    // there is a version to keep, and keeping it clears the row.
    const changedId = await host.call('writeOldNote', 'ours');
    await host.call('writeBrokenNote', undefined, changedId);
    await buttonIn(page, 'Refresh').click();
    await buttonIn(rowOf(changedId), "Keep this device's version").click();
    await rowOf(changedId).waitFor({ state: 'detached' });

    // Cancel must leave the record parked, as the same row is still needed below to be ignored.
    await clickAndAnswer(buttonIn(cedar!, 'Delete everywhere'), 'Cancel');
    await buttonIn(apple!, "Keep this device's version").click();
    assert.match(
      await clickAndAnswer(buttonIn(birch!, 'Delete everywhere')),
      new RegExp(`^Delete Labels_\\w+/${theirs[1]} on every device`),
    );
    await buttonIn(cedar!, 'Ignore on this device').click();
    await buttonIn(broken, 'Ignore on this device').click();
    await app.see('No records are waiting in the recovery queue.');
    // Keeping ours puts ours[0] on the laptop in place of theirs[0]. Deleting theirs[1] makes room
    // for ours[1]. Ignoring is local, so the laptop keeps theirs[2] and the application keeps all
    // three of its own.
    await eventually(async () =>
      assert.deepEqual(await laptop.call('labelIds'), [ours[0], ours[1], theirs[2]]),
    );
    assert.deepEqual(await host.call('labelIds'), ours);
  });

  await step('finds a change that was deleted by hand, and repairs it', async () => {
    const card = cardIn(page, 'Missing changes');
    // Starts at FROM so that the same text completes both the DELETE and the SELECT below.
    const lostNote = `FROM ${NOTES} WHERE noteId = '${lostId}'`;
    // The tracked change and the note both go, so this device looks as if it had never received
    // them. With the note alone gone, no change would be missing.
    await host.call('sql', `DELETE FROM ChangeTrackingV2 WHERE recordId = '${lostId}'`);
    await host.call('sql', `DELETE ${lostNote}`);
    await app.button('Check now').click();
    await untilText(card, 'Personal: 1 change on .* missing here Found');
    await app.button('Show missing changes').click();
    await untilText(card, `${NOTES} ${lostId} set /`);
    await reviewScreen(page, 'missing-changes', { allow });
    await app.button('Repair').click();
    await app.see('No missing changes found. Checks run once a day.');
    assert.deepEqual(await host.call('sql', `SELECT title ${lostNote}`), [{ title: 'soon lost' }]);
  });

  await step('calls no queue empty that it could not read, and heals with the link', async () => {
    await link.cut();
    await app.see('Missing change check is unavailable on this host.');
    await app.button('Back').click();
    await app.button('Sync recovery').click();
    await app.see(/^There is no connection to Orvel at the moment/);
    // Counting does not wait, so it comes after the connection message has appeared; before that,
    // zero would prove nothing.
    assert.equal(await page.getByText('No records are waiting').count(), 0);
    link.restore();
    await app.see('No records are waiting in the recovery queue.');
    await app.see('No missing changes found.');
    assert.equal(await page.getByRole('alert').count(), 0);
    await app.button('Back').click();
  });

  await step('disconnects a device, says when one has gone, and forgets it', async () => {
    // Kept from before the disconnect, because a device that links up again may look the same but
    // for its connection id.
    const [before] = (await laptop.call('status')).links;
    await app.button('View Details').click();
    await clickAndAnswer(buttonIn(dialog, 'Disconnect'));
    await dialog.waitFor({ state: 'detached' });
    // Holds as soon as the old link is gone, whether or not a new one has come.
    await eventually(async () =>
      assert.notEqual((await laptop.call('status')).links[0]?.connectionId, before?.connectionId),
    );

    // Retried, as an attempt may fail while the application is dialling too.
    await eventually(async () => laptop.call('connect', await host.call('address'))); // both dial
    await app.button('View Details').click();
    await app.button('Load logs').waitFor();
    // Killed while its dialog is open, so the laptop cannot say goodbye and the application has to
    // notice the loss by itself.
    await laptop.program.stop('SIGKILL');
    await untilText(
      dialog,
      `Device not found or connection has been closed. Connection Information`,
    );
    await app.button('Load logs').click();
    await untilText(dialog.getByRole('alert'), 'not connected');
    await buttonIn(dialog, 'Close').click();

    await untilText(cardIn(page, 'Disconnected Devices'), laptop.deviceId);
    // The device is still known but its program is dead, so the attempt must end in a message and
    // bring the Connect button back.
    assert.match(
      await clickAndAnswer(app.button('Connect')),
      /^Failed to connect: .* not reachable/,
    );
    await app.button('Connect').waitFor();
    await reviewScreen(page, 'network-disconnected');
    await app.button('Forget this device').click();
    await app.see('No known disconnected devices');
  });
});
