import { GroupMemberRole } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import { isEndOfInvite, isRemoval } from '../groups/membership';
import {
  isByOther,
  type LeaderGrant,
  type Membership,
  type MembershipVersion,
  makesLeader,
  nameOf,
  type Roles,
  validVersions,
} from './valid-versions';

const { Founder, None } = GroupMemberRole;

/**
 * Who is in charge of a group: everybody from Admin upwards, by key. It follows from all memberships together, in whatever
 * order they came. Those in which nobody is made an Admin make no difference, so they may be left out.
 *
 * Whether somebody leads depends on those who have signed that, and so these are decided on first. Where that goes in a
 * circle, as with two who have removed each other, whoever has led for longest stays.
 */
export function leadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  return new Leadership(founderKey, memberships).decide();
}

/** The highest role that any version gives each leader, valid or not. Nobody else can come to decide on others. */
export function possibleLeadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  const founder = new Map<string, GroupMemberRole>([[founderKey, Founder]]);
  return followGrants(founder, memberships, ({ role }, signerRole, held = None) =>
    role <= signerRole && role > held ? role : undefined,
  );
}

/** What follows for a key from those who are known to lead. */
interface Standing {
  readonly role: GroupMemberRole;
  /** How many were known to lead then. With each more it can turn out otherwise. */
  readonly leaderCount: number;
  /** What would alter the role if its signer turns out to lead, the next to decide on last. */
  readonly contests: MembershipVersion[];
}

class Leadership {
  /** The roles of those who are known to lead by now, by key. */
  readonly #leaders: Map<string, GroupMemberRole> & Roles;
  /** Keys on which nothing is decided yet, with their place: whoever makes others an Admin comes before these. */
  readonly #open: Map<string, number>;
  readonly #inVain = new Set<string>();
  readonly #membershipsByKey = new Map<string, Set<Membership>>();
  /** Found anew as seldom as can be: an Admin can make up thousands of others who all decide on one person. */
  readonly #standingsByKey = new Map<string, Standing>();

  constructor(founderKey: string, memberships: readonly Membership[]) {
    this.#leaders = Object.assign(new Map([[founderKey, Founder]]), { inVain: this.#inVain });
    for (const membership of memberships) {
      for (const { key } of membership.filter(makesLeader)) {
        const known = this.#membershipsByKey.get(key) ?? new Set();
        this.#membershipsByKey.set(key, known.add(membership));
      }
    }
    const beginnings = beginningsOf(founderKey, memberships);
    const dateOf = (key: string) => beginnings.get(key) ?? Number.MAX_VALUE;
    const roles = possibleLeadersOf(founderKey, memberships);
    const keys = [...roles.keys()].filter((key) => key !== founderKey);
    keys.sort((a, b) => dateOf(a) - dateOf(b) || (a < b ? -1 : 1));
    this.#open = new Map(keys.map((key, place) => [key, place]));
  }

  decide(): Roles {
    for (const key of this.#open.keys()) this.#decideOn(key);
    return this.#leaders;
  }

  #decideOn(start: string): void {
    /** Each of them depends on the next. */
    const path = [start];
    const known = new Set(path);
    for (let key = path.at(-1); key !== undefined; key = path.at(-1)) {
      const next = this.#nextContestOf(key)?.signingKey;
      if (next === undefined) {
        this.#settle(key);
        path.pop();
      } else if (!known.has(next)) {
        path.push(next);
        known.add(next);
      } else {
        const circle = path.slice(path.indexOf(next));
        const senior = this.#seniorOf(circle) ?? key;
        const dependsOn = (one: string) => this.#nextContestOf(one)?.signingKey;
        // One of them may no longer depend on the next, by what is known now.
        const free = circle.find((one, place) => dependsOn(one) !== (circle[place + 1] ?? next));
        if (free === undefined) this.#inVain.add(nameOf(this.#nextContestOf(senior)!));
        for (const one of path.splice(path.indexOf(free ?? senior) + 1)) known.delete(one);
      }
    }
  }

  #nextContestOf(key: string): MembershipVersion | undefined {
    const nextIn = (contests: MembershipVersion[] = []) => {
      while (contests.length > 0 && !this.#isOpen(contests.at(-1)!)) contests.pop();
      return contests.at(-1);
    };
    return (
      nextIn(this.#standingsByKey.get(key)?.contests) ?? nextIn(this.#standingOf(key).contests)
    );
  }

  /** Who has the highest role by valid versions alone, or of several comes first: anybody can sign others. */
  #seniorOf(keys: readonly string[]): string | undefined {
    const roleOf = (key: string) => this.#standingOf(key).role;
    const leaders = keys.filter((key) => roleOf(key) > None);
    leaders.sort((a, b) => roleOf(b) - roleOf(a) || this.#open.get(a)! - this.#open.get(b)!);
    return leaders[0];
  }

  #standingOf(key: string): Standing {
    const known = this.#standingsByKey.get(key);
    if (known?.leaderCount === this.#leaders.size) return known;
    let role: GroupMemberRole = None;
    const contests: MembershipVersion[] = [];
    for (const membership of this.#membershipsByKey.get(key) ?? []) {
      const valid = validVersions(membership, this.#leaders).filter(isByOther);
      const latest = valid.at(-1);
      const latestRole = roleFor(key, latest);
      if (latestRole > role) role = latestRole;
      // The end of an invite stands only where nothing else does, whatever its date.
      const isDecided = latest !== undefined && !isEndOfInvite(latest);
      for (const version of membership.slice(isDecided ? membership.indexOf(latest) + 1 : 0)) {
        const altersRole = isEndOfInvite(version)
          ? version.decision.inviteId === latest?.decision.inviteId
          : roleFor(key, version) !== latestRole;
        if (altersRole && this.#isOpen(version)) contests.push(version);
      }
    }
    contests.sort((a, b) => this.#open.get(b.signingKey)! - this.#open.get(a.signingKey)!);
    const standing = { role, contests, leaderCount: this.#leaders.size };
    this.#standingsByKey.set(key, standing);
    return standing;
  }

  #settle(key: string): void {
    // Roles that undecided people have given this key do not count, or two could each have theirs from the other.
    for (const version of [...(this.#membershipsByKey.get(key) ?? [])].flat()) {
      if (roleFor(key, version) > None && this.#isOpen(version)) this.#inVain.add(nameOf(version));
    }
    this.#open.delete(key);
    const { role } = this.#standingOf(key);
    if (role === None) return;
    this.#leaders.set(key, role);
  }

  #isOpen(version: MembershipVersion): boolean {
    if (!this.#open.has(version.signingKey) || !isByOther(version)) return false;
    return !this.#inVain.has(nameOf(version));
  }
}

/** The role from Admin upwards that the version gives whoever has that key. */
function roleFor(key: string, version: MembershipVersion | undefined): GroupMemberRole {
  return version && makesLeader(version) && version.key === key ? version.role : None;
}

/** Since when each key has led: never for longer than that of whoever made its owner an Admin. */
function beginningsOf(
  founderKey: string,
  memberships: readonly Membership[],
): ReadonlyMap<string, number> {
  // What came before the founder removed somebody is over for good, and would let them date others back.
  const present = memberships.map((membership) => sinceRemovalBy(founderKey, membership));
  const roles = possibleLeadersOf(founderKey, present);
  const founder = new Map([[founderKey, 0]]);
  return followGrants(founder, present, ({ decision, role, signingKey }, time, known) => {
    const since = Math.max(time, decision.leaderSince ?? decision.at);
    const isRightful = role <= (roles.get(signingKey) ?? None);
    return isRightful && (known === undefined || since < known) ? since : undefined;
  });
}

/** Goes from each leader to those whom they made one, and on from these, for as long as `next` has a better value for somebody. */
function followGrants<Value>(
  start: ReadonlyMap<string, Value>,
  memberships: readonly Membership[],
  next: (grant: LeaderGrant, ofSigner: Value, known: Value | undefined) => Value | undefined,
): Map<string, Value> {
  const grants = memberships.flatMap((membership) => membership.filter(makesLeader));
  const grantsBySigner = groupBy(grants, ({ signingKey }) => signingKey);
  const values = new Map(start);
  // The map grows while it is walked.
  for (const [signingKey, value] of values) {
    for (const grant of grantsBySigner.get(signingKey) ?? []) {
      const better = next(grant, value, values.get(grant.key));
      if (better === undefined) continue;
      values.delete(grant.key); // or those whom they had let in would not be looked at again
      values.set(grant.key, better);
    }
  }
  return values;
}

function sinceRemovalBy(founderKey: string, membership: Membership): Membership {
  const isByFounder = ({ signingKey }: MembershipVersion) => signingKey === founderKey;
  const removal = membership.findLastIndex((version) => isByFounder(version) && isRemoval(version));
  return membership.slice(removal + 1);
}
