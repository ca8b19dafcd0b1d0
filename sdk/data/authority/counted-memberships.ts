import { GroupMemberRole } from '../../system/levels';
import { deepEqual } from '../../util/deep-equal';
import { groupBy } from '../../util/group-by';

/** One signed version of a membership: the role that somebody has given a member. */
export interface MembershipVersion {
  readonly role: GroupMemberRole;
  readonly signedAt: number;
  /** The key that signed it. */
  readonly signingKey: string;
  /** The member's key, for which the role counts. */
  readonly key: string | undefined;
}

/** All versions of one member's membership, earliest first. */
type Membership = readonly MembershipVersion[];

/** By key, the role on which somebody has a say in the memberships of others. */
export type Roles = ReadonlyMap<string, GroupMemberRole>;

/** A member from Admin upwards. */
interface Leader {
  readonly key: string;
  readonly role: GroupMemberRole;
  /** When they were first given such a role. */
  readonly since: number;
}

const { Admin, Founder, None } = GroupMemberRole;

/**
 * Who is in charge of a group. That follows from all memberships together, in whatever order they
 * came; those in which nobody is made an Admin may be left out.
 *
 * Leaders are heard one by one: the highest role first, then whoever has led for longest. Once heard,
 * what they signed counts, and may make or unmake other leaders. So of people who have removed each
 * other, the one who has led for longest stays.
 */
export function leadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  const hearing = new Hearing(memberships);
  hearing.hear(founderKey, Founder);
  /** These are not unmade again, or two who each rest on the other's removal would never settle. */
  const settledKeys = new Set([founderKey]);
  for (;;) {
    const { heard } = hearing;
    const roles = hearing.roles();
    const roleOf = (key: string) => roles.get(key) ?? None;
    const unmade = [...heard].find(([key, role]) => roleOf(key) < role && !settledKeys.has(key));
    const inTurn = unmade ? [unmade[0]] : hearing.unheard();
    if (inTurn.length === 0) return new Map([...roles, ...heard]);
    for (const key of inTurn) {
      if (roleOf(key) > (heard.get(key) ?? roleOf(key))) settledKeys.add(key);
      // Most have nothing new to say about who leads. After the others, the turns may be others.
      if (hearing.hear(key, roleOf(key))) break;
    }
  }
}

/**
 * The highest role that any version gives each leader, whether or not it counts. Nobody else can come
 * to have a say, so what others sign need not be kept.
 */
export function possibleLeadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  const versionsBySigner = groupBy(memberships.flat(), ({ signingKey }) => signingKey);
  const roles = new Map<string, GroupMemberRole>([[founderKey, Founder]]);
  // It grows while it is walked.
  for (const [signingKey, signerRole] of roles) {
    for (const { key, role } of versionsBySigner.get(signingKey) ?? []) {
      const isRaise = key !== undefined && role >= Admin && role > (roles.get(key) ?? None);
      if (!isRaise || role > signerRole) continue;
      roles.delete(key); // or those whom they raised would not be looked at again
      roles.set(key, role);
    }
  }
  return roles;
}

/**
 * The versions whose signer had the right to them: an Admin at least, and below neither the role that
 * the member gets nor the one they had. The last of them stands.
 */
export function countedVersions<Version extends MembershipVersion>(
  membership: readonly Version[],
  roles: Roles,
): Version[] {
  const counted: Version[] = [];
  for (const version of membership) {
    const needed = Math.max(Admin, version.role, counted.at(-1)?.role ?? None);
    if ((roles.get(version.signingKey) ?? None) >= needed) counted.push(version);
  }
  return counted;
}

/** Who leads, going by those who have been heard so far. */
class Hearing {
  /** The role on which each was heard. */
  readonly heard = new Map<string, GroupMemberRole>();
  readonly #membershipsBySigner = new Map<string, Set<Membership>>();
  readonly #leaders = new Map<Membership, Leader>();

  constructor(memberships: readonly Membership[]) {
    for (const membership of memberships) {
      for (const { signingKey } of membership) {
        const signed = this.#membershipsBySigner.get(signingKey) ?? new Set();
        this.#membershipsBySigner.set(signingKey, signed.add(membership));
      }
    }
  }

  /** Answers whether that changes who leads. */
  hear(key: string, role: GroupMemberRole): boolean {
    this.heard.set(key, role);
    let hasChanged = false;
    for (const membership of this.#membershipsBySigner.get(key) ?? []) {
      const before = this.#leaders.get(membership);
      const leader = leaderIn(countedVersions(membership, this.heard));
      if (leader) this.#leaders.set(membership, leader);
      else this.#leaders.delete(membership);
      hasChanged ||= !deepEqual(leader, before);
    }
    return hasChanged;
  }

  /** Where two members show the same key, the higher role counts. */
  roles(): Map<string, GroupMemberRole> {
    const ascending = [...this.#leaders.values()].sort((a, b) => a.role - b.role);
    return new Map(ascending.map(({ key, role }) => [key, role]));
  }

  /** In their turn. Whoever has signed for no leader need not be heard. */
  unheard(): string[] {
    return [...this.#leaders.values()]
      .filter(({ key, role }) => role > (this.heard.get(key) ?? None))
      .filter(({ key }) => this.#membershipsBySigner.has(key))
      .sort((a, b) => b.role - a.role || a.since - b.since || (a.key < b.key ? -1 : 1))
      .map(({ key }) => key);
  }
}

/** Somebody's own farewell does not end what they had decided before it. */
function leaderIn(counted: Membership): Leader | undefined {
  const byOthers = counted.filter(({ key, signingKey }) => key !== signingKey);
  const { key, role = None } = byOthers.at(-1) ?? {};
  const since = byOthers.find((version) => version.role >= Admin)?.signedAt ?? 0;
  return key !== undefined && role >= Admin ? { key, role, since } : undefined;
}
