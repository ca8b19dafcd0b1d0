import type { DataContext } from '../../context/data-context';
import { GroupMemberRole } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import { pausingEvery } from '../../util/timers';
import { currentKey } from '../authority/current-key';
import { followerOf } from '../authority/followers';
import { leadersOf } from '../authority/leaders';
import { type RowVersion, versionsAmong } from '../authority/member-keys';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import { type Roles, validVersions } from '../authority/valid-versions';
import { keySucceeds } from '../users/signing';
import { isOver, isRemoval, roleGivenBy } from './membership';
import { decisionOf, type GroupMember } from './signed-membership';
import { latestVersions } from './versions';
import { versionsSourceOf } from './versions-source';

interface Own {
  readonly userId: string;
  readonly key: string;
}
type MembershipsByUserId = ReadonlyMap<string, readonly RowVersion[]>;

const { None } = GroupMemberRole;
const MEMBERS_IN_A_TURN = 50;

/** Who has which role in a group, and who would if more were signed. That follows from all memberships together. */
export class Outlook {
  readonly #authority: GroupAuthority;
  readonly #own: Own;
  readonly #memberships: MembershipsByUserId;
  /** Whether every signer's latest version is kept. If not, the next one replaces it, whoever has signed that. */
  readonly #keepsVersions: boolean;
  readonly #leaders: Roles;

  static async of(group: DataContext): Promise<Outlook> {
    const authority = await followerOf(group).current();
    const { members } = authorityTables(group);
    // What came with an invite was never recorded as a version.
    const rows = await members.list({ groupId: group.dataContextId });
    const source = versionsSourceOf(members);
    const versions = (await source?.getLatestVersions()) ?? [];
    const memberships = new Map<string, readonly RowVersion[]>();
    const pause = pausingEvery(MEMBERS_IN_A_TURN);
    for (const [userId, ofMember] of groupBy([...rows, ...versions], (row) => row.userId)) {
      await pause();
      memberships.set(userId, versionsAmong(ofMember, authority));
    }
    const me = await group.userContext.getMe();
    const own = { userId: group.userContext.userId, key: me?.publicKey ?? '' };
    return new Outlook(authority, own, memberships, source !== undefined);
  }

  private constructor(
    authority: GroupAuthority,
    own: Own,
    memberships: MembershipsByUserId,
    keepsVersions: boolean,
  ) {
    this.#authority = authority;
    this.#own = own;
    this.#memberships = memberships;
    this.#keepsVersions = keepsVersions;
    this.#leaders = leadersOf(authority.founderKey, [...memberships.values()]);
  }

  get userIds(): string[] {
    return [...this.#memberships.keys()];
  }

  get ownRole(): GroupMemberRole {
    return this.#leaders.get(this.#own.key) ?? None;
  }

  isAdmin(userId: string): boolean {
    return roleGivenBy(this.latestOn(userId)) >= GroupMemberRole.Admin;
  }

  /** The latest valid version on a member. */
  latestOn(userId: string): RowVersion | undefined {
    return validVersions(this.#memberships.get(userId) ?? [], this.#leaders).at(-1);
  }

  /** Whether it would cost the signed-in user their own role to sign this, or come to nothing. */
  isFutile(change: GroupMember): boolean {
    const after = this.after([change]);
    return after.ownRole < this.ownRole || after.latestOn(change.userId)?.row !== change;
  }

  /** The outlook once the signed-in user has signed these rows, too. */
  after(rows: readonly GroupMember[]): Outlook {
    const memberships = new Map(this.#memberships);
    for (const row of rows) {
      const { deleted, publicKey, role, userId } = row;
      const key = currentKey(publicKey, this.#authority.userRows.get(userId));
      const content = { deleted, key, role, row, userId, decision: decisionOf(row) };
      const next = { ...content, signedAt: Number.MAX_SAFE_INTEGER, signingKey: this.#own.key };
      const others = (this.#keepsVersions && memberships.get(userId)) || [];
      memberships.set(userId, latestVersions([...others, next]));
    }
    return new Outlook(this.#authority, this.#own, memberships, this.#keepsVersions);
  }

  /** What the signed-in user has to sign for a member so that nobody is back, is out or gets more by what comes after. */
  versionToKeep(userId: string, after: Outlook): GroupMember | undefined {
    if (userId === this.#own.userId) return undefined; // nobody signs for themselves
    const [latest, left] = [this.latestOn(userId), after.latestOn(userId)];
    const [role, roleLeft] = [roleGivenBy(latest), roleGivenBy(left)];
    if (role === roleLeft && (role === None || latest?.key === left?.key)) return undefined;
    if (!latest || role === None) return placedOver(removalOf(latest?.row ?? left!.row), left);
    // The member's key rests on whoever has let them in, and who goes now may have put in one of their own.
    const isKeyLeft = roleLeft === None || latest.key === left?.key;
    const isTheirs = isKeyLeft || this.#isKnownKey(userId, latest.key);
    return isTheirs ? placedOver(latest.row, left) : undefined;
  }

  #isKnownKey(userId: string, key = ''): boolean {
    const record = this.#authority.userRows.get(userId)?.record;
    return !!record && keySucceeds(record, key);
  }
}

/** The removal that the row is, or one that ends what it gives. */
function removalOf(row: GroupMember): GroupMember {
  if (isRemoval(row)) return row;
  const at = Math.max(Date.now(), decisionOf(row).at + 1);
  return { ...row, deleted: true, role: None, decision: { change: 0, at } };
}

/** The row as it was decided, but above whatever becomes valid by the change and was decided since. */
function placedOver(row: GroupMember, left: RowVersion | undefined): GroupMember {
  const decision = decisionOf(row);
  if (!left || left.decision.at < decision.at) return row;
  const { at, change } = left.decision;
  if (isOver(row) || isOver(left))
    return { ...row, decision: { ...decision, change: 0, at: at + 1 } };
  return { ...row, decision: { ...decision, at, change: Math.max(change + 1, decision.change) } };
}
