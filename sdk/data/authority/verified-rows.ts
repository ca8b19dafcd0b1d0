import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { deepEqual } from '../../util/deep-equal';
import type { Group } from '../groups/groups';
import type { GroupMember } from '../groups/members';
import { hasLeft } from '../groups/membership';
import { isSelfSignedUser, keySucceeds, sameUserIdentity } from '../users/signing';
import type { User } from '../users/users';
import { Admissions, type Claim } from './admissions';
import { currentKey, type UserRows } from './current-key';
import { type Grant, Grants } from './grants';
import { readmitsFounder } from './queries';
import { SnapshotMap } from './snapshot-map';
import type { GroupAuthority } from './types';

interface Founder {
  userId: string;
  key: string | undefined;
  /** Lost that key, recovered the account, and was let in again under another: see `readmitsFounder`. */
  hasReturned: boolean;
}

/** What the rows of one user come to, worked out when somebody first asks. */
class Profile {
  readonly rows: UserRows;
  /** The rows that tell the user's key. For a founder who has returned, the group's own has only the first one. */
  readonly memberRows: UserRows;
  /** The keys by which the group knows the user. Without any, the first row fixes who that is. */
  readonly #grantedKeys: readonly string[];
  #verified: { row: User | undefined } | undefined;

  constructor(rows: UserRows, grantedKeys: readonly string[], hasReturned: boolean) {
    this.rows = rows;
    this.memberRows = hasReturned ? { record: rows.record, inGroup: rows.record } : rows;
    this.#grantedKeys = grantedKeys;
  }

  /** Absent without a row that the user has signed. The group's own goes before ours. */
  get row(): User | undefined {
    this.#verified ??= {
      row:
        this.#grantedKeys.length > 0
          ? ownRow(this.rows, (row) => this.#grantedKeys.some((key) => keySucceeds(row, key)))
          : this.rowOnRecord,
    };
    return this.#verified.row;
  }

  /** The user's row under the key that we know ourselves, whatever the group says. */
  get rowOnRecord(): User | undefined {
    const record = [this.rows.record, this.rows.inGroup].find((row) => row?.publicKey);
    return record && ownRow(this.rows, (row) => isSamePerson(row, record));
  }

  /** All of it that a role can depend on. */
  get keys() {
    const { inGroup } = this.memberRows;
    return [inGroup?.publicKey, inGroup?.keySuccession];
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
  readonly #grantedKeys = new SnapshotMap<string>();
  readonly #touchedUserIds = new Set<string>();
  #pinned: Group | undefined;
  #group: { row: Group; signingKey: string | undefined } | undefined;
  #founder: Founder | undefined;
  #admissions = new Admissions();

  constructor(groupId: string) {
    this.#groupId = groupId;
  }

  setGroupRows(pinned: Group | undefined, stored: Group | undefined): void {
    this.#pinned = pinned?.groupId === this.#groupId ? pinned : undefined;
    this.#group =
      stored?.groupId === this.#groupId
        ? { row: stored, signingKey: signedByKey(stored) }
        : undefined;
  }

  setUserRows(userId: string, rows: UserRows): void {
    const known = this.#profiles.get(userId);
    const profile = this.#setProfile(userId, rows);
    if (!this.#counts(userId)) return;
    if (!deepEqual(known?.keys, profile.keys)) this.#touchedUserIds.add(userId);
  }

  setMembership(groupMemberId: string, row: GroupMember | undefined): void {
    if (row?.groupId === this.#groupId) this.#grantedKeys.set(row.userId, row.publicKey ?? '');
    const before = this.#grants.get(groupMemberId);
    const after = row?.groupId === this.#groupId ? membershipToGrant(row) : undefined;
    if (deepEqual(before, after)) return;
    if (before) this.#grants.remove(before);
    if (after) this.#grants.add(after);
    for (const grant of [before, after]) {
      if (!grant) continue;
      this.#touchedUserIds.add(grant.userId);
      this.#setProfile(grant.userId);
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
      founderKey: founder?.key,
      publicRole: group?.publicRole ?? GroupMemberRole.None,
      ...members,
      grantedKeys: this.#grantedKeys.snapshot((key) => key),
      group,
      users: this.#profiles.snapshot((profile) => profile.row),
      userRows: this.#profiles.snapshot((profile) => profile.memberRows),
    };
  }

  #setProfile(userId: string, rows = this.#profiles.get(userId)?.rows ?? {}): Profile {
    // Nobody vouches for themselves, which is all that the founder's own membership does.
    const grantedKeys = [...this.#grants.ofUser(userId)].flatMap(
      ({ hasEnded, publicKey, signingKey }) =>
        !hasEnded && publicKey && publicKey !== signingKey ? [publicKey] : [],
    );
    const founder = userId === this.#founder?.userId ? this.#founder : undefined;
    if (founder?.key) grantedKeys.push(founder.key);
    const profile = new Profile(rows, grantedKeys, founder?.hasReturned ?? false);
    if (rows.record || rows.inGroup) this.#profiles.set(userId, profile);
    else this.#profiles.delete(userId);
    return profile;
  }

  /**
   * Whether a role can depend on the user's keys: not without a grant, and one that comes later has them read again.
   */
  #counts(userId: string): boolean {
    return this.#grants.has(userId) || this.#admissions.keyOf(userId) !== undefined;
  }

  #founderInForce(): Founder | undefined {
    const userId = this.#groupOfPinnedFounder()?.founderUserId ?? this.#pinned?.founderUserId;
    if (!userId) return undefined;
    const key = this.#founderKeyOf(userId);
    const grants = [...this.#grants.ofUser(userId)];
    const hasReturned = grants.some((grant) => this.#readmitsFounder({ userId, key }, grant));
    return { userId, key, hasReturned };
  }

  #readmitsFounder({ userId, key }: Omit<Founder, 'hasReturned'>, grant: Grant): boolean {
    const userRows = new Map([[userId, this.#profiles.get(userId)?.rows ?? {}]]);
    return readmitsFounder({ founderUserId: userId, founderKey: key, userRows }, grant);
  }

  #founderKeyOf(userId: string): string | undefined {
    const profile = this.#profiles.get(userId);
    const pinnedKey = this.#pinned?.founderUserId === userId ? this.#pinned.founderKey : undefined;
    return currentKey(pinnedKey, profile?.rows) ?? profile?.rowOnRecord?.publicKey;
  }

  /** The group store's row when the pinned founder signed it: only then may it name another. */
  #groupOfPinnedFounder(): Group | undefined {
    if (!this.#pinned || !this.#group?.signingKey) return undefined;
    const pinnedKey = this.#founderKeyOf(this.#pinned.founderUserId);
    return this.#group.signingKey === pinnedKey ? this.#group.row : undefined;
  }

  #startOverUnder(founder: Founder | undefined): void {
    const former = this.#founder;
    this.#founder = founder;
    for (const each of [former, founder]) if (each) this.#setProfile(each.userId);
    this.#admissions = new Admissions();
    if (founder) this.#admissions.admitFounder(founder.userId, founder.key, founder.hasReturned);
    for (const userId of this.#grants.userIds()) this.#touchedUserIds.add(userId);
  }

  #admitTouchedUsers(): void {
    const claims: Claim[] = [];
    const followedKeys = new Set<string>();
    // The set grows while it is walked: whoever stands on a key that a touched user held, or may
    // now hold, is touched too.
    for (const userId of this.#touchedUserIds) {
      if (userId === this.#founder?.userId && !this.#founder.hasReturned) continue;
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

  #claimOf(grant: Grant): Claim | undefined {
    const { hasEnded, leftAs, publicKey, ...claim } = grant;
    if (hasEnded && leftAs === undefined) return undefined;
    const founder = this.#founder;
    if (claim.userId === founder?.userId && !this.#readmitsFounder(founder, grant))
      return undefined;
    if (leftAs !== undefined) return { ...claim, role: leftAs, key: publicKey, hasLeft: true };
    if (claim.role <= GroupMemberRole.None) return claim;
    const key = currentKey(publicKey, this.#profiles.get(claim.userId)?.memberRows);
    return key === undefined ? undefined : { ...claim, key };
  }

  #acceptedGroup({ signersByKey }: Pick<GroupAuthority, 'signersByKey'>): Group | undefined {
    const { row, signingKey } = this.#group ?? {};
    if (!row || row.founderUserId !== this.#founder?.userId) return undefined;
    if (this.#groupOfPinnedFounder()) return row;
    const signer = signingKey && signersByKey.get(signingKey);
    return signer && mayGrant(signer.signerRole, row.publicRole ?? 0) ? row : undefined;
  }
}

export function rowsByUserId(users: readonly User[]): Map<string, User[]> {
  const rows = new Map<string, User[]>();
  for (const user of users) rows.set(user.userId, [...(rows.get(user.userId) ?? []), user]);
  return rows;
}

/** The latest row of the user that they have signed: the group's own goes before ours. */
function ownRow({ record, inGroup }: UserRows, isTheirs: (row: User) => boolean): User | undefined {
  return [inGroup, record].find((row) => row && isTheirs(row) && isSelfSignedUser(row));
}

function isSamePerson(row: User, record: User): boolean {
  if (row.publicKey === record.publicKey) return sameUserIdentity(row, record);
  return keySucceeds(record, row.publicKey) || keySucceeds(row, record.publicKey);
}

function membershipToGrant(row: GroupMember): Grant | undefined {
  const signingKey = signedByKey(row);
  if (!signingKey) return undefined;
  const { groupMemberId, userId, role, publicKey, deleted: hasEnded = false } = row;
  const leftAs = hasLeft(row) ? row.decision?.leftAs : undefined;
  return { groupMemberId, userId, role, publicKey, signingKey, hasEnded, leftAs };
}
