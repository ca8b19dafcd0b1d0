import { z } from 'zod';
import { resultOr } from '../util/errors';
import { anchorRefSchema } from './anchors';

const stagedKeySchema = z.object({
  secretKey: z.string().min(1),
  issuedAt: z.string().min(1),
  /** The public key that it is to succeed. A recovery has none. */
  replaces: z.string().optional(),
  /** The anchors that a recovered account has yet to put on its profile. */
  anchors: z.array(anchorRefSchema).optional(),
});

/**
 * The next key of a rotation or a recovery. It is in the keychain before any anchor hears of it,
 * and every retry takes it again: otherwise a crash would lose the only key that the anchors list.
 */
export type StagedKey = z.infer<typeof stagedKeySchema>;

/** Whether the key was just recovered. Where no anchor was there to list it, anybody could have made it. */
export function isRecovered(secretKey: string, staged: StagedKey | undefined): boolean {
  return staged?.secretKey === secretKey && !!staged.anchors?.length;
}

export function parseStagedKey(stored: string | undefined): StagedKey | undefined {
  return resultOr(undefined, () => stagedKeySchema.parse(JSON.parse(stored ?? '')));
}
