import { z } from 'zod';
import { zodPeerId } from '../orm/schema/field-schemas';
import { type AnchorRef, anchorRefSchema, normalizeAnchorList } from './anchors';
import { KEY_ROTATION_REASONS } from './credential-record';

export const ANCHOR_KEY_REASONS = KEY_ROTATION_REASONS;
export type AnchorKeyReason = (typeof ANCHOR_KEY_REASONS)[number];

/** The previous key, and its signature that hands the identity over. */
export const anchorAuthorizedBySchema = z.object({
  publicKey: z.string().min(1),
  signature: z.string().min(1),
});
export type AnchorAuthorizedBy = z.infer<typeof anchorAuthorizedBySchema>;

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
  updatedAt: z.string().min(1),
});
export type AnchorDocument = z.infer<typeof anchorDocumentSchema>;

/**
 * The document we publish. It lists the current key alone: readers count every listed key as
 * confirmed, so a retired key that stayed listed could be adopted again by whoever stole it.
 */
export function buildAnchorDocument(identity: {
  userId: string;
  currentKey: AnchorKeyEntry;
  anchors: readonly AnchorRef[];
}): AnchorDocument {
  return anchorDocumentSchema.parse({
    version: 1,
    userId: identity.userId,
    keys: [identity.currentKey],
    anchors: normalizeAnchorList(identity.anchors),
    updatedAt: new Date().toISOString(),
  });
}
