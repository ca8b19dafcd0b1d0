import { createHash, createPublicKey, type KeyObject, sign, verify } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { z } from 'zod';
import { RELEASE_VERSION } from '../versions';

const feedEntrySchema = z.object({
  version: z.string().regex(RELEASE_VERSION),
  /** The name of the release's file, beside the entry. It becomes a name on this disk. */
  file: z.string().regex(/^\w[\w.+-]{0,199}$/),
  size: z.number().int().positive(),
  /** The digest of the file, in base64url. */
  sha512: z.string(),
  /** Ed25519, in base64url. */
  signature: z.string(),
});

/** The newest release for one platform and architecture. */
export type FeedEntry = z.infer<typeof feedEntrySchema>;

export interface ReleaseTarget {
  platform: string;
  arch: string;
}

export function feedEntryName({ platform, arch }: ReleaseTarget): string {
  return `latest-${platform}-${arch}.json`;
}

export function signFeedEntry(
  release: Omit<FeedEntry, 'signature'>,
  target: ReleaseTarget,
  secretKey: KeyObject,
): FeedEntry {
  return {
    ...release,
    signature: sign(null, signedBytes(release, target), secretKey).toString('base64url'),
  };
}

/** Fails unless the holder of `publicKey` made the entry, and made it for this target. */
export function openFeedEntry(text: string, target: ReleaseTarget, publicKey: string): FeedEntry {
  let entry: FeedEntry;
  try {
    entry = feedEntrySchema.parse(JSON.parse(text));
  } catch {
    throw new Error("The update feed's entry is malformed");
  }
  const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x: publicKey } });
  if (!verify(null, signedBytes(entry, target), key, Buffer.from(entry.signature, 'base64url'))) {
    throw new Error("The update feed's signature is not valid");
  }
  return entry;
}

export async function digestOfFile(path: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest('base64url');
}

function signedBytes(
  { version, file, size, sha512 }: Omit<FeedEntry, 'signature'>,
  { platform, arch }: ReleaseTarget,
): Buffer {
  return Buffer.from(
    JSON.stringify(['orvel-release', version, file, size, sha512, platform, arch]),
  );
}
