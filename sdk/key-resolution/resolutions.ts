import { z } from 'zod';
import type { DataContext } from '../context/data-context';
import { defineSystemTable } from '../data/system-table';
import { escapeFilterText } from '../orm/query/filter-operands';
import { zodPeerId } from '../orm/schema/field-schemas';
import { KeyedQueue } from '../util/keyed-queue';

export const KEY_RESOLUTION_STATES = [
  'pending',
  'vetoed',
  'confirmed-rotation',
  'confirmed-recovery',
] as const;
export type KeyResolutionState = (typeof KEY_RESOLUTION_STATES)[number];

export const keyResolutionSchema = z.object({
  resolutionId: zodPeerId,
  userId: zodPeerId,
  presentedKey: z.string(),
  /** The key that the presented one would replace. */
  recordKey: z.string().optional(),
  firstSeenAt: z.string(),
  /**
   * Since when the anchors list the key, and so the start of a recovery's waiting time. Anybody can
   * present a key days ahead, while its owner has nothing to see and nothing to contest.
   */
  listedSince: z.string().optional(),
  lastCheckedAt: z.string(),
  state: z.enum(KEY_RESOLUTION_STATES),
  successionByRecordKey: z.boolean(),
  /** The key on record has objected. Once true, it stays true. */
  contested: z.boolean(),
  cacheSeconds: z.number(),
});
export type KeyResolution = z.infer<typeof keyResolutionSchema>;

export const KeyResolutions = defineSystemTable({
  name: 'KeyResolutions',
  description: 'Local cache of key changes waiting on anchors',
  schema: keyResolutionSchema,
  primaryKeyName: 'resolutionId',
  indexes: [{ fields: ['userId', 'presentedKey', 'recordKey'], unique: true }],
  localOnly: true,
});

/** A key that is said to be a user's, and the store in which that is decided. */
export interface KeyClaim {
  dataContext: DataContext;
  userId: string;
  presentedKey: string;
}

const MAX_UNLISTED_KEYS_PER_USER = 64;

const turns = new KeyedQueue();

/**
 * What was decided about the claim, if given against that key on record. Anybody can found a group
 * that shows a user with a false key and false anchors: their verdict must not touch the true key.
 */
export function findResolution(
  claim: KeyClaim,
  recordKey?: string,
): Promise<KeyResolution | undefined> {
  return KeyResolutions(claim.dataContext).findOne({
    userId: escapeFilterText(claim.userId),
    presentedKey: escapeFilterText(claim.presentedKey),
    ...(recordKey && { recordKey: escapeFilterText(recordKey) }),
  });
}

/**
 * Makes room for another key. Anybody can present made-up ones without end, under the id of anyone
 * we know; what an anchor has listed once, or the true key has objected to, is kept.
 */
export async function forgetOldestUnlisted({ dataContext, userId }: KeyClaim): Promise<void> {
  const table = KeyResolutions(dataContext);
  const unlisted = await table.list(
    {
      userId: escapeFilterText(userId),
      listedSince: { $exists: false },
      contested: false,
    },
    { sortBy: ['lastCheckedAt'] },
  );
  const excess = unlisted.length + 1 - MAX_UNLISTED_KEYS_PER_USER;
  for (const resolution of unlisted.slice(0, Math.max(0, excess))) await table.delete(resolution);
}

export function isFresh({ lastCheckedAt, cacheSeconds }: KeyResolution): boolean {
  // A check dated ahead was made under a wrong clock, and must not be reused until that day.
  const ageMs = Date.now() - Date.parse(lastCheckedAt);
  return ageMs >= 0 && ageMs < cacheSeconds * 1000;
}

/**
 * Work on one claim takes turns. Otherwise an evaluation that waited for the anchors could write
 * its row over a contest recorded meanwhile, and ten presentations would ask ten times.
 */
export function inTurn<Result>(claim: KeyClaim, work: () => Promise<Result>): Promise<Result> {
  return turns.run(claimToText(claim), work);
}

/** The prefix keeps apart the user contexts that share a process. */
export function claimToText({ dataContext, userId, presentedKey }: KeyClaim): string {
  return `${dataContext.userContext.eventNamePrefix}${userId}:${presentedKey}`;
}
