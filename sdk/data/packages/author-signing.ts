import { decodeBase64, encodeBase64 } from '../../crypto/base64url';
import { signDetached } from '../../crypto/curves';
import { hydrateKeys } from '../../crypto/keys';
import { textToBytes } from '../../crypto/utf8';
import { resultOr } from '../../util/errors';
import { processSlot } from '../../util/process-slot';
import { stableStringify } from '../../util/stable-stringify';
import { type AuthorSignedFields, buildAuthorSignedPayload } from './author';
import { loadPackageSigningKey, type UserSecretKeySource } from './signing-key';

/** Answers nothing when this device does not hold the package's key. */
export type PackageAuthorVersionSigner = (
  fields: AuthorSignedFields,
) => Promise<string | undefined>;

/** The publisher's signature of a version, which `verifyPackageAuthorSignature` checks. */
export function signPackageAuthor(fields: AuthorSignedFields, secretKey: string): string {
  const payload = buildAuthorSignedPayload(fields, hydrateKeys(secretKey).publicKey);
  return encodeBase64(signDetached(textToBytes(stableStringify(payload)), decodeBase64(secretKey)));
}

/** Signs with the key in the user's personal store. Never fails. */
export async function trySignPackageAuthorVersion(
  fields: AuthorSignedFields,
  getUserSecretKey: UserSecretKeySource,
): Promise<string | undefined> {
  const secretKey = await loadPackageSigningKey(fields.packageId, getUserSecretKey);
  return resultOr(undefined, () => secretKey && signPackageAuthor(fields, secretKey));
}

const signerSlot = processSlot<PackageAuthorVersionSigner>(
  '@orvel-app/orvel-sdk/package-author-signing',
);

/** The host fills it at boot. The window never holds a package's key. */
export const setPackageAuthorVersionSigner = signerSlot.set;

export async function signPackageAuthorVersionOnHost(
  fields: AuthorSignedFields,
): Promise<string | undefined> {
  return signerSlot.get()?.(fields);
}
