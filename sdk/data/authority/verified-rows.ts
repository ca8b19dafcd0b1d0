import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { deepEqual } from '../../util/deep-equal';
import type { Group } from '../groups/groups';
import type { GroupMember } from '../groups/members';
import { isSelfSignedUser, keySucceeds, sameUserIdentity } from '../users/signing';
import type { User } from '../users/users';
import { Admissions, type Claim } from './admissions';
import { type Grant, Grants } from './grants';
import { holderOfKey } from './queries';
import { SnapshotMap } from './snapshot-map';
import type { GroupAuthority } from './types';

interface Founder {
  userId: string;
  key: string | undefined;
}

/**
 * The verified rows of one group. Each signature is checked once, when its row is handed in, and
 * `authority` admits again only the users whom the rows since its last call can have affected.
 */
export class VerifiedRows {
  readonly #groupId: string;
  readonly #profiles = new SnapshotMap<User>();
  readonly #grants = new Grants();
  readonly #touchedUserIds = new Set<string>();
  #pinnedFounderId: string | undefined;
  #group: { row: Group; signingKey: string | undefined } | undefined;
  #founder: Founder | undefined;
  #admissions = new Admissions();

  constructor(groupId: string) {
    this.#groupId = groupId;
  }

  setGroupRows(pinned: Group | undefined, stored: Group | undefined): void {
    this.#pinnedFounderId = pinned?.groupId === this.#groupId ? pinned.founderUserId : undefined;
    this.#group =
      stored?.groupId === this.#groupId
        ? { row: stored, signingKey: signedByKey(stored) }
        : undefined;
  }

  /** Takes every row there is of the user, the personal store's first. */
  setUserRows(userId: string, rows: readonly User[]): void {
    const before = this.#profiles.get(userId);
    const after = profileAmong(rows);
    if (after) this.#profiles.set(userId, after);
    else this.#profiles.delete(userId);
    const hasSameKeys =
      before?.publicKey === after?.publicKey &&
      deepEqual(before?.keySuccession, after?.keySuccession);
    if (!hasSameKeys) this.#touchedUserIds.add(userId);
  }

  setMembership(groupMemberId: string, row: GroupMember | undefined): void {
    const before = this.#grants.get(groupMemberId);
    const after = row?.groupId === this.#groupId ? membershipToGrant(row) : undefined;
    if (deepEqual(before, after)) return;
    if (before) {
      this.#grants.remove(before);
      this.#touchedUserIds.add(before.userId);
    }
    if (after) {
      this.#grants.add(after);
      this.#touchedUserIds.add(after.userId);
    }
  }

  authority(): GroupAuthority {
    const founder = this.#founderInForce();
    if (!deepEqual(founder, this.#founder)) this.#startOverUnder(founder);
    this.#admitTouchedUsers();

    const members = this.#admissions.snapshot();
    const group = this.#acceptedGroup(members);
    return {
      groupId: this.#groupId,
      founderUserId: founder?.userId,
      publicRole: group?.publicRole ?? GroupMemberRole.None,
      ...members,
      group,
      users: this.#profiles.snapshot((profile) => profile),
    };
  }

  #founderInForce(): Founder | undefined {
    const userId = this.#groupOfPinnedFounder()?.founderUserId ?? this.#pinnedFounderId;
    return userId ? { userId, key: this.#profiles.get(userId)?.publicKey } : undefined;
  }

  /** The group store's row when the pinned founder signed it: only then may it name another. */
  #groupOfPinnedFounder(): Group | undefined {
    if (!this.#pinnedFounderId || !this.#group?.signingKey) return undefined;
    const pinnedKey = this.#profiles.get(this.#pinnedFounderId)?.publicKey;
    return this.#group.signingKey === pinnedKey ? this.#group.row : undefined;
  }

  #startOverUnder(founder: Founder | undefined): void {
    this.#founder = founder;
    this.#admissions = new Admissions();
    if (founder) this.#admissions.admitFounder(founder.userId, founder.key);
    for (const userId of this.#grants.userIds()) this.#touchedUserIds.add(userId);
  }

  #admitTouchedUsers(): void {
    const claims: Claim[] = [];
    const followedKeys = new Set<string>();
    // The set grows while it is walked: whoever stands on a key that a touched user held, or may
    // now hold, is touched too.
    for (const userId of this.#touchedUserIds) {
      if (userId === this.#founder?.userId) continue;
      const own = [...this.#grants.ofUser(userId)].flatMap((grant) => this.#claimOf(grant) ?? []);
      for (const key of [this.#admissions.keyOf(userId), ...own.map((claim) => claim.key)]) {
        if (key === undefined || followedKeys.has(key)) continue;
        followedKeys.add(key);
        for (const grant of this.#grants.signedBy(key)) this.#touchedUserIds.add(grant.userId);
      }
      this.#admissions.remove(userId);
      claims.push(...own);
    }
    this.#touchedUserIds.clear();
    this.#admissions.admit(claims);
  }

  #claimOf({ publicKey, ...claim }: Grant): Claim | undefined {
    if (claim.role <= GroupMemberRole.None) return claim;
    if (!publicKey) return undefined;
    const profile = this.#profiles.get(claim.userId);
    if (!profile) return { ...claim, key: publicKey };
    return keySucceeds(profile, publicKey) ? { ...claim, key: profile.publicKey } : undefined;
  }

  #acceptedGroup(members: Pick<GroupAuthority, 'roles' | 'userIdsByKey'>): Group | undefined {
    const { row, signingKey } = this.#group ?? {};
    if (!row || row.founderUserId !== this.#founder?.userId) return undefined;
    if (this.#groupOfPinnedFounder()) return row;
    const neededRole = Math.max(GroupMemberRole.Admin, row.publicRole ?? GroupMemberRole.None);
    const signer = holderOfKey(members, signingKey);
    return signer && signer.signerRole >= neededRole ? row : undefined;
  }
}

export function rowsByUserId(users: readonly User[]): Map<string, User[]> {
  const rows = new Map<string, User[]>();
  for (const user of users) rows.set(user.userId, [...(rows.get(user.userId) ?? []), user]);
  return rows;
}

/** The first row with a key fixes who the user is, so a group store cannot swap a known key. */
function profileAmong(rows: readonly User[]): User | undefined {
  const reference = rows.find((row) => row.publicKey);
  return reference && rows.find((row) => sameUserIdentity(row, reference) && isSelfSignedUser(row));
}

function membershipToGrant(row: GroupMember): Grant | undefined {
  const signingKey = row.deleted ? undefined : signedByKey(row);
  if (!signingKey) return undefined;
  const { groupMemberId, userId, role, publicKey } = row;
  return { groupMemberId, userId, role, publicKey, signingKey };
}
