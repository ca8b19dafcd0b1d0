import { GroupMemberRole } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import { isEndOfInvite } from '../groups/membership';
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

class Leadership {
  /** The roles of those who are known to lead by now, by key. */
  readonly #leaders: Map<string, GroupMemberRole> & Roles;
  /** Keys on which nothing is decided yet, with their place: the highest role first, then the longest lead. */
  readonly #open: Map<string, number>;
  readonly #inVain = new Set<string>();
  readonly #membershipsByKey = new Map<string, Set<Membership>>();

  constructor(founderKey: string, memberships: readonly Membership[]) {
    this.#leaders = Object.assign(new Map([[founderKey, Founder]]), { inVain: this.#inVain });
    for (const membership of memberships) {
      for (const { key } of membership.filter(makesLeader)) {
        const known = this.#membershipsByKey.get(key) ?? new Set();
        this.#membershipsByKey.set(key, known.add(membership));
      }
    }
    const roles = possibleLeadersOf(founderKey, memberships);
    const beginnings = beginningsOf(founderKey, memberships, roles);
    const keys = [...roles.keys()].filter((key) => key !== founderKey);
    keys.sort(
      (a, b) =>
        roles.get(b)! - roles.get(a)! ||
        beginnings.get(a)! - beginnings.get(b)! ||
        (a < b ? -1 : 1),
    );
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
      const next = this.#firstOf(this.#openVersionsOn(key).map(({ signingKey }) => signingKey));
      if (next === undefined) {
        this.#settle(key);
        path.pop();
      } else if (!known.has(next)) {
        path.push(next);
        known.add(next);
      } else {
        const circle = path.slice(path.indexOf(next));
        const stays = this.#firstOf(circle.filter((one) => this.#roleOf(one) > None)) ?? key;
        this.#putInVain(
          this.#openVersionsOn(stays).filter(({ signingKey }) => circle.includes(signingKey)),
        );
        for (const one of path.splice(path.indexOf(stays) + 1)) known.delete(one);
      }
    }
  }

  #firstOf(keys: readonly string[]): string | undefined {
    const placeOf = (key: string) => this.#open.get(key) ?? 0;
    return keys.toSorted((a, b) => placeOf(a) - placeOf(b))[0];
  }

  /** What would alter whether somebody leads, if its signer turns out to. */
  #openVersionsOn(key: string): MembershipVersion[] {
    return this.#membershipsOf(key).flatMap((membership) => {
      const latest = this.#latestIn(membership);
      const role = roleFor(key, latest);
      const later = membership.slice(latest ? membership.indexOf(latest) + 1 : 0);
      return later.filter((version) => {
        if (!this.#isOpen(version)) return false;
        return isEndOfInvite(version)
          ? version.decision.inviteId === latest?.decision.inviteId
          : roleFor(key, version) !== role;
      });
    });
  }

  #settle(key: string): void {
    // Roles that undecided people have given this key do not count, or two could each have theirs from the other.
    for (const membership of this.#membershipsOf(key)) {
      this.#putInVain(
        membership.filter((version) => roleFor(key, version) > None && this.#isOpen(version)),
      );
    }
    const role = this.#roleOf(key);
    if (role > None) this.#leaders.set(key, role);
    this.#open.delete(key);
  }

  #roleOf(key: string): GroupMemberRole {
    const roles = this.#membershipsOf(key).map((one) => roleFor(key, this.#latestIn(one)));
    return Math.max(None, ...roles) as GroupMemberRole;
  }

  #latestIn(membership: Membership): MembershipVersion | undefined {
    return validVersions(membership, this.#leaders).findLast(isByOther);
  }

  #membershipsOf(key: string): Membership[] {
    return [...(this.#membershipsByKey.get(key) ?? [])];
  }

  #isOpen(version: MembershipVersion): boolean {
    const isInVain = this.#inVain.has(nameOf(version));
    return isByOther(version) && this.#open.has(version.signingKey) && !isInVain;
  }

  #putInVain(versions: readonly MembershipVersion[]): void {
    for (const version of versions) this.#inVain.add(nameOf(version));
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
  roles: Roles,
): ReadonlyMap<string, number> {
  const founder = new Map([[founderKey, 0]]);
  return followGrants(founder, memberships, ({ decision, role, signingKey }, time, known) => {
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
