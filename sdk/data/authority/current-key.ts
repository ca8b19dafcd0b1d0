import { keySucceeds } from '../users/signing';
import type { User } from '../users/users';

/** What is stored of one user. Either may be yet to come. */
export interface UserRows {
  /** Our own record, in the personal store. */
  readonly record?: User;
  /** The group's profile, which reaches every member alike. */
  readonly inGroup?: User;
}

/**
 * Which key counts for a member: the one that a grant names, or another that it was handed over to, as the
 * group's own profile proves. No other profile matters, whoever brought it and whenever it came.
 */
export function currentKey(
  grantedKey: string | undefined,
  rows: UserRows | undefined,
): string | undefined {
  if (!grantedKey) return undefined;
  const inGroup = rows?.inGroup;
  return inGroup && keySucceeds(inGroup, grantedKey) ? inGroup.publicKey : grantedKey;
}
