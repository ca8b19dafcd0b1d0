// One person on two devices, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type {
  NotificationsContract,
  NotifyInput,
} from '../../sdk/contracts/system/notifications-shape';
import { type App, startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { reviewScreen } from '../support/page-checks';
import { contractOn, newUser } from '../support/peers';
import type { GroupsHost } from './host';

/**
 * Passed to both starts, which makes the two apps devices of one person.
 */
const user = newUser();
const start = () => startApp<GroupsHost>({ user, entry: 'test/groups/host.ts' });
const [desk, laptop] = await Promise.all([start(), start()]);
after(() => Promise.all([desk.stop(), laptop.stop()]));
await laptop.host.call('connect', await desk.host.call('address'));

const toolsIn = (storeId?: string) =>
  contractOn<NotificationsContract>(desk.host, getNotificationsContractDefinition(), { storeId })
    .tools;
const notify = (input: NotifyInput, storeId?: string) => toolsIn(storeId).notify(input);
const banner = ({ page }: App<GroupsHost>) =>
  page.getByRole('alertdialog', { name: 'Priority notification' });
/**
 * The exact name fits the bell only while there is nothing new: otherwise it reads, for instance,
 * '1 notification'. Waiting for this button is thus how the tests check that no dot is left.
 */
const quietBell = ({ page }: App<GroupsHost>) =>
  page.getByRole('banner').getByRole('button', { name: 'Notifications', exact: true });
const rows = desk.page.locator('[data-notification-id]').filter({ visible: true });
const chooseTab = (name: string) => desk.page.getByRole('tab', { name }).click();
const choice = (name: string) => desk.page.getByRole('combobox', { name });
/**
 * Settings are changed on the desk but read from the laptop, so a match also shows that they were
 * passed on.
 */
const untilSettings = (expected: unknown) =>
  eventually(async () =>
    assert.deepEqual(await laptop.host.call('notificationSettings'), expected),
  );

test('a priority notification rings on both devices, until one acknowledges it', async () => {
  // Wraps the start of oscillators before anything rings, to record each pitch and keep hold of
  // the audio context. The braces keep `start` out of the page's global scope.
  await desk.page.evaluate(`{
    window.tones = [];
    const { start } = OscillatorNode.prototype;
    OscillatorNode.prototype.start = function (time) {
      window.audio = this.context;
      tones.push(this.frequency.value);
      start.call(this, time);
    };
  }`);
  await quietBell(desk).click();
  await desk.see("You're all caught up.");
  await desk.page.keyboard.press('Escape');

  const body = 'For two hours now. '.repeat(50);
  await notify({ level: 'priority', title: 'The oven is on', body });
  for (const app of [desk, laptop]) {
    await banner(app).getByText('The oven is on').waitFor();
    await app.button('1 notification').waitFor();
  }
  assert.equal(await desk.button('Open').count(), 0);
  // Compares the first three tones only, as the ringing may have gone on by then.
  await desk.until('tones.slice(0, 3)', [880, 659.25, 880]);
  await reviewScreen(desk.page, 'priority-alert');
  // A low window with 950 characters of text: the button that stops the ringing must still lie
  // within the 400 pixels.
  await desk.page.setViewportSize({ width: 1280, height: 400 });
  const { y, height } = (await desk.button('Acknowledge').boundingBox())!;
  assert.ok(y + height < 400, 'The text pushes what silences it out of sight');
  await desk.page.setViewportSize({ width: 1280, height: 800 });

  await laptop.button('Acknowledge').click();
  await banner(desk).waitFor({ state: 'detached' });
  await quietBell(desk).waitFor();
  // The laptop acknowledged, yet the desk has to stop as well. Its closed audio context shows that
  // the sound ended and not just the banner.
  await desk.until('audio.state', 'closed');
});

test('the bell lists what is active, takes it as seen, and dismisses it', async () => {
  await notify({ level: 'loud', title: 'Call the plumber', body: 'About the tap. '.repeat(20) });
  await desk.button('1 notification').click();
  // Sent while the panel is open, so that it arrives in view of the user and counts as seen
  // without a click.
  await notify({ level: 'quiet', title: 'Backup finished' });
  await desk.button(/^Backup finished Personal · /).waitFor();
  await reviewScreen(desk.page, 'bell', { widths: [1280] });
  await desk.button('Dismiss Call the plumber').click();
  // No dot is left: what arrived in the open panel has been seen.
  await quietBell(laptop).waitFor();
  await desk.button('Clear all').click();
  await desk.see("You're all caught up.");
  await desk.page.keyboard.press('Escape');
});

test('one snooze silences all that ring', async () => {
  await notify({ level: 'priority', title: 'Take the pills' });
  await notify({ level: 'priority', title: 'Feed the cat' });
  // Both devices must know of both notifications before the snooze, or the second could start to
  // ring after it.
  await laptop.see('and 1 more');
  await desk.see('and 1 more');
  await desk.button('Snooze 5 min').click();
  await banner(laptop).waitFor({ state: 'detached' });

  // Or they would ring again in the middle of a later test.
  const { notifications } = await toolsIn().listNotifications({ limit: 2 });
  // Snoozing one banner has to mark both rows, while neither counts as handled yet.
  assert.ok(notifications.every(({ snoozedUntil, handledAt }) => snoozedUntil && !handledAt));
  const notificationIds = notifications.map(({ notificationId }) => notificationId);
  await toolsIn().actOnNotifications({ action: 'dismiss', notificationIds });
});

test('on a phone the menu holds the list, and a row without a link lingers on the screen as opened', async () => {
  await desk.page.setViewportSize({ width: 390, height: 780 });
  await notify({ level: 'quiet', title: 'A new comment' });
  await desk.button('Menu, New notifications').click();
  await reviewScreen(desk.page, 'bell-phone-menu', { widths: [390] });
  await desk.button('New notifications').click();
  // Opening the list inside the menu must move the focus to the way back, so the button is awaited
  // together with the focus.
  await desk
    .button(/^Back to the menu/)
    .and(desk.page.locator(':focus'))
    .waitFor();
  await reviewScreen(desk.page, 'bell-phone', { widths: [390] });
  // A loaded machine may need more than the row's five seconds to draw it.
  await desk.page.evaluate(`{
    const wait = setTimeout;
    window.setTimeout = (work, ms, ...rest) => wait(work, ms === 5000 ? 600_000 : ms, ...rest);
  }`);
  // The timer replaced above stretches waits of exactly 5,000 ms to ten minutes and leaves others
  // alone. The opened row therefore stays long enough to be read.
  await desk.button(/^A new comment/).click();

  await desk.see('Personal · Opened');
  // Drops the lingering row, and with it the replaced timer, since a reload gives the page a fresh
  // window.
  await desk.reload();
  await desk.see("You're all caught up.");
  await desk.page.setViewportSize({ width: 1280, height: 800 });
  await chooseTab('History');
  await desk.see(/Acknowledged/);
  await reviewScreen(desk.page, 'notifications-history');
});

test('the history goes back a hundred at a time', async () => {
  // With the six notifications of the earlier tests this makes 202: two full pages of a hundred
  // and a last one of two. Adding one to an earlier test changes the count expected on the last
  // page.
  for (let index = 0; index < 196; index++) {
    await notify({ level: 'background', title: `${index}` });
  }
  await desk.button(/^195 /).waitFor();
  await desk.button('Older notifications').click();
  // The first page runs from 195 down to 96, so the second begins with 95.
  await desk.button(/^95 /).waitFor();
  // A new page has to begin in view. If the scroll position were kept, its first row would lie
  // above the window.
  const isAtTop = () => rows.first().evaluate((row) => row.getBoundingClientRect().top >= 0);
  await eventually(async () => assert.ok(await isAtTop()));
  await desk.button('Older notifications').click();
  await desk.button(/^The oven is on/).waitFor();
  assert.equal(await rows.count(), 2);
  await chooseTab('Active');
  await desk.button('Clear all').click();
  await desk.see("You're all caught up.");
  await chooseTab('History');
  // Clearing takes notifications off the active list only, so the first page of the history is
  // still full.
  await eventually(async () => assert.equal(await rows.count(), 100));
});

test('settings are stored at once for every device, and a pause shows on the bell', async () => {
  const stranger = { fromUserId: newUser().userId, allowPriority: true };
  // Set through the host while the page is open, to see that the form follows a change made
  // elsewhere and that the rule for another user survives edits to other settings.
  await desk.host.call('setNotificationSettings', { awayAfterMinutes: 45, rules: [stranger] });
  await chooseTab('Settings');
  await eventually(async () => assert.equal(await choice('Away after').inputValue(), '45'));
  await choice('Away after').selectOption('1 minute');
  await choice('Level for Group: Personal').selectOption('Off');
  await desk.button('1 hour').click();
  await laptop.page.getByTitle('Notifications (paused)').waitFor();
  await reviewScreen(desk.page, 'notification-settings');

  await desk.button('Resume').click();
  const muted = { groupId: user.userId, level: 'off' };
  // The strict comparison also shows that resuming leaves no trace of the pause. The personal
  // group goes by the user's own id, and its rule is added after the existing one.
  await untilSettings({ awayAfterMinutes: 1, rules: [stranger, muted] });
  await choice('Level for Group: Personal').selectOption('As the app asks');
  // A rule that no longer differs from the default is to be removed and not kept empty, so both
  // rules are gone at the end.
  await desk.page.getByRole('checkbox', { name: 'Allow priority' }).click();
  await untilSettings({ awayAfterMinutes: 1, rules: [] });
});

test("a browser's own switch shows its refusal", async () => {
  // Stands in for the switch that a host can offer, with an `enable` that rejects, so that the
  // error's text has to appear on the screen.
  await desk.page.evaluate(`void OrvelUI.notificationHostControls({
    state: 'off', description: 'In this browser.', enable: () => Promise.reject(new Error('Denied')),
  })`);
  await desk.see('Notifications on this device: Off');
  await desk.button('Turn on').click();
  await desk.see('Denied');
});

test("a click on the popup of another group's notification switches the group and opens its link", async () => {
  const groupId = await desk.host.call('createGroup', 'Choir');
  // Waits until the page's own SDK knows the group, since the click will have to switch to it.
  await desk.until(`OrvelSDK.getUserContext().then((user) => user.groupIds())`, [groupId]);
  await notify({ level: 'loud', title: 'Rehearsal', link: 'console-logs' }, groupId);
  // Sent to the group's store, yet listed by the tools without a store id. The active list was
  // cleared before, so the first row is this one.
  const [row] = (await toolsIn().listNotifications({ activeOnly: true })).notifications;
  // Switching the group reloads the page, and the link must still be followed after that.
  await desk.reloadBy(() => desk.host.call('clickPopup', row!.notificationId));
  await desk.button('Current group: Choir').waitFor();
  await desk.until('OrvelUI.mainContentPath()', 'console-logs');
  await quietBell(desk).waitFor();
});
