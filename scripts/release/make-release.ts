/*
 * Builds a Debian package that carries the public half of the signing key among its settings, then
 * writes a signed feed entry describing it. The package has to be finished first, because the
 * entry's size and SHA-512 are taken from the bytes on disk.
 */
import { createPublicKey, type KeyObject } from 'node:crypto';
import { statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import {
  digestOfFile,
  feedEntryName,
  signFeedEntry,
} from '../../server/app-updates/client/feed-entry';
import { buildDebianPackage, type DebianPackageOptions } from './debian-package';

/** Writes the package and its signed entry into `outFolder`, which is then a feed. Answers the package. */
export async function makeRelease(
  options: DebianPackageOptions,
  signingKey: KeyObject,
): Promise<string> {
  const { x: publicKey = '' } = createPublicKey(signingKey).export({ format: 'jwk' });
  // Spread first, so that the derived key replaces any that the caller's settings already hold.
  const path = buildDebianPackage({
    ...options,
    settings: { ...options.settings, ORVEL_UPDATE_PUBLIC_KEY: publicKey },
  });
  const release = {
    version: options.version,
    file: basename(path),
    size: statSync(path).size,
    sha512: await digestOfFile(path),
  };
  const entry = signFeedEntry(release, process, signingKey);
  writeFileSync(
    join(options.outFolder, feedEntryName(process)),
    `${JSON.stringify(entry, null, 2)}\n`,
  );
  return path;
}
