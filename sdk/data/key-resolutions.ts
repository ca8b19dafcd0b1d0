import { z } from 'zod';
import type { DataContext } from '../context/data-context';
import { escapeFilterText } from '../orm/query/filter-operands';
import { zodPeerId } from '../orm/schema/field-schemas';
import { UNASKED } from '../orm/unasked';
import { KeyedQueue } from '../util/keyed-queue';
import { defineSystemTable } from './system-table';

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
  /** The key, or the text of a list of anchors, which waits in the same way. */
  presentedKey: z.string(),
  /** The key that the presented one would replace. */
  recordKey: z.string().optional(),
  firstSeenAt: z.string(),
  /** The time since when the anchors list the key, at which a recovery's waiting time starts. */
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

const MAX_KEYS_OF_A_KIND = 64;

const turns = new KeyedQueue();

/**
 * What was decided about the claim against that key on record. Anybody can found a group that shows a user with a false
 * key and false anchors: their verdict must not touch the true key.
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

/** Whether the user's anchors have confirmed that they lost the key before this one. */
export async function isRecoveredKey(claim: KeyClaim, recordKey?: string): Promise<boolean> {
  return (await findResolution(claim, recordKey))?.state === 'confirmed-recovery';
}

/**
 * Makes room for another key, and answers the forgotten ones of which the user may have been told. Anybody can present
 * made-up ones without end, so none pushes out a key that took more to get here. Of the own account all listed keys are
 * kept: one may be the key to contest.
 */
export async function forgetOldest(
  { dataContext, userId }: KeyClaim,
  recordPublicKey: string,
): Promise<KeyResolution[]> {
  const table = KeyResolutions(dataContext);
  const recordKey = escapeFilterText(recordPublicKey);
  const unlisted = { contested: false, listedSince: { $exists: false } };
  const listed = { contested: false, listedSince: { $exists: true }, recordKey };
  const contested = { contested: true, recordKey };
  const isOwn = userId === dataContext.userContext.userId;
  const forgotten: KeyResolution[] = [];
  for (const kind of isOwn ? [unlisted] : [unlisted, listed, contested]) {
    const filter = { userId: escapeFilterText(userId), ...kind };
    const resolutions = await table.list(filter, { sortBy: ['lastCheckedAt'] });
    const excess = resolutions.length + 1 - MAX_KEYS_OF_A_KIND;
    forgotten.push(...resolutions.slice(0, Math.max(0, excess)));
  }
  for (const resolution of forgotten) await table.delete(resolution, UNASKED);
  return forgotten.filter(({ listedSince, contested }) => listedSince || contested);
}

export function isFresh({ lastCheckedAt, cacheSeconds }: KeyResolution): boolean {
  // A check dated ahead was made under a wrong clock, and must not be reused until that day.
  const ageMs = Date.now() - Date.parse(lastCheckedAt);
  return ageMs >= 0 && ageMs < cacheSeconds * 1000;
}

/** Does the work on one claim in turn: two at once could undo each other's rows. */
export function inTurn<Result>(claim: KeyClaim, work: () => Promise<Result>): Promise<Result> {
  return turns.run(claimToText(claim), work);
}

/** The prefix keeps apart the user contexts that share a process. */
export function claimToText({ dataContext, userId, presentedKey }: KeyClaim): string {
  return `${dataContext.userContext.eventNamePrefix}${userId}:${presentedKey}`;
}
