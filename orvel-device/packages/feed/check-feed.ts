import { z } from 'zod';
import { withoutLogin } from '../../../sdk/contracts/system/package-rules';
import { hashBytes } from '../../../sdk/crypto/hashes';
import { verifyPackageAuthorSignature } from '../../../sdk/data/packages/author';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import { cutOutsideText } from '../../../sdk/util/outside-text';
import { hashBundles } from '../bundle-files';
import type { PackageHttpClient } from './http-client';
import { type PublishPointer, pointerFileName } from './publish';
import { type OrvelTarball, unpackOrvelTarball } from './tarball';

/** A release whose hashes and signature hold. Whether its key is the package's is still to be seen. */
export interface RemoteCheckResult {
  packageId: string;
  pointer: Partial<PublishPointer>;
  unpacked: OrvelTarball;
}

const text = z.string().optional();
const pointerSchema = z.object({
  packageVersionId: text,
  version: text,
  versionTag: text,
  path: text,
  sha256: text,
  publishedAt: text,
});

export type Pointer = z.infer<typeof pointerSchema>;

/** More would fill the memory: each holds a whole release. */
const MAX_CACHED_CHECKS = 32;

/** The checks of this run, which the stores that follow one feed share. A download goes with its pointer. */
const pointersByKey = new BoundedMap<string, Promise<Pointer | undefined>>(MAX_CACHED_CHECKS);
const releasesByPointer = new WeakMap<Pointer, Promise<RemoteCheckResult | undefined>>();

/**
 * Downloads the feed's release under this tag, unless `needsNoInstall` says that the store can do without it.
 * Never fails: a bad feed is logged.
 */
export async function checkPackageRemoteForNewVersion(
  packageId: string,
  updateUrl: string,
  tag: string,
  http: PackageHttpClient,
  needsNoInstall: (pointer: Pointer) => Promise<boolean> = async () => false,
): Promise<RemoteCheckResult | undefined> {
  const key = `${packageId}:${updateUrl}:${tag}`;
  // People copy a folder's address with its slash, and a file server may know no file behind two.
  const folder = updateUrl.replace(/\/+$/, '');
  /** The next caller reads the feed anew. */
  const fail = (error: unknown) => {
    console.error(`[remote-checker] Error checking ${withoutLogin(updateUrl)} for ${tag}:`, error);
    if (pointersByKey.get(key) === reading) pointersByKey.delete(key);
    return undefined;
  };
  const reading =
    pointersByKey.get(key) ?? fetchPointer(`${folder}/${pointerFileName(tag)}`, http).catch(fail);
  pointersByKey.set(key, reading);
  const pointer = await reading;
  if (!pointer?.packageVersionId || !pointer.path) return undefined;
  if (await needsNoInstall(pointer)) return undefined;
  const release =
    releasesByPointer.get(pointer) ??
    fetchRelease(packageId, pointer, `${folder}/${pointer.path}`, http).catch(fail);
  releasesByPointer.set(pointer, release);
  return release;
}

export function clearRemoteCheckCache(): void {
  pointersByKey.clear();
}

async function fetchPointer(url: string, http: PackageHttpClient): Promise<Pointer> {
  return pointerSchema.parse(await http.fetchJson(url));
}

async function fetchRelease(
  packageId: string,
  pointer: Pointer,
  url: string,
  http: PackageHttpClient,
): Promise<RemoteCheckResult> {
  const tarball = await http.fetchBinary(url);
  const hash = hashBytes(tarball);
  if (pointer.sha256 && pointer.sha256 !== hash) {
    throw new Error(
      `Tarball integrity check failed: expected ${cutOutsideText(pointer.sha256)}, got ${hash}`,
    );
  }
  const release = { packageId, pointer, unpacked: await unpackOrvelTarball(tarball) };
  assertMatchesPointer(release);
  assertMatchesPayload(release.unpacked);
  const { payload } = release.unpacked;
  if (!verifyPackageAuthorSignature(payload, payload.publicKey).valid) {
    throw new Error('Package author signature verification failed');
  }
  return release;
}

function assertMatchesPointer({
  packageId,
  pointer,
  unpacked: { payload },
}: RemoteCheckResult): void {
  const expected = { ...pointer, packageId };
  const differences = (['packageId', 'packageVersionId', 'version', 'versionTag'] as const)
    .filter((field) => expected[field] !== payload[field])
    .map((field) => cutOutsideText(`${field}: expected ${expected[field]}, got ${payload[field]}`));
  if (differences.length > 0) {
    throw new Error(`Payload does not match remote pointer: ${differences.join('; ')}`);
  }
}

function assertMatchesPayload({ payload, ...bundles }: OrvelTarball): void {
  const hashes = hashBundles(bundles);
  if (hashes.packageBundleFileHash !== payload.packageBundleFileHash) {
    throw new Error('Package bundle hash does not match payload');
  }
  for (const [kind, field] of [
    ['Routes', 'routesBundleFileHash'],
    ['UI', 'uiBundleFileHash'],
  ] as const) {
    const [found, signed] = [hashes[field], payload[field] || undefined];
    if (found === signed) continue;
    if (!signed) throw new Error(`${kind} bundle is present but not covered by payload hash`);
    if (!found) throw new Error(`${kind} bundle hash is present but bundle is missing`);
    throw new Error(`${kind} bundle hash does not match payload`);
  }
}
