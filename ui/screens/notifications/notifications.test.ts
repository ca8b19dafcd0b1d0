/*
 * Checks the helpers behind the notification views: ages and mornings, the short stay of opened
 * notifications, the list of sources and changes to rules. The tests call plain functions with
 * made-up rows and render nothing. The just-opened list is shared state that empties by timers, so
 * its test steps through time with a mocked setTimeout.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NotificationRow } from '../../../sdk/data/notifications/notifications';
import { justOpenedNotifications, rememberJustOpened, withJustOpened } from './just-opened';
import { sourceRows, withRuleChanged } from './sources';
import { nextMorning, timeAgo } from './times';

/**
 * The creation time also makes the id and title, so expected lists read as times: rowAt(30) is
 * "n30".
 */
function rowAt(createdMs: number): NotificationRow {
  const levels = { level: 'loud', requestedLevel: 'loud' } as const;
  const id = `n${createdMs}`;
  return { notificationId: id, title: id, groupId: 'g', createdAt: new Date(createdMs), ...levels };
}

test('an age is rounded at each unit', () => {
  // The values lie around the rounding edges. 89 s is 1.48 minutes and gives 1m, while 90 s is 1.5
  // and gives 2m; 3570 s is 59.5 minutes, which rounds to 60 and so becomes 1h. A date in the
  // future counts as now.
  const seconds = [-90, 59, 60, 89, 90, 3569, 3570, 23.5 * 3600];
  const ages = seconds.map((elapsed) => timeAgo(new Date(0), elapsed * 1000));
  assert.deepEqual(ages, ['now', 'now', '1m', '1m', '2m', '59m', '1h', '1d']);
});

test('before five o\'clock, "tomorrow morning" is the same date', () => {
  assert.deepEqual(nextMorning(new Date(2030, 11, 31, 4, 30)), new Date(2030, 11, 31, 8));
  // Five o'clock itself already belongs to the day. Day 32 of December rolls over to 1 January of
  // the next year.
  assert.deepEqual(nextMorning(new Date(2030, 11, 31, 5)), new Date(2031, 0, 1, 8));
});

test('an opened notification keeps its place for five seconds from its last opening', (t) => {
  // Must come before the first opening, whose timer would otherwise be a real one. Date is not
  // mocked, so the test looks at whether a countdown is there and not at its value.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const listed = () =>
    withJustOpened([40, 30, 10].map(rowAt), justOpenedNotifications()).map(
      ({ notification, countdownUntil }) => notification.title + (countdownUntil ? '*' : ''),
    );
  // 5 and 20 are not among the loaded rows and are put in by time, while 30 is there already and
  // only gains a countdown.
  for (const createdMs of [5, 30, 20]) rememberJustOpened(rowAt(createdMs));
  assert.deepEqual(listed(), ['n40', 'n30*', 'n20*', 'n10', 'n5*']);
  t.mock.timers.tick(3000);
  // At 3 s this moves the end for 20 to 8 s. At 6 s the other two have run out: 5 is gone, and 30
  // stays as a plain loaded row.
  rememberJustOpened(rowAt(20));
  t.mock.timers.tick(3000);
  assert.deepEqual(listed(), ['n40', 'n30', 'n20*', 'n10']);
});

test('each source has one row, and so has a rule that belongs to none', () => {
  const rows = sourceRows({
    notifications: [
      { sourcePackageId: 'chat', kind: 'reply', fromUserId: 'bob', fromName: 'Bobby' },
      { sourcePackageId: 'chat', kind: 'reply', fromUserId: 'bob', fromName: 'Bob' },
    ],
    rules: [
      { groupId: 'g', level: 'off' },
      { fromUserId: 'cy', allowPriority: true },
      { groupId: 'g', packageId: 'gone', level: 'quiet' },
      { level: 'quiet' },
    ],
    groupNames: new Map([['g', 'Choir']]),
    appNames: new Map([['chat', 'Chat']]),
  });
  // The rule for group g adds no row, as the group has one already. Bob's two notifications share
  // a row, named after the first of them.
  assert.deepEqual(
    rows.map(({ label }) => label),
    [
      'Group: Choir',
      'App: Chat',
      'App: gone',
      'App: Chat · reply',
      'Person: Bobby',
      'Person: cy',
      'Group: Choir · App: gone',
      'All notifications',
    ],
  );
});

test('a changed rule goes last, and stays for as long as it chooses something', () => {
  const match = { fromUserId: 'bob' };
  // Names the same person but also a group, so it is a different source and must survive both
  // changes.
  const narrower = { ...match, groupId: 'g', level: 'off' } as const;
  const rules = [{ ...match, level: 'loud', allowPriority: true } as const, narrower];
  const allowed = withRuleChanged(rules, match, { level: undefined });
  assert.deepEqual(allowed, [narrower, { ...match, allowPriority: true }]);
  assert.deepEqual(withRuleChanged(allowed, match, { allowPriority: false }), [narrower]);
});
