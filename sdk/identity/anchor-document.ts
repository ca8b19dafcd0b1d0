import { z } from 'zod';
import { zodPeerId } from '../orm/schema/field-schemas';
import { boundedArray } from '../util/bounded-array';
import { type AnchorRef, anchorRefSchema, normalizeAnchorList } from './anchors';
import { KEY_ROTATION_REASONS } from './credential-record';

export const ANCHOR_KEY_REASONS = KEY_ROTATION_REASONS;

/** The previous key, and its signature that hands the identity over. */
export const anchorAuthorizedBySchema = z.object({
  publicKey: z.string().min(1),
  signature: z.string().min(1),
});

export const anchorKeyEntrySchema = z.object({
  publicKey: z.string().min(1),
  issuedAt: z.string().min(1),
  reason: z.enum(ANCHOR_KEY_REASONS).optional(),
  authorizedBy: anchorAuthorizedBySchema.optional(),
});
export type AnchorKeyEntry = z.infer<typeof anchorKeyEntrySchema>;

/** What an anchor answers for one user. */
export const anchorDocumentSchema = z.object({
  version: z.literal(1),
  userId: zodPeerId,
  keys: z.array(anchorKeyEntrySchema),
  anchors: z.array(anchorRefSchema),
  /** Earlier hand-overs, oldest first, up to the listed key's own: a reader may have missed more than one. */
  handOvers: z.array(anchorKeyEntrySchema).optional(),
  updatedAt: z.string().min(1),
});
export type AnchorDocument = z.infer<typeof anchorDocumentSchema>;

const MAX_FETCHED_ENTRIES = 512;

/** Checks what an anchor sends. Its lists have a bound: finding every fault in a long one would stall the process. */
export const fetchedDocumentSchema = anchorDocumentSchema.extend({
  keys: boundedArray(anchorKeyEntrySchema, MAX_FETCHED_ENTRIES),
  anchors: boundedArray(anchorRefSchema, MAX_FETCHED_ENTRIES),
  handOvers: boundedArray(anchorKeyEntrySchema, MAX_FETCHED_ENTRIES).optional(),
});

/**
 * The document we publish. It lists the current key alone: readers count every listed key as
 * confirmed, so a retired key that stayed listed could be adopted again by whoever stole it.
 */
export function buildAnchorDocument(identity: {
  userId: string;
  currentKey: AnchorKeyEntry;
  anchors: readonly AnchorRef[];
  handOvers?: readonly AnchorKeyEntry[];
}): AnchorDocument {
  return anchorDocumentSchema.parse({
    version: 1,
    userId: identity.userId,
    keys: [identity.currentKey],
    anchors: normalizeAnchorList(identity.anchors),
    ...(identity.handOvers?.length && { handOvers: identity.handOvers }),
    updatedAt: new Date().toISOString(),
  });
}
