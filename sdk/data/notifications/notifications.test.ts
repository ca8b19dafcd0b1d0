/*
 * Tests notifications from storage through rules, attention and settings to sealed envelopes. The
 * functions that depend on time get a fixed clock value, so that ages fall exactly on the limits
 * they are compared with. One row builder and one delivery supply valid defaults, and the cases
 * state just what differs from them. The envelope tests share two key pairs, one for the sender
 * and one for the recipient.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestUser } from '../../../test/support/user-context';
import { boxDataWithKeys } from '../../crypto/boxes';
import { newKeys } from '../../crypto/keys';
import { signObjectWithSecretKey } from '../../crypto/signatures';
import { newid } from '../../util/ids';
import { notificationAttention, notificationBadge } from './attention';
import {
  type NotificationDelivery,
  openNotificationEnvelope,
  sealNotificationEnvelope,
} from './envelope';
import { type NotificationRow, Notifications } from './notifications';
import {
  effectiveNotificationLevel,
  type NotificationRule,
  notificationAwayAfterMs,
  notificationsPaused,
} from './settings';

const [me, friend, groupId, packageId] = [newid(), newid(), newid(), newid()];
const NOW = Date.UTC(2025, 0, 1);
/**
 * A negative number gives a time in the future.
 */
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000);

/**
 * By default the row is loud, was requested as priority, starts at NOW and names no sender.
 */
function row(changes: Partial<NotificationRow> = {}): NotificationRow {
  const levels = { level: 'loud', requestedLevel: 'priority' } as const;
  const createdAt = minutesAgo(0);
  return { notificationId: newid(), title: 'Hi', groupId, createdAt, ...levels, ...changes };
}

test('a notification is stored with its levels, dates and flags', async () => {
  const table = Notifications((await openTestUser()).userContext.userDataContext);
  // Muted and handled together, so that the optional flag, enum and dates make the round trip too.
  const stored = row({ handledAt: minutesAgo(1), handledAs: 'opened', muted: true, key: 'k' });
  // Saves a copy, so that `stored` stays the expected value whatever happens to the saved object.
  await table.save({ ...stored });
  assert.deepEqual(await table.get(stored.notificationId), stored);
  await assert.rejects(table.save(row({ title: 'x'.repeat(201) })), /Validation/);
});

test('the most specific rule decides the level, and priority from others needs leave', () => {
  const ofFriend = { packageId, fromUserId: friend, level: 'quiet' } as const;
  // The request is for priority throughout, so without rules the sender decides: a friend's drops
  // to loud, while the user's own and one without a sender keep it. Two rules with one condition
  // each tie, and the later wins, hence loud over quiet. A rule for mentions leaves a reply alone.
  // In the case with quiet and `allowPriority`, the two values come from different rules, and the
  // permission does not raise the level.
  const cases: [rules: NotificationRule[], fromUserId: string | undefined, level: string][] = [
    [[], friend, 'loud'],
    [[], me, 'priority'],
    [[], undefined, 'priority'],
    [[{ allowPriority: false }], me, 'loud'],
    [[{ groupId, allowPriority: true }, { allowPriority: false }], friend, 'priority'],
    [[ofFriend, { packageId, level: 'background' }], friend, 'quiet'],
    [[ofFriend, { packageId, level: 'background' }], newid(), 'background'],
    [
      [
        { kind: 'reply', level: 'quiet' },
        { groupId, level: 'loud' },
      ],
      me,
      'loud',
    ],
    [[{ level: 'quiet' }, { groupId, allowPriority: true }], friend, 'quiet'],
    [[{ kind: 'mention', level: 'off' }], me, 'priority'],
  ];
  for (const [rules, fromUserId, level] of cases) {
    const notification = row({ sourcePackageId: packageId, kind: 'reply', fromUserId });
    const effective = effectiveNotificationLevel(notification, { rules }, me);
    assert.deepEqual(effective, { level, muted: false }, JSON.stringify(rules));
  }
  assert.deepEqual(effectiveNotificationLevel(row(), { rules: [{ level: 'off' }] }, me), {
    level: 'background',
    muted: true,
  });
});

test('a notification interrupts only while it is active and fresh', () => {
  const priority = (minutes: number) => row({ level: 'priority', createdAt: minutesAgo(minutes) });
  // Where `freshAt` is left out it counts as NOW. So a priority row 5 minutes old stays calm, as
  // the device got it 5 minutes after its start, which is no longer under the limit. One that the
  // device had from its start still rings at 29 minutes and stops at 30. The pause silences a loud
  // row but not a priority one, and a snooze ending now makes an hour-old row fresh.
  const cases: [row: NotificationRow, interrupt: string, paused?: boolean, freshAt?: Date][] = [
    [row({ createdAt: minutesAgo(4) }), 'sound'],
    [row({ createdAt: minutesAgo(4) }), 'silent', true],
    [row({ createdAt: minutesAgo(5) }), 'none'],
    [row({ createdAt: minutesAgo(-1) }), 'none'],
    [row({ level: 'quiet' }), 'silent'],
    [row({ muted: true }), 'none'],
    [row({ createdAt: minutesAgo(60), snoozedUntil: minutesAgo(0) }), 'sound'],
    [priority(4), 'alarm', true],
    [priority(5), 'none'],
    [priority(29), 'alarm', false, minutesAgo(29)],
    [priority(30), 'none', false, minutesAgo(30)],
  ];
  for (const [index, [notification, interrupt, paused, freshAt]] of cases.entries()) {
    const attention = notificationAttention(notification, NOW, paused, freshAt?.getTime());
    assert.deepEqual([attention.active, attention.interrupt], [true, interrupt], `case ${index}`);
  }
});

test('the badge counts active loud rows and dots unseen quiet ones', () => {
  // Each row drops out for a different reason: handled, expired at this very moment, snoozed for
  // another minute, muted, or quiet but already seen.
  const unnoticed = [
    row({ handledAt: minutesAgo(0) }),
    row({ expiresAt: minutesAgo(0) }),
    row({ snoozedUntil: minutesAgo(-1) }),
    row({ muted: true }),
    row({ level: 'quiet', seenAt: minutesAgo(0) }),
  ];
  assert.deepEqual(notificationBadge(unnoticed, NOW), { count: 0, dot: false });
  // The loud row of 99 minutes ago can no longer interrupt but still counts. With the priority row
  // that makes 2, and the quiet one gives the dot.
  const noticed = [
    row({ createdAt: minutesAgo(99) }),
    row({ level: 'priority' }),
    row({ level: 'quiet' }),
  ];
  assert.deepEqual(notificationBadge(noticed, NOW), { count: 2, dot: true });
});

test('odd or absent settings fall back to the defaults', () => {
  // Parsed from JSON, so that values which the declared type forbids, such as a string, reach the
  // function.
  const settings = ['0', '90', '2.4', '"7"', 'null'].map((json) => ({
    awayAfterMinutes: JSON.parse(json),
  }));
  assert.deepEqual(
    [...settings, undefined].map((each) => notificationAwayAfterMs(each) / 60_000),
    [1, 60, 2, 5, 5, 5],
  );
  // A pause that ends exactly now is over; one millisecond more and it still holds.
  assert.deepEqual(
    [undefined, { pausedUntil: NOW }, { pausedUntil: NOW + 1 }].map((each) =>
      notificationsPaused(each, NOW),
    ),
    [false, false, true],
  );
});

const [sender, keys] = [newKeys(), newKeys()];
const recipient = { userId: me, secretKey: keys.secretKey };
const addressing = { recipientUserId: me, groupId, fromUserId: friend, createdAt: NOW };
const delivery: NotificationDelivery = {
  ...addressing,
  notificationId: newid(),
  level: 'loud',
  title: 'Hi',
};
/**
 * `changes` is typed loosely on purpose, so that invalid fields compile and are left for the
 * schema to refuse.
 */
const seal = (changes: object = {}) =>
  sealNotificationEnvelope({ ...delivery, ...changes }, sender, keys.publicBoxKey);

test('an envelope gives its recipient the record and the key that signed it', () => {
  const senderPublicKey = sender.publicKey;
  const retraction = { ...addressing, retract: true, key: 'thread' } as const;
  const envelope = sealNotificationEnvelope(retraction, sender, keys.publicBoxKey);
  assert.deepEqual(openNotificationEnvelope(envelope, recipient), { retraction, senderPublicKey });
  assert.deepEqual(openNotificationEnvelope(seal(), recipient), { delivery, senderPublicKey });
  // An optional field that is present but undefined must not keep the envelope from being sealed
  // and opened.
  assert.equal(
    openNotificationEnvelope(seal({ body: undefined }), recipient).delivery?.title,
    'Hi',
  );
});

test('a malformed, misaddressed or forged notification is refused', () => {
  // The last value, 9e15, is a finite number but lies beyond the 8.64e15 milliseconds that a date
  // can hold.
  for (const changes of [
    { extra: 1 },
    { title: '' },
    { title: 'x'.repeat(201) },
    { createdAt: 9e15 },
  ]) {
    assert.throws(() => seal(changes), { name: 'ZodError' });
  }
  // Addressed to the friend but boxed with the recipient's own key, so that with `to` rewritten
  // the box opens and the signed address alone gives it away.
  const forOther = seal({ recipientUserId: friend });
  // Keeps the signature of the genuine delivery but swaps the contents. It is then boxed
  // correctly, so the failure must come from the signature check.
  const forged = {
    ...signObjectWithSecretKey(delivery, sender.secretKey),
    contents: { ...delivery, title: 'Pay' },
  };
  const cases: [envelope: object, failure: RegExp][] = [
    [forOther, /Notification envelope is addressed to a different user/],
    [{ ...forOther, to: me }, /Notification is addressed to a different user/],
    [sealNotificationEnvelope(delivery, sender, sender.publicBoxKey), /verification failed/],
    [
      { ...seal(), box: boxDataWithKeys(forged, keys.publicBoxKey, sender.secretKey) },
      /Signature verification failed/,
    ],
    [
      { ...seal(), box: boxDataWithKeys(Array(1e6).fill(0), keys.publicBoxKey, sender.secretKey) },
      /larger than/,
    ],
  ];
  for (const [envelope, failure] of cases) {
    assert.throws(() => openNotificationEnvelope(envelope, recipient), failure);
  }
});
