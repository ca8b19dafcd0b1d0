/*
 * Decides whether a publisher's key vouches for a package version. The check rebuilds the payload
 * from the version's present fields and the given key, serializes it in a stable order and
 * verifies the detached signature over those bytes. Signing has to go through the same payload
 * builder, because any difference in the fields yields other bytes and the signature no longer
 * matches.
 */
import { decodeBase64 } from '../../crypto/base64url';
import { verifyDetached } from '../../crypto/curves';
import { textToBytes } from '../../crypto/utf8';
import { orvelCoreRevokedPublishPublicKeys } from '../../system/core-package';
import { stableStringify } from '../../util/stable-stringify';
import type { PackageVersion } from './versions';

/** The fields that a publisher signs. File ids and row signatures differ from store to store. */
export type AuthorSignedFields = Pick<
  PackageVersion,
  | 'packageId'
  | 'packageVersionId'
  | 'version'
  | 'versionTag'
  | 'packageBundleFileHash'
  | 'routesBundleFileHash'
  | 'uiBundleFileHash'
  | 'appNavs'
> &
  Partial<Pick<PackageVersion, 'createdBy' | 'createdAt'>>;

export type AuthorSignedPayload = AuthorSignedFields & { versionTag: string; publicKey: string };

/** Whether the publisher with this key signed the version, whoever wrote its row. Never fails. */
export function verifyPackageAuthorSignature(
  version: AuthorSignedFields & Pick<PackageVersion, 'packageAuthorSignature'>,
  publicKey: string,
): { valid: boolean; publicKey: string } {
  const invalid = { valid: false, publicKey };
  if (!version.packageAuthorSignature || isRevokedPublisherKey(publicKey)) return invalid;
  // Malformed base64 or a key of the wrong length may throw, which counts as a failed check
  // instead of reaching the caller.
  try {
    const message = textToBytes(stableStringify(buildAuthorSignedPayload(version, publicKey)));
    const signature = decodeBase64(version.packageAuthorSignature);
    return { valid: verifyDetached(message, signature, decodeBase64(publicKey)), publicKey };
  } catch {
    return invalid;
  }
}

export function buildAuthorSignedPayload(
  fields: AuthorSignedFields,
  publicKey: string,
): AuthorSignedPayload {
  const { routesBundleFileHash, uiBundleFileHash, appNavs, createdBy, createdAt } = fields;
  // Falsy optional fields get no key, while `versionTag` has one even when the version lacks a
  // tag. A field added here for every version would break the signatures made without it.
  return {
    packageId: fields.packageId,
    packageVersionId: fields.packageVersionId,
    version: fields.version,
    versionTag: fields.versionTag ?? '',
    packageBundleFileHash: fields.packageBundleFileHash,
    publicKey,
    ...(routesBundleFileHash && { routesBundleFileHash }),
    ...(uiBundleFileHash && { uiBundleFileHash }),
    ...(appNavs && { appNavs }),
    ...(createdBy && { createdBy }),
    ...(createdAt && { createdAt }),
  };
}

/**
 * An absent key counts as not revoked, so false does not mean that there is a usable key.
 */
export function isRevokedPublisherKey(
  publicKey: string | undefined,
  revokedKeys: readonly string[] = orvelCoreRevokedPublishPublicKeys,
): boolean {
  return !!publicKey && revokedKeys.includes(publicKey);
}
