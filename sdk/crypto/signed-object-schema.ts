import { z } from 'zod';
import type { SignedObject } from './signatures';

export const signedObjectMembersSchema = z.object({
  contents: z.unknown(),
  signature: z.string(),
  publicKey: z.string(),
});

/** Leaves the contents as they came: parsing would drop members that the signature covers. */
export const signedObjectSchema = signedObjectMembersSchema.transform(
  ({ contents, signature, publicKey }): SignedObject => ({ contents, signature, publicKey }),
);
