import { z } from 'zod';
import type { UserContext } from '../../sdk/context/user-context';
import type {
  NotificationAction,
  NotificationActionInput,
  NotificationQuery,
} from '../../sdk/contracts/system/notifications-shape';
import type {
  NotificationDelivery,
  NotificationRetraction,
} from '../../sdk/data/notifications/envelope';
import {
  type NotificationHandledAs,
  type NotificationRow,
  Notifications,
} from '../../sdk/data/notifications/notifications';
import {
  effectiveNotificationLevel,
  type NotificationSettings,
} from '../../sdk/data/notifications/settings';
import { escapeFilterText } from '../../sdk/orm/query/filter-operands';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import type { Table } from '../../sdk/orm/table/table';
import type { DataFilter } from '../../sdk/orm/types';
import { AS_FIRST_NOTE, ASKED } from '../../sdk/orm/unasked';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { PeerDeviceConsts } from '../../sdk/util/peer-device-consts';
import { withoutDirectionMarks } from '../../sdk/util/text';
import { nextTurn } from '../../sdk/util/timers';

/** The fields to change in a row; nothing for a row that stays as it is. */
type RowChange = (row: NotificationRow, now: Date) => Partial<NotificationRow> | undefined;

const DEFAULT_LIST_LIMIT = 50;
const MAX_LIST_LIMIT = 1000;
const ROWS_AT_ONCE = 200;
const MINUTES_IN_A_YEAR = 525_600;
/** Dates are stored and compared as text, in which a later year, with its "+", would come first. */
const LATEST_TIME = Date.parse('9999-12-31T23:59:59.999Z');
const UNHANDLED = { handledAt: { $exists: false } };

const actionSchema = z
  .object({
    action: z.enum(['seen', 'acknowledge', 'dismiss', 'open', 'snooze']),
    notificationIds: z.array(z.string()).optional(),
    all: z.boolean().optional(),
    snoozeMinutes: z.number().positive().max(MINUTES_IN_A_YEAR).default(10),
  })
  .refine(({ all, notificationIds }) => all || notificationIds, 'Needs notificationIds or all');

/** The user's notifications: rows of the personal store, and so the same on all their devices. */
export class Inbox {
  readonly table: Table<NotificationRow>;
  readonly #userId: string;
  /** Runs changes one at a time: each saves the whole row that it has read, so two at once would undo each other. */
  readonly #turns = new KeyedQueue();

  constructor({ userId, userDataContext }: UserContext) {
    this.#userId = userId;
    this.table = Notifications(userDataContext);
  }

  /** A delivery whose row exists changes nothing, unless that was retracted. */
  async add(delivery: NotificationDelivery, settings: NotificationSettings): Promise<void> {
    const {
      recipientUserId: _,
      level,
      title,
      body,
      fromUserId,
      fromName,
      createdAt,
      expiresAt,
      ...rest
    } = delivery;
    const request = {
      ...rest,
      // Direction marks would turn the text around them, since the desktop shows it as it is.
      title: withoutDirectionMarks(title),
      body: body && withoutDirectionMarks(body),
      ...(fromUserId !== this.#userId && {
        fromUserId,
        fromName: fromName && withoutDirectionMarks(fromName),
      }),
      requestedLevel: level,
    };
    const effective = effectiveNotificationLevel(request, settings, this.#userId);
    const row: NotificationRow = {
      ...request,
      level: effective.level,
      ...(effective.muted && { muted: true }),
      // Dated ahead, it would stay on top of every list and ring whenever its sender likes.
      createdAt: new Date(Math.min(createdAt, Date.now())),
      ...(expiresAt !== undefined && { expiresAt: timeToDate(expiresAt) }),
    };
    // Weak, since another device may have had the same delivery earlier, and dealt with it.
    const options = { ...AS_FIRST_NOTE, insertOnly: true };
    const { handledAs, handledAt = row.createdAt } = await this.table.save(row, options);
    // It has come true again, by its sender's clock. A delivery that is only repeated was made before the retraction.
    const isBack = handledAs === 'retracted' && handledAt.getTime() < createdAt;
    // Dated when it was sent: the user may have dealt with it since, on a device that was reached earlier.
    if (isBack) await this.table.save(row, { writtenAt: row.createdAt.getTime() });
  }

  /** Answers how many were retracted. One that was on its way for long spares the later ones. */
  retract({ groupId, key, sourcePackageId, createdAt }: NotificationRetraction): Promise<number> {
    const { CLOCK_SKEW_TOLERANCE_MS } = PeerDeviceConsts;
    const latest = createdAt + CLOCK_SKEW_TOLERANCE_MS;
    const about = { ...UNHANDLED, groupId, key: escapeFilterText(key), sourcePackageId };
    // Dated far ahead, it would keep away all that is sent later.
    const handledAt = timeToDate(Math.min(createdAt, Date.now() + CLOCK_SKEW_TOLERANCE_MS));
    return this.#change(
      about,
      (row) =>
        row.createdAt.getTime() <= latest ? { handledAt, handledAs: 'retracted' } : undefined,
      // Dated when it was sent: the same may have come again since, on a device that was reached earlier.
      { writtenAt: Math.min(createdAt, Date.now()) },
    );
  }

  async list(query: NotificationQuery): Promise<NotificationRow[]> {
    const { activeOnly, notificationIds, before, beforeId } = query;
    const pageSize = Math.min(Math.floor(query.limit ?? DEFAULT_LIST_LIMIT), MAX_LIST_LIMIT);
    if (pageSize < 1) return [];
    const conditions = [
      activeOnly ? activeAt(new Date()) : {},
      notificationIds ? withIds(notificationIds) : {},
      before === undefined ? {} : olderThan(timeToDate(before), beforeId),
    ];
    const sortBy = ['-createdAt', '-notificationId'];
    return this.table.list({ $and: conditions }, { pageSize, sortBy });
  }

  /** Answers how many rows were changed. */
  async act(input: NotificationActionInput): Promise<number> {
    const {
      action,
      notificationIds = [],
      all,
      snoozeMinutes,
    } = parseInput(actionSchema, input, 'Invalid notification action');
    const filter = all ? activeAt(new Date()) : withIds(notificationIds);
    return this.#change(filter, actionToChange(action, snoozeMinutes));
  }

  /** The notifications that are active now, or will be again when their snooze ends. */
  open(): AsyncIterable<NotificationRow> {
    return this.table.cursor(openAt(new Date()));
  }

  #change(filter: DataFilter, change: RowChange, options = ASKED): Promise<number> {
    return this.#turns.run('change', async () => {
      let changedCount = 0;
      for (let after = ''; ; await nextTurn()) {
        const rows = await this.table.list(
          { $and: [filter, { notificationId: { $gt: after } }] },
          { pageSize: ROWS_AT_ONCE, sortBy: ['notificationId'] },
        );
        const now = new Date();
        const changed = rows.flatMap((row) => {
          const fields = change(row, now);
          return fields ? { ...row, ...fields } : [];
        });
        if (changed.length > 0) await this.table.bulkSave(changed, options);
        changedCount += changed.length;
        const last = rows[ROWS_AT_ONCE - 1];
        if (!last) return changedCount;
        after = last.notificationId;
      }
    });
  }
}

function actionToChange(action: NotificationAction, snoozeMinutes: number): RowChange {
  const handle = (handledAs: NotificationHandledAs): RowChange => {
    return (row, now) =>
      row.handledAt ? undefined : { seenAt: row.seenAt ?? now, handledAt: now, handledAs };
  };
  switch (action) {
    case 'seen':
      return (row, seenAt) => (row.seenAt ? undefined : { seenAt });
    case 'snooze':
      return (row, now) =>
        row.handledAt
          ? undefined
          : { snoozedUntil: new Date(now.getTime() + snoozeMinutes * 60_000) };
    case 'acknowledge':
      return handle('acknowledged');
    case 'dismiss':
      return handle('dismissed');
    case 'open':
      return handle('opened');
  }
}

function timeToDate(time: number): Date {
  return new Date(Math.max(0, Math.min(time, LATEST_TIME)));
}

function openAt(now: Date): DataFilter {
  return { ...UNHANDLED, $or: [{ expiresAt: { $exists: false } }, { expiresAt: { $gt: now } }] };
}

function activeAt(now: Date): DataFilter {
  const isAwake = { $or: [{ snoozedUntil: { $exists: false } }, { snoozedUntil: { $lte: now } }] };
  return { $and: [openAt(now), isAwake] };
}

function withIds(notificationIds: readonly string[]): DataFilter {
  return { notificationId: { $in: notificationIds.map(escapeFilterText) } };
}

function olderThan(createdAt: Date, beforeId: string | undefined): DataFilter {
  const earlier = { createdAt: { $lt: createdAt } };
  return beforeId ? { $or: [earlier, { createdAt, notificationId: { $lt: beforeId } }] } : earlier;
}
