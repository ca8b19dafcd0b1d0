import type { PublicKeys } from '../../crypto/keys';

/**
 * A group has one pair of keys for ever: the group's secrets are sealed for it, and each member has its secret key. The
 * personal copy of the group's row says which it is, whatever an Admin has signed since.
 */
export function withKeysOf<T extends PublicKeys>(row: T, personalCopy: PublicKeys | undefined): T {
  if (!personalCopy) return row;
  const { publicKey, publicBoxKey } = personalCopy;
  return { ...row, publicKey, publicBoxKey };
}

export function hasKeysOf(row: PublicKeys, personalCopy: PublicKeys): boolean {
  return row.publicKey === personalCopy.publicKey && row.publicBoxKey === personalCopy.publicBoxKey;
}
