import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole, mayGrant } from '../../system/levels';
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

/** What the rows of one user come to, worked out when somebody first asks. */
class Profile {
  readonly #rows: readonly User[];
  #verified: { row: User | undefined } | undefined;

  constructor(rows: readonly User[]) {
    this.#rows = rows;
  }

  /** Absent without a row that the user has signed. */
  get row(): User | undefined {
    this.#verified ??= { row: profileAmong(this.#rows) };
    return this.#verified.row;
  }

  /** Our own record, where it has a newer key than the one that counts in the group. */
  get newer(): User | undefined {
    const record = recordAmong(this.#rows);
    return this.row && this.row.publicKey !== record?.publicKey ? record : undefined;
  }

  /** All of it that a role can depend on. */
  get keys() {
    return [this.row, this.newer].map((row) => [row?.publicKey, row?.keySuccession]);
  }
}

/**
 * The verified rows of one group. Each signature is checked once, and `authority` admits again only
 * the users whom the rows since its last call can have affected. A profile is checked when it is
 * first needed: any member can add people whom they have made up, and each start reads them all.
 */
export class VerifiedRows {
  readonly #groupId: string;
  readonly #profiles = new SnapshotMap<Profile>();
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
    const known = this.#profiles.get(userId);
    const profile = new Profile(rows);
    if (rows.length > 0) this.#profiles.set(userId, profile);
    else this.#profiles.delete(userId);
    if (!this.#counts(userId)) return;
    if (!deepEqual(known?.keys, profile.keys)) this.#touchedUserIds.add(userId);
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
      newerUsers: this.#profiles.snapshot((profile) => profile.newer),
      group,
      users: this.#profiles.snapshot((profile) => profile.row),
    };
  }

  #profileOf(userId: string): User | undefined {
    return this.#profiles.get(userId)?.row;
  }

  /** Nobody's role depends on the keys of a user without a grant. One that comes later touches them. */
  #counts(userId: string): boolean {
    return this.#grants.has(userId) || this.#admissions.keyOf(userId) !== undefined;
  }

  #founderInForce(): Founder | undefined {
    const userId = this.#groupOfPinnedFounder()?.founderUserId ?? this.#pinnedFounderId;
    return userId ? { userId, key: this.#profileOf(userId)?.publicKey } : undefined;
  }

  /** The group store's row when the pinned founder signed it: only then may it name another. */
  #groupOfPinnedFounder(): Group | undefined {
    if (!this.#pinnedFounderId || !this.#group?.signingKey) return undefined;
    const pinnedKey = this.#profileOf(this.#pinnedFounderId)?.publicKey;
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
    const profile = this.#profiles.get(claim.userId);
    const key = countedKey(publicKey, profile?.row, profile?.newer);
    return key === undefined ? undefined : { ...claim, key };
  }

  #acceptedGroup(members: Pick<GroupAuthority, 'roles' | 'userIdsByKey'>): Group | undefined {
    const { row, signingKey } = this.#group ?? {};
    if (!row || row.founderUserId !== this.#founder?.userId) return undefined;
    if (this.#groupOfPinnedFounder()) return row;
    const signer = holderOfKey(members, signingKey);
    return signer && mayGrant(signer.signerRole, row.publicRole ?? 0) ? row : undefined;
  }
}

/**
 * The key for which a grant counts: its own, or the one that this was handed over to. Whoever made it may
 * have known a newer one than the group does.
 */
export function countedKey(
  granted: string | undefined,
  profile?: User,
  newer = profile,
): string | undefined {
  if (!granted || !newer) return granted || undefined;
  return keySucceeds(newer, granted) ? profile?.publicKey : undefined;
}

export function rowsByUserId(users: readonly User[]): Map<string, User[]> {
  const rows = new Map<string, User[]>();
  for (const user of users) rows.set(user.userId, [...(rows.get(user.userId) ?? []), user]);
  return rows;
}

/** The first row with a key fixes who the user is, so a group store cannot swap a known key. */
function recordAmong(rows: readonly User[]): User | undefined {
  return rows.find((row) => row.publicKey);
}

/**
 * The group's own row goes before ours, even under a key that has since been handed over to the one on
 * record: what its user signed for the group rests on that key until it arrives signed anew.
 */
function profileAmong(rows: readonly User[]): User | undefined {
  const reference = recordAmong(rows);
  if (!reference) return undefined;
  const isTheirs = (row: User) =>
    row.publicKey === reference.publicKey
      ? sameUserIdentity(row, reference)
      : keySucceeds(reference, row.publicKey);
  return rows.findLast((row) => isTheirs(row) && isSelfSignedUser(row));
}

function membershipToGrant(row: GroupMember): Grant | undefined {
  const signingKey = row.deleted ? undefined : signedByKey(row);
  if (!signingKey) return undefined;
  const { groupMemberId, userId, role, publicKey } = row;
  return { groupMemberId, userId, role, publicKey, signingKey };
}
