/*
 * Checks what the host tells the desktop about notifications, and what it learns from it about
 * idleness, lock and sleep. A private bus, a display and a notification daemon are started once
 * for all tests; the hosts get the bus by environment variables, and the daemon reports what it
 * shows and hears. The daemon's count of popups is shared, so a test has to end with none left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { HEADLESS } from '../support/headless';
import { admitHost, connectHosts, startCliHost } from '../support/orvel-cli';
import { startDisplay, startNotificationDaemon, startPrivateBus } from '../support/private-desktop';
import { startHost } from './start-host';

/**
 * The daemon needs the address of the bus and the display, so it can start only after both.
 */
const [bus, display] = await Promise.all([startPrivateBus(), startDisplay()]);
const daemon = await startNotificationDaemon(bus, display);
const onBus = { DBUS_SESSION_BUS_ADDRESS: bus.address };

test("a member's notification pops up on the desktop and marks the icon, until it is over", async (t) => {
  // Only the first host is put on the private bus, so the popups counted below are those of ann
  // alone.
  const [ann, bob] = await Promise.all([startCliHost({ env: onBus }), startCliHost()]);
  t.after(() => Promise.all([ann.program.stop(), bob.program.stop()]));
  const { groupId } = await ann.orvel.tool<{ groupId: string }>('create-group', { name: 'Team' });
  await admitHost(ann, groupId, bob, GroupMemberRole.Reader);
  await connectHosts(bob, ann);

  // The tags and the ampersand must arrive escaped, so that the daemon shows them as text and
  // loads no picture. The zero character must be dropped, since a D-Bus string cannot hold one.
  const body = '<img src="/etc/passwd"/> & more\0';
  const lunch = { level: 'loud', title: 'Lunch?', body, recipientUserIds: [ann.user.userId] };
  await bob.orvel.tool('notify', lunch, '-c', groupId);
  await daemon.untilShown(1);
  await daemon.untilHeard(
    /"Orvel".*"Lunch\?" string "&lt;img src="\/etc\/passwd"\/&gt; &amp; more".*byte 1.*"sound-name"/,
  );
  await daemon.untilHeard(
    /orvel\.desktop".*"count" variant int64 1 .*"urgent" variant boolean false/,
  );

  // Recording starts before the click, or the event could pass unseen.
  await ann.program.call('recordEvents', 'ui:openNotification');
  await daemon.click();
  const listed = await ann.orvel.tool<{ notifications: NotificationRow[] }>('listNotifications');
  const notificationId = listed.notifications[0]?.notificationId;
  await eventually(async () => {
    assert.deepEqual(await ann.program.call('recordedEvents'), [{ notificationId }]);
  });
  await daemon.untilShown(0);

  await ann.orvel.tool('notify', { level: 'priority', title: 'Tea' });
  await daemon.untilShown(1);
  // A priority notification comes with byte 2, where the loud one above came with byte 1.
  await daemon.untilHeard(/"Tea".*byte 2.* int32 0/);
  // The count is 2 because the click opened the first notification without acknowledging it.
  await daemon.untilHeard(/"count" variant int64 2 .*"urgent" variant boolean true/);
  await ann.orvel.tool('actOnNotifications', { action: 'acknowledge', all: true });
  await daemon.untilShown(0);
  await daemon.untilHeard(/"count-visible" variant boolean false .*"urgent" variant boolean false/);

  // A popup lives in the daemon, not in the host, so the host has to withdraw it when it ends.
  await ann.orvel.tool('notify', { level: 'priority', title: 'Left behind' });
  await daemon.untilShown(1);
  await ann.program.stop();
  await daemon.untilShown(0);
});

test('a popup of the browser, as other systems get them, is clicked and closed', async () => {
  // Later entries win, so the browser uses the private display in place of the headless settings.
  const env = { ...HEADLESS, ...onBus, ORVEL_HEADLESS: '', DISPLAY: display, WAYLAND_DISPLAY: '' };
  const host = await startHost({ env });
  // The promise settles only when the popup is clicked or closed, so it is kept and awaited after
  // the daemon has acted.
  const clicked = host.call('showPagePopup', 'Click me');
  await daemon.untilShown(1);
  await daemon.click();
  assert.equal(await clicked, 'click');
  await daemon.untilShown(0);

  const closed = host.call('showPagePopup', 'Withdrawn');
  await daemon.untilShown(1);
  await host.call('closePagePopups');
  assert.equal(await closed, 'close');
  await daemon.untilShown(0);
});

test('idleness and the lock come from the browser, and sleep from the system bus', async () => {
  const host = await startHost({ env: { DBUS_SYSTEM_BUS_ADDRESS: bus.address } });
  const untilState = (thresholdSeconds: number, state: string) =>
    eventually(async () => assert.equal(await host.call('idleState', thresholdSeconds), state));
  assert.notEqual(await host.call('idleState', 60), 'unknown');
  await host.call('pretendIdle', { isUserActive: true, isScreenUnlocked: true });
  await untilState(60, 'active');
  await host.call('pretendIdle', { isUserActive: false, isScreenUnlocked: true });
  // The pretended idleness has only just begun. It counts as idle for a threshold of 60 seconds,
  // but not for 3600.
  await untilState(60, 'idle');
  await untilState(3600, 'active');
  await host.call('pretendIdle', { isUserActive: false, isScreenUnlocked: false });
  // A locked screen wins whatever the threshold is: the same 3600 gave active a moment ago.
  await untilState(3600, 'locked');
  await host.call('pretendIdle', { isUserActive: true, isScreenUnlocked: true });
  await untilState(60, 'active');

  // A signal on the bus reaches only those already subscribed, so the host's subscription has to
  // be seen before sleep is announced.
  await daemon.untilHeard(/Manager',member='PrepareForSleep'/);
  await host.call('announceSleep');
  await eventually(async () => {
    // Lock and unlock come from the last two pretended states, suspend and resume from the two
    // signals.
    assert.deepEqual(await host.call('powerEvents'), ['lock', 'unlock', 'suspend', 'resume']);
  });
});
