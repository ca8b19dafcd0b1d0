/*
 * Tests the notifications presenter together with the real live summary, and the away monitor with
 * a fake power source. Time moves only when a test ticks the mocked timers, and a turn is awaited
 * afterwards so that promises can settle. `present` gives the presenter tests their whole setup
 * and sums up the screen as popups, badge count and call for attention.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { LiveSummary } from '../../orvel-device/notifications/live-summary';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import type { NotificationSettings } from '../../sdk/data/notifications/settings';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { captureConsole } from '../../test/support/console';
import { FakePower, FakeWindow, installFakeDesktop } from '../../test/support/fake-desktop';
import { trustedWindows } from '../window/registry';
import { startAwayMonitor } from './away-monitor';
import { startNotificationsPresenter } from './presenter';

const MINUTE_MS = 60_000;

/** The real summary and presenter, under a clock that the test moves. */
function present(t: TestContext) {
  // Enabled before anything is started, so that timers and dates come from the mocked clock from
  // the beginning.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000_000 });
  const desktop = installFakeDesktop();
  // One object shared by the summary and the presenter: a test changes a field of it, and the next
  // read sees that.
  const settings: NotificationSettings = {};
  const live = new LiveSummary(() => settings);
  const stop = startNotificationsPresenter({
    summary: live.summary,
    unhandled: async () => live.rows(),
    settings: async () => settings,
    attention: (...args) => live.attention(...args),
  });
  async function pass(ms: number) {
    t.mock.timers.tick(ms);
    await nextTurn();
  }
  async function note(title: string, fields: Partial<NotificationRow>): Promise<NotificationRow> {
    const ids = { notificationId: newid(), groupId: newid() };
    const levels = { level: 'loud', requestedLevel: 'loud' } as const;
    // `fields` comes after the new ids, so passing an earlier row keeps its ids and makes this an
    // update of the same notification.
    const row = { ...ids, ...levels, createdAt: new Date(), ...fields, title };
    live.note(row);
    // Every note moves the clock on by 100 ms, which later times in a test include.
    await pass(100);
    return row;
  }
  const onScreen = () =>
    desktop.shownPopups
      .filter(({ isOpen }) => isOpen)
      .map(
        ({ content }) => `${content.title} ${content.urgency}${content.isSilent ? ' silent' : ''}`,
      );
  const state = () => [onScreen(), desktop.badgeCount, desktop.wantsAttention];
  return { desktop, settings, note, pass, state, stop };
}

test('each level pops up once as loud as it may, and an old or a background one not at all', async (t) => {
  const { desktop, settings, note, state, stop } = present(t);
  const loud = await note('Loud', {});
  await note('Loud', { ...loud, createdAt: new Date() }); // as another of the user's devices has dated it
  await note('Quiet', { level: 'quiet' });
  await note('Background', { level: 'background' });
  // Six minutes old on arrival, which keeps even the priority level from popping up.
  await note('Old', { level: 'priority', createdAt: new Date(Date.now() - 6 * MINUTE_MS) });
  // While paused, a loud notification still appears, but low and silent.
  settings.pausedUntil = Date.now() + MINUTE_MS;
  await note('Paused', {});
  assert.deepEqual(state(), [['Loud normal', 'Quiet low silent', 'Paused low silent'], 3, false]);

  // Handling it takes its popup off the screen. The pause is still running, yet the priority alarm
  // comes up as critical.
  await note('Loud', { ...loud, handledAt: new Date() });
  await note('Alarm', { level: 'priority' });
  assert.deepEqual(state(), [['Quiet low silent', 'Paused low silent', 'Alarm critical'], 3, true]);
  // Loud, Quiet, Paused and Alarm, each once; the update of Loud has added none.
  assert.equal(desktop.shownPopups.length, 4);

  const window = new FakeWindow();
  desktop.createdWindows.push(window);
  trustedWindows.add(window.id);
  desktop.shownPopups[1]?.close(); // by the user, which does not bring it back
  // Gives the presenter something new to process, so that the closed popup would have a chance to
  // return.
  await note('Background', { level: 'background' });
  desktop.shownPopups[3]?.emit('click');
  assert.deepEqual([window.isFocused, desktop.shownPopups.length], [true, 4]);
  stop();
  // Stopping closes the popup that was still open, here Paused, and resets the badge and the call
  // for attention.
  assert.deepEqual([desktop.shownPopups[2]?.isOpen, ...state().slice(1)], [false, 0, false]);
});

test('time alone ends a snooze, a ringing and a notification', async (t) => {
  const { note, pass, state } = present(t);
  const inMinutes = (minutes: number) => new Date(Date.now() + minutes * MINUTE_MS);
  const alarm = await note('Alarm', { level: 'priority', expiresAt: inMinutes(60) });
  await note('Alarm', { ...alarm, snoozedUntil: inMinutes(10) });
  // The minutes are steps, so the checks fall at 9, 10, 39, 40 and 60 minutes. The snooze ends at
  // 10, the ringing has stopped 30 minutes later while the popup stays, and at 60 the notification
  // expires.
  for (const [minutes, expected] of [
    [9, [[], 0, false]],
    [1, [['Alarm critical'], 1, true]],
    [29, [['Alarm critical'], 1, true]],
    [1, [['Alarm critical'], 1, false]],
    [20, [[], 0, false]],
  ] as const) {
    await pass(minutes * MINUTE_MS);
    assert.deepEqual(state(), expected);
  }
});

test('a popup that fails stops nothing else, and is tried again', async (t) => {
  const logged = captureConsole(t);
  const { desktop, note, state } = present(t);
  const { mock } = t.mock.method(desktop.popups, 'show');
  // Only the first call fails; later ones reach the fake desktop again.
  mock.mockImplementationOnce(() => assert.fail('No service'));
  await note('First', {});
  assert.deepEqual(state(), [[], 1, false]);
  assert.match(logged(), /\[notifications\] popup failed/);
  // The new note makes the presenter run again, and this time the first popup appears as well.
  await note('Second', {});
  assert.deepEqual(state(), [['First normal', 'Second normal'], 2, false]);
});

test('presence follows idleness, the lock and the setting, which is read at every fourth poll', async (t) => {
  captureConsole(t);
  t.mock.timers.enable({ apis: ['setInterval'] });
  const power = new FakePower();
  // Idle for 400 seconds: away by the default threshold, but active by the 10 minutes that the
  // second read brings.
  power.idleSeconds = 400;
  const reports: unknown[][] = [];
  let readCount = 0;
  const service = {
    // The first read fails, so the monitor has to start out with its default.
    awayAfterMs: async () => (++readCount === 1 ? assert.fail('Not loaded') : 10 * MINUTE_MS),
    setPresence: (...report: unknown[]) => void reports.push(report),
  };
  const stop = startAwayMonitor(service, power, { now: () => 1_000_000 });
  // Round 0 is the check at the start, and each later round is one poll.
  for (let poll = 0; poll <= 5; poll++) {
    if (poll > 0) t.mock.timers.tick(15_000);
    await nextTurn();
  }
  const away = ['away', 600_000];
  // The setting is read again at poll 4, but that poll's check has already begun with the default.
  // Rounds 0 to 4 therefore report away, and only poll 5 reports active.
  assert.deepEqual([readCount, reports.splice(0)], [2, [...Array(5).fill(away), ['active']]]);

  // The lock reports away without regard to the threshold; unlocking checks again and finds 400
  // seconds below 600.
  power.emit('lock');
  power.emit('unlock');
  await nextTurn();
  stop();
  // After the stop, neither an event nor the time of four polls may add a report.
  power.emit('suspend');
  t.mock.timers.tick(60_000);
  await nextTurn();
  assert.deepEqual(reports, [away, ['active']]);
});
