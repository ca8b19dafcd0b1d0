/*
 * Describes the queue entry kept for a record whose changes failed to apply, and decides when such
 * an entry counts as stuck. Parking makes it stuck at once; otherwise stuckByAgeAt gives the time,
 * which the check compares with now and the search for the next time uses to find the earliest one
 * still ahead.
 */
import { z } from 'zod';
import { schemaToFields, zodPeerId } from '../../orm/schema/field-schemas';
import type { ITableMetaData } from '../../orm/types';

export const SYNC_RECOVERY_STUCK_ATTEMPTS = 5;
export const SYNC_RECOVERY_STUCK_AGE_MS = 600_000;
export const SYNC_RECOVERY_MAX_ERROR_LENGTH = 1000;

export const syncRecoveryParkedReasons = [
  'schema',
  'unique-conflict',
  'unresolvable',
  'authorization',
] as const;
export type SyncRecoveryParkedReason = (typeof syncRecoveryParkedReasons)[number];

export const syncRecoveryFailureSchema = z.object({
  error: z.string().max(SYNC_RECOVERY_MAX_ERROR_LENGTH),
  erroredAt: z.number(),
  sourceDeviceId: z.string().optional(),
});

/** A record whose synchronised changes cannot be written on this device. */
export const syncRecoveryEntrySchema = z.object({
  syncRecoveryId: zodPeerId,
  tableName: z.string(),
  recordId: z.string(),
  firstFailedAt: z.number(),
  lastFailedAt: z.number(),
  attemptCount: z.number(),
  failures: z.array(syncRecoveryFailureSchema).describe('The latest ten, oldest first'),
  parkedAt: z.number().optional().describe('Absent while the record is retried'),
  parkedReason: z.enum(syncRecoveryParkedReasons).optional(),
  nextAttemptAt: z.number().optional(),
  sweepCount: z.number().optional(),
});
export type SyncRecoveryEntry = z.infer<typeof syncRecoveryEntrySchema>;

/**
 * The unique index allows one entry for each record of a table, so further failures have to be
 * merged into it.
 */
export const syncRecoveryQueueMetaData: ITableMetaData = {
  name: 'SyncRecoveryQueue',
  description: 'Local queue of synchronized records that failed to materialize',
  primaryKeyName: 'syncRecoveryId',
  localOnly: true,
  fields: schemaToFields(syncRecoveryEntrySchema),
  indexes: [{ fields: ['tableName', 'recordId'], unique: true }],
};

type RetryState = Pick<SyncRecoveryEntry, 'parkedAt' | 'attemptCount' | 'firstFailedAt'>;

/** Whether the entry needs a person's attention. */
export function isStuckSyncRecoveryEntry(entry: RetryState, now = Date.now()): boolean {
  return entry.parkedAt !== undefined || stuckByAgeAt(entry) <= now;
}

/** The time when the next entry becomes stuck through age alone. */
export function nextStuckSyncRecoveryAt(
  entries: readonly RetryState[],
  now = Date.now(),
): number | undefined {
  // Parked entries and times already reached are passed over, since those entries are stuck now.
  // Infinity is left when nothing lies ahead, also for an empty list.
  const earliest = entries
    .filter(({ parkedAt }) => parkedAt === undefined)
    .map(stuckByAgeAt)
    .reduce((least, time) => (time > now && time < least ? time : least), Number.POSITIVE_INFINITY);
  return Number.isFinite(earliest) ? earliest : undefined;
}

function stuckByAgeAt({ attemptCount, firstFailedAt }: RetryState): number {
  // No real time reaches Infinity, so below five attempts age alone does not make an entry stuck.
  // With five attempts and a first failure at 100 the answer is 600,100, and the check counts that
  // instant as stuck.
  if (attemptCount < SYNC_RECOVERY_STUCK_ATTEMPTS) return Number.POSITIVE_INFINITY;
  return firstFailedAt + SYNC_RECOVERY_STUCK_AGE_MS;
}
