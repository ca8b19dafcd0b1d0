import {
  type GroupMember,
  type SignedMembership,
  signedMembershipIn,
} from '../groups/signed-membership';
import { latestVersions } from '../groups/versions';
import { currentKey } from './current-key';
import { readmitsFounder } from './queries';
import type { GroupAuthority } from './types';
import type { MembershipVersion } from './valid-versions';

export interface RowVersion extends MembershipVersion {
  readonly row: GroupMember;
}

/** The versions that one member's rows hold, of each signer the latest on each subject. */
export function versionsAmong(
  rows: readonly GroupMember[],
  authority: GroupAuthority,
): RowVersion[] {
  const signed = rows.flatMap((row) => {
    const version = signedMembershipIn(row, authority.groupId);
    return version ? { ...version, row } : [];
  });
  return latestVersions(withMemberKeys(signed, authority));
}

const userIdsByKeyOf = new WeakMap<GroupAuthority, ReadonlyMap<string, readonly string[]>>();

/** What was signed of one member, with the key for which each role counts. */
export function withMemberKeys<Version extends SignedMembership>(
  versions: readonly Version[],
  authority: GroupAuthority,
): (Version & Pick<MembershipVersion, 'key'>)[] {
  const signingKeys = new Set(versions.map(({ signingKey }) => signingKey));
  return withoutForeign(versions, authority).map((version) => {
    const { grantedKey, signingKey, userId } = version;
    const key = currentKey(grantedKey, authority.userRows.get(userId));
    const isInQuestion = key !== undefined && key !== signingKey && signingKeys.has(key);
    const isAnothers = isInQuestion && isKeyOfAnother(authority, userId, key);
    return { ...version, key: isAnothers ? undefined : key };
  });
}

/** An Admin can give a member's role to another Admin's key, whose signatures would then pass for the member's. */
function isKeyOfAnother(authority: GroupAuthority, userId: string, key: string): boolean {
  const hasProved = (id: string) => authority.users.get(id)?.publicKey === key;
  const showing = userIdsByKeyIn(authority).get(key) ?? [];
  return !hasProved(userId) && showing.some((id) => id !== userId && hasProved(id));
}

/** Whose profile shows a key. To check the signatures of all would take seconds in a large group. */
function userIdsByKeyIn(authority: GroupAuthority): ReadonlyMap<string, readonly string[]> {
  const known = userIdsByKeyOf.get(authority);
  if (known) return known;
  const userIdsByKey = new Map<string, string[]>();
  for (const [userId, { inGroup, record }] of authority.userRows) {
    for (const key of new Set([inGroup?.publicKey, record?.publicKey])) {
      if (key) userIdsByKey.set(key, [...(userIdsByKey.get(key) ?? []), userId]);
    }
  }
  userIdsByKeyOf.set(authority, userIdsByKey);
  return userIdsByKey;
}

/**
 * The versions that count for the founder's row: the founder's own, or else those that let them in again under another
 * key.
 */
function withoutForeign<Version extends SignedMembership>(
  versions: readonly Version[],
  authority: GroupAuthority,
): readonly Version[] {
  const { founderKey, founderUserId } = authority;
  if (versions[0]?.userId !== founderUserId) return versions;
  const readmissions = versions.filter(({ grantedKey, userId }) =>
    readmitsFounder(authority, { userId, publicKey: grantedKey }),
  );
  return readmissions.length > 0
    ? readmissions
    : versions.filter(({ signingKey }) => signingKey === founderKey);
}
