import { derivePublicBoxKey } from '../../crypto/keys';
import {
  addSignatureToObject,
  getPublicKeyFromObjectSignature,
  signedByKey,
  verifyObjectSignature,
} from '../../crypto/signatures';
import { verifySuccession } from '../../identity/key-succession';
import type { User } from './users';

type AnchorFields = Pick<User, 'anchors' | 'anchorsSignature'>;
type UserIdentity = Pick<User, 'userId' | 'publicKey' | 'publicBoxKey'>;

/** The anchors are signed apart, so a device can keep those it confirmed under a newer profile. */
export function signUserObject(user: User, secretKey: string): User {
  const signed = addSignatureToObject(withoutAnchors(user), secretKey);
  if (!user.anchors) return signed;
  const { signature } = addSignatureToObject(anchorsStatement(user), secretKey);
  return { ...signed, anchors: user.anchors, anchorsSignature: signature };
}

export function isSelfSignedUser(user: User): boolean {
  return !!user.publicKey && signedByKey(withoutAnchors(user)) === user.publicKey;
}

export function hasSignedUserAnchors(user: User): boolean {
  const statement = { ...anchorsStatement(user), signature: user.anchorsSignature };
  return !!user.publicKey && signedByKey(statement) === user.publicKey;
}

/**
 * Whether the former profile's key had signed the anchors that the user still has. They have confirmed a new key then, in
 * place of a lost one that could not hand over to it, and any device can see that it is the same person.
 */
export function hasAnchorsOf(
  user: User,
  former: Pick<User, 'userId' | 'publicKey' | 'keySuccession'>,
): boolean {
  const formerKeys = [former, ...(former.keySuccession ?? [])].map(({ publicKey }) => publicKey);
  return formerKeys.some(
    (publicKey) => hasSignedUserAnchors({ ...user, publicKey }) && keySucceeds(former, publicKey),
  );
}

/** What to lay over another row so that it carries this one's anchors. */
export function anchorFields({ anchors, anchorsSignature }: AnchorFields): AnchorFields {
  if (!anchors?.length) return {};
  return anchorsSignature ? { anchors, anchorsSignature } : { anchors };
}

export function withoutAnchors({ anchors: _list, anchorsSignature: _proof, ...rest }: User): User {
  return rest;
}

export function sameUserIdentity(a: UserIdentity, b: UserIdentity): boolean {
  return a.userId === b.userId && a.publicKey === b.publicKey && a.publicBoxKey === b.publicBoxKey;
}

/** Fails unless the row's signature lets it be stored in place of `stored`. */
export function verifyUserSignature(user: User, stored?: User): void {
  if (!user.signature) {
    if (!stored?.signature) return;
    throw new Error('Cannot overwrite a signed user record with an unsigned one');
  }
  verifyObjectSignature(withoutAnchors(user));
  const signingKey = getPublicKeyFromObjectSignature(user);
  if (!stored) {
    if (signingKey === user.publicKey) return;
    throw new Error('User signature must be signed with their own public key');
  }
  if (signingKey !== stored.publicKey) {
    throw new Error('User update must be signed by the user themselves');
  }
  if (user.publicKey !== stored.publicKey) {
    throw new Error('Public key changes are not currently supported');
  }
}

export function verifyUserSignedBySelf(user: User): void {
  if (!user.signature) {
    throw new Error('A confirmed key change still has to be signed by the new key');
  }
  verifyUserSignature(user);
}

/** Whether `publicKey` is the user's key, or an earlier one that was handed over to it link by link. */
export function keySucceeds(
  user: Pick<User, 'userId' | 'publicKey' | 'keySuccession'>,
  publicKey: string,
): boolean {
  if (publicKey === user.publicKey) return true;
  const links = user.keySuccession ?? [];
  const start = links.findIndex((link) => link.publicKey === publicKey);
  if (start < 0) return false;
  return links.slice(start).every((link, index, chain) =>
    verifySuccession({
      userId: user.userId,
      recordPublicKey: link.publicKey,
      entry: {
        publicKey: chain[index + 1]?.publicKey ?? user.publicKey,
        issuedAt: link.issuedAt,
        authorizedBy: { publicKey: link.publicKey, signature: link.signature },
      },
    }),
  );
}

/** Whether the user has signed the row, with the present key or an earlier one. An unknown user has signed nothing. */
export function isSignedByUser(row: { signature?: string }, user: User | undefined): boolean {
  return !!user && keySucceeds(user, signedByKey(row) ?? '');
}

/** Whether the first profile has a newer key, to which that of the other was handed over. */
export function replacesKeyOf(newer: User, older: User): boolean {
  return newer.publicKey !== older.publicKey && keySucceeds(newer, older.publicKey);
}

/** Whether it is the profile of whoever was let in with that key. Its box key follows from its own. */
export function isProfileOf(grantedKey: string, user: User): boolean {
  return keySucceeds(user, grantedKey) && user.publicBoxKey === derivePublicBoxKey(user.publicKey);
}

function anchorsStatement({ userId, publicKey, anchors }: User): object {
  return { purpose: 'orvel-user-anchors', userId, publicKey, anchors: anchors ?? [] };
}
