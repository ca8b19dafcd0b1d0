// A feed is a static folder: for each tag a pointer "latest-<tag>.json", beside the tarball it names.
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { hashBytes } from '../../../sdk/crypto/hashes';
import {
  type AuthorSignedPayload,
  buildAuthorSignedPayload,
} from '../../../sdk/data/packages/author';
import type { AppNav } from '../../../sdk/system/app-nav';
import { newid } from '../../../sdk/util/ids';
import { hashBundles, type PackageBundles } from '../bundle-files';
import { packOrvelTarball, type SignedPayload } from './tarball';

/**
 * The content of a tag's pointer file. `checkAndInstallPackageRemoteVersion` decides from the id
 * and `publishedAt` whether the device needs the release at all.
 */
export interface PublishPointer {
  packageVersionId: string;
  version: string;
  versionTag: string;
  /** The tarball's file name. */
  path: string;
  /**
   * Taken over the gzipped tarball. The bundles inside have hashes of their own in the payload.
   */
  sha256: string;
  publishedAt: string;
}

export interface PublishOptions {
  packageId: string;
  version: string;
  /** "stable" if absent. */
  versionTag?: string;
  /**
   * A new id if absent, so publishing one version twice without it makes two different package
   * versions.
   */
  packageVersionId?: string;
  bundles: PackageBundles;
  publicKey: string;
  /**
   * Has to use the private key that belongs to `publicKey`, or the signature will not match the
   * key in the payload.
   */
  sign(payload: AuthorSignedPayload): Promise<string>;
  appNavs?: AppNav[];
  createdBy?: string;
}

export interface PublishArtifacts {
  tarball: Uint8Array;
  tarballHash: string;
  pointer: PublishPointer;
  payload: SignedPayload;
}

/**
 * Builds everything in memory and writes nothing. Each step needs the one before: the bundles'
 * hashes go into the payload, the signed payload into the tarball, and the tarball's hash into the
 * pointer.
 */
export async function buildPublishArtifacts(options: PublishOptions): Promise<PublishArtifacts> {
  const {
    packageId,
    version,
    versionTag = 'stable',
    packageVersionId = newid(),
    bundles,
  } = options;
  // The bundles are covered by the signature through their hashes, so they must not change between
  // here and the packing.
  const unsigned = buildAuthorSignedPayload(
    {
      packageId,
      packageVersionId,
      version,
      versionTag,
      ...hashBundles(bundles),
      appNavs: options.appNavs,
      createdBy: options.createdBy || packageId,
      createdAt: new Date().toISOString(),
    },
    options.publicKey,
  );
  // The signature is added beside the fields it covers and does not cover itself.
  const payload = { ...unsigned, packageAuthorSignature: await options.sign(unsigned) };
  const tarball = await packOrvelTarball({ payload, ...bundles });
  const tarballHash = hashBytes(tarball);
  // Version 1.2.0 with no tag given is named "v1.2.0-stable.orvel-pkg.tar.gz".
  const pointer = {
    packageVersionId,
    version,
    versionTag,
    path: `v${version}-${versionTag}.orvel-pkg.tar.gz`,
    sha256: tarballHash,
    publishedAt: new Date().toISOString(),
  };
  return { tarball, tarballHash, pointer, payload };
}

/** The tarball first, so that no pointer ever names a file that is not there. */
export async function writeFeedFiles(folder: string, { tarball, pointer }: PublishArtifacts) {
  // The path contains both version and tag, so one pattern checks both, and a slash in either is
  // refused. An empty tag would still pass as "v1.2.0-.orvel-pkg.tar.gz", hence the second
  // condition.
  if (!/^[\w.+-]+$/.test(pointer.path) || !pointer.versionTag) {
    throw new Error(
      'A version and its tag may hold only letters, digits and "._+-": they name files',
    );
  }
  const tarballPath = join(folder, pointer.path);
  const pointerPath = join(folder, pointerFileName(pointer.versionTag));
  await mkdir(folder, { recursive: true });
  await writeFile(tarballPath, tarball);
  // A rename puts it there whole: a follower could ask meanwhile, or after a crash.
  await writeFile(`${pointerPath}.new`, JSON.stringify(pointer, null, 2));
  // Both names are in the same folder, as a rename cannot cross file systems. It replaces the
  // tag's previous pointer.
  await rename(`${pointerPath}.new`, pointerPath);
  return { tarballPath, pointerPath };
}

export function pointerFileName(versionTag: string): string {
  return `latest-${versionTag}.json`;
}
