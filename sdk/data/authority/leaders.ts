import { GroupMemberRole } from '../../system/levels';
import { numberComponents } from '../../util/components';
import { deepEqual } from '../../util/deep-equal';
import { groupBy } from '../../util/group-by';
import { PriorityQueue } from '../../util/priority-queue';
import {
  type Grant,
  isByOther,
  type Membership,
  type MembershipVersion,
  makesLeader,
  nameOf,
  type Outcome,
  possibleOutcomes,
  type Roles,
  validVersions,
} from './valid-versions';

const { Founder, None } = GroupMemberRole;

/** A member from Admin upwards. */
interface Leader {
  readonly key: string;
  readonly role: GroupMemberRole;
}

interface Placed {
  readonly membership: Membership;
  readonly place: number;
}

/** Somebody who would lead if nothing that is in dispute counted. */
interface Candidate extends Placed {
  readonly leader: Leader;
  readonly since: number;
}

/** What somebody in a dispute has signed against one of the candidates. */
interface Contest {
  readonly candidate: Candidate;
  readonly word: MembershipVersion;
  readonly hosts: ReadonlySet<Candidate>;
}

/** Less than a second. An Admin can make people up by the thousand, who are all at odds. */
const MAX_STEPS = 500_000;

/**
 * Who is in charge of a group. That follows from all memberships together, in whatever order they
 * came. Those in which nobody is made an Admin make no difference, so they may be left out.
 *
 * Whoever was removed by somebody whose own role is not in dispute is out, and all that they signed with them. Of the
 * others, who have removed each other in one way or another, whoever has led for longest stays. What the rest have signed
 * about that one is in vain, even if they turn out to stay, too.
 */
export function leadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  return new Dispute(founderKey, memberships).resolve();
}

/**
 * The highest role that any version gives each leader, whether or not it counts. Nobody else can come
 * to have a say, so what others sign need not be kept.
 */
export function possibleLeadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  return rolesGivenBy(new Map([[founderKey, Founder]]), memberships.flat());
}

/** Who leads a group, between what is sure already and what is still possible. */
class Dispute {
  readonly #founderKey: string;
  readonly #inVain = new Set<string>();
  /** By key, the role that each has however the rest turns out, */
  readonly #sure: Map<string, GroupMemberRole> & Roles;
  /** and the highest that they can come to have. */
  readonly #possible: Map<string, GroupMemberRole> & Roles;
  /** By key, since when each can have led. */
  #beginnings: ReadonlyMap<string, number> = new Map();
  readonly #membershipsBySigner = new Map<string, Set<Membership>>();
  /** Two members can show the same key. */
  readonly #membershipsByKey = new Map<string, Set<Membership>>();
  readonly #standings = new Map<Membership, readonly Outcome[]>();
  /** By key. Whose role depends on that of others comes after these, or they are all in one dispute. */
  #places: ReadonlyMap<string, number> | undefined;
  /** Of these more is known by now about somebody who signed them. */
  readonly #unread = new Set<Membership>();
  readonly #toRead = new PriorityQueue<Placed>((a, b) => a.place - b.place);
  /** Those who would lead if nothing counted but what is sure. */
  readonly #candidates = new PriorityQueue(compareCandidates);
  #steps = 0;

  constructor(founderKey: string, all: readonly Membership[]) {
    const memberships = all.filter((versions) => versions.some(makesLeader));
    const inVain = this.#inVain;
    this.#founderKey = founderKey;
    this.#sure = Object.assign(new Map([[founderKey, Founder]]), { inVain });
    this.#possible = Object.assign(new Map(possibleLeadersOf(founderKey, memberships)), { inVain });
    for (const membership of memberships) {
      this.#noteUnread(membership);
      for (const version of membership) {
        addTo(this.#membershipsBySigner, version.signingKey, membership);
        if (makesLeader(version)) addTo(this.#membershipsByKey, version.key, membership);
      }
    }
  }

  resolve(): Roles {
    this.#settle();
    this.#beginnings = beginningsOf(this.#founderKey, this.#possible, [...this.#standings.keys()]);
    const open = [...this.#possible.keys()].filter((key) => this.#isOpen(key));
    this.#places = numberComponents(
      open,
      (key) => this.#openKeysIn(this.#membershipsBySigner.get(key), membersIn),
      (key) => this.#openKeysIn(this.#membershipsByKey.get(key), signersOf),
    );
    for (const membership of this.#standings.keys()) this.#propose(membership);
    do {
      for (let next = this.#candidates.first; next; next = this.#candidates.first) {
        if (this.#steps > MAX_STEPS) return this.#resolveInTurn();
        if (this.#settle(next.place)) continue;
        const candidates = this.#takeDispute();
        if (this.#decide(candidates)) for (const one of candidates) this.#candidates.add(one);
      }
    } while (this.#settle() || this.#untangle());
    return this.#sure;
  }

  /** Whoever has led for longest stays, whoever is left then, and so on. That looks at each only once or twice. */
  #resolveInTurn(): Roles {
    const memberships = new Set(this.#standings.keys());
    while (memberships.size > 0) {
      for (const membership of memberships) this.#propose(membership);
      memberships.clear();
      for (let next = this.#candidates.take(); next; next = this.#candidates.take()) {
        if (!this.#isUndecided(next)) continue;
        const { leader, membership } = next;
        const counted = new Set<MembershipVersion>(validVersions(membership, this.#sure));
        for (const word of membership) {
          const isOpen = !counted.has(word) && this.#isOpen(word.signingKey);
          if (isOpen && isByOther(word)) this.#inVain.add(nameOf(word));
        }
        this.#sure.set(leader.key, leader.role);
        for (const signed of this.#membershipsBySigner.get(leader.key) ?? [])
          memberships.add(signed);
      }
    }
    return this.#sure;
  }

  /** Finds what follows from what is sure, and from that, and so on. Answers whether there was anything to read. */
  #settle(lastPlace = Number.POSITIVE_INFINITY): boolean {
    if (!this.#hasUnread(lastPlace)) return false;
    while (this.#hasUnread(lastPlace)) {
      const grants = this.#readTo(lastPlace).flatMap((versions) => versions.filter(makesLeader));
      for (const key of new Set(grants.map((grant) => grant.key))) this.#settleRoleOf(key);
      if (!this.#hasUnread(lastPlace)) this.#dropUnfounded();
    }
    return true;
  }

  /** What comes later can wait until all that it depends on is settled, or a feud would have it read again at each step. */
  #hasUnread(lastPlace: number): boolean {
    const { first } = this.#toRead;
    return first !== undefined && first.place <= lastPlace;
  }

  #readTo(lastPlace: number): Membership[] {
    const read: Membership[] = [];
    while (this.#hasUnread(lastPlace)) {
      const { membership } = this.#toRead.take()!;
      this.#unread.delete(membership);
      const standings = possibleOutcomes(membership, this.#sure, this.#possible);
      this.#steps += membership.length * standings.length;
      this.#standings.set(membership, standings);
      if (this.#places) this.#propose(membership);
      read.push(membership);
    }
    return read;
  }

  #noteUnread(membership: Membership): void {
    if (this.#unread.has(membership)) return;
    this.#unread.add(membership);
    const places = membersIn(membership).map((key) => this.#places?.get(key) ?? 0);
    this.#toRead.add({ membership, place: Math.min(...places) });
  }

  /** Those of the first dispute that is left. */
  #takeDispute(): Candidate[] {
    const place = this.#candidates.first?.place;
    const candidates = new Map<Membership, Candidate>();
    while (place !== undefined && this.#candidates.first?.place === place) {
      const candidate = this.#candidates.take()!;
      if (this.#isUndecided(candidate)) candidates.set(candidate.membership, candidate);
      this.#steps += candidate.membership.length;
    }
    return [...candidates.values()];
  }

  /** Whoever would lead by other words by now is in the queue once more. */
  #isUndecided({ leader, membership }: Candidate): boolean {
    const isSettled = leader.role <= (this.#sure.get(leader.key) ?? None);
    const isCurrent = () =>
      deepEqual(this.#leaderIn(validVersions(membership, this.#sure)), leader);
    return !isSettled && isCurrent();
  }

  /** Settles more of a dispute. Answers whether there was anything left. */
  #decide(candidates: readonly Candidate[]): boolean {
    const hostsByKey = new Map<string, ReadonlySet<Candidate>>();
    const candidatesByKey = new Map(candidates.map((one) => [one.leader.key, one]));
    const contests = candidates.flatMap((candidate) =>
      this.#openVersionsOn(candidate).map((word): Contest => {
        const hosts = this.#findHosts(word.signingKey, candidatesByKey, hostsByKey);
        return { candidate, word, hosts };
      }),
    );
    const isByGuest = ({ candidate, hosts }: Contest) => hosts.has(candidate);
    // Whoever was removed by a guest of others could else say afterwards that it was theirs, too.
    const pairs = new Set(
      contests.flatMap(({ candidate, hosts }) =>
        [...hosts].filter((host) => host !== candidate).map((host) => pairOf(host, candidate)),
      ),
    );
    const prevails = (candidate: Candidate, host: Candidate) =>
      compareCandidates(candidate, host) < 0 && pairs.has(pairOf(candidate, host));
    const isOutdone = ({ candidate, hosts }: Contest) =>
      hosts.size > 0 && [...hosts].every((host) => prevails(candidate, host));
    const isOnFirst = ({ candidate }: Contest) => candidate === contests[0]?.candidate;
    for (const isInVain of [isOutdone, isByGuest, isOnFirst]) {
      const inVain = contests.filter(isInVain);
      for (const { candidate, word } of inVain) this.#putInVain([word], candidate.membership);
      if (inVain.length > 0) return true;
    }
    return false;
  }

  /** What would cost them their role, if whoever signed it turns out to have a say. */
  #openVersionsOn({ leader, membership }: Candidate): MembershipVersion[] {
    const counted = new Set<MembershipVersion>(validVersions(membership, this.#sure));
    return membership.filter(
      (word) =>
        isByOther(word) &&
        (!makesLeader(word) || word.role < leader.role || word.key !== leader.key) &&
        !counted.has(word) &&
        this.#isOpen(word.signingKey) &&
        !this.#inVain.has(nameOf(word)),
    );
  }

  /** Of those in the dispute, whoever may have let that one in, perhaps through others: in the end, it is they who speak. */
  #findHosts(
    key: string,
    candidates: ReadonlyMap<string, Candidate>,
    known: Map<string, ReadonlySet<Candidate>>,
  ): ReadonlySet<Candidate> {
    const found = known.get(key);
    if (found) return found;
    const hosts = new Set<Candidate>();
    const keys = new Set([key]);
    // It grows while it is walked.
    for (const one of keys) {
      const candidate = candidates.get(one);
      if (candidate) hosts.add(candidate);
      else for (const { signingKey } of this.#grantsOf(one)) keys.add(signingKey);
    }
    this.#steps += keys.size;
    known.set(key, hosts);
    return hosts;
  }

  /** By any of these they may come to lead. */
  #grantsOf(key: string): Grant[] {
    const memberships = [...(this.#membershipsByKey.get(key) ?? [])];
    const standings = memberships.flatMap((membership) => this.#standings.get(membership) ?? []);
    return standings.flatMap(({ grants }) =>
      [...grants].filter((one) => one?.key === key),
    ) as Grant[];
  }

  /**
   * Two Admins may each have signed for the other's role last, though others had given it to them before. Then that counts,
   * or none of their rows would lead back to the founder. Answers whether there were any.
   */
  #untangle(): boolean {
    const founded = this.#findFounded(new Map([[this.#founderKey, Founder]]));
    const isFounded = (key: string) => founded.get(key) === this.#sure.get(key);
    let hasFound = false;
    for (const [membership, [standing]] of this.#standings) {
      const [latest] = standing?.grants ?? [];
      if (!latest || isFounded(latest.key)) continue;
      const leader = this.#leaderIn(validVersions(membership, founded));
      if (leader?.key !== latest.key || leader.role !== latest.role) continue;
      const unfounded = membership.filter((word) => isByOther(word) && !isFounded(word.signingKey));
      if (this.#putInVain(unfounded, membership)) hasFound = true;
    }
    return hasFound;
  }

  /** Answers whether any of them counted until now. */
  #putInVain(words: readonly MembershipVersion[], membership: Membership): boolean {
    const countBefore = this.#inVain.size;
    for (const word of words) this.#inVain.add(nameOf(word));
    if (this.#inVain.size === countBefore) return false;
    this.#noteUnread(membership);
    return true;
  }

  #isOpen(key: string): boolean {
    return (this.#sure.get(key) ?? None) < (this.#possible.get(key) ?? None);
  }

  #openKeysIn(
    memberships: Iterable<Membership> | undefined,
    keysIn: (membership: Membership) => string[],
  ): string[] {
    return [...(memberships ?? [])].flatMap(keysIn).filter((key) => this.#isOpen(key));
  }

  #propose(membership: Membership): void {
    const leader = this.#leaderIn(validVersions(membership, this.#sure));
    if (!leader || leader.role <= (this.#sure.get(leader.key) ?? None)) return;
    const place = this.#places?.get(leader.key) ?? 0;
    const since = this.#beginnings.get(leader.key) ?? 0;
    this.#candidates.add({ leader, membership, place, since });
  }

  #leaderIn(counted: Membership): Leader | undefined {
    const latest = counted.findLast(isByOther);
    return latest && makesLeader(latest) ? { key: latest.key, role: latest.role } : undefined;
  }

  #settleRoleOf(key: string): void {
    let sure: GroupMemberRole = None;
    let possible: GroupMemberRole = None;
    for (const membership of this.#membershipsByKey.get(key) ?? []) {
      let lowest: GroupMemberRole = Founder;
      for (const grant of this.#standings.get(membership)!.flatMap(({ grants }) => [...grants])) {
        const role = grant?.key === key ? grant.role : None;
        if (role < lowest) lowest = role;
        if (role > possible) possible = role;
      }
      if (lowest > sure) sure = lowest;
    }
    this.#setRoles(key, sure, possible);
  }

  #setRoles(key: string, sure: GroupMemberRole, possible: GroupMemberRole): void {
    if (key === this.#founderKey) return;
    const sureBefore = this.#sure.get(key) ?? None;
    const possibleBefore = this.#possible.get(key) ?? None;
    if (sure === sureBefore && possible >= possibleBefore) return;
    if (sure > None) this.#sure.set(key, sure);
    this.#possible.set(key, Math.min(possible, possibleBefore) as GroupMemberRole);
    for (const membership of this.#membershipsBySigner.get(key) ?? []) this.#noteUnread(membership);
  }

  /** Those who are in on nothing but each other's word would keep others in dispute for ever. */
  #dropUnfounded(): void {
    if (this.#steps > MAX_STEPS) return;
    const founded = this.#findFounded(this.#sure);
    for (const key of this.#possible.keys()) {
      this.#setRoles(key, this.#sure.get(key) ?? None, founded.get(key) ?? None);
    }
  }

  #findFounded(known: Roles): Roles {
    const standings = [...this.#standings.values()].flat();
    const grants = standings.flatMap((standing) => [...standing.grants].filter((one) => !!one));
    this.#steps += grants.length;
    return Object.assign(new Map(rolesGivenBy(known, grants)), { inVain: this.#inVain });
  }
}

/** Whoever has one of these roles, whoever was given one by them, and so on. */
function rolesGivenBy(known: Roles, versions: Membership): Roles {
  const grantsBySigner = groupBy(versions.filter(makesLeader), ({ signingKey }) => signingKey);
  const roles = new Map(known);
  // It grows while it is walked.
  for (const [signingKey, signerRole] of roles) {
    for (const { key, role } of grantsBySigner.get(signingKey) ?? []) {
      if (role > signerRole || role <= (roles.get(key) ?? None)) continue;
      roles.delete(key); // or those whom they raised would not be looked at again
      roles.set(key, role);
    }
  }
  return roles;
}

/** By key, since when somebody has led: nobody for longer than whoever made them an Admin, whatever date that one gave it. */
function beginningsOf(
  founderKey: string,
  possible: Roles,
  memberships: readonly Membership[],
): ReadonlyMap<string, number> {
  const grants = memberships
    .flatMap((membership) => membership.filter(makesLeader))
    .filter(({ role, signingKey }) => role <= (possible.get(signingKey) ?? None));
  const grantsBySigner = groupBy(grants, ({ signingKey }) => signingKey);
  const beginnings = new Map<string, number>();
  const next = new PriorityQueue<[key: string, time: number]>(([, a], [, b]) => a - b);
  next.add([founderKey, 0]);
  for (let first = next.take(); first; first = next.take()) {
    const [leader, time] = first;
    if (beginnings.has(leader)) continue;
    beginnings.set(leader, time);
    for (const { key, decision } of grantsBySigner.get(leader) ?? []) {
      next.add([key, Math.max(time, decision.leaderSince ?? decision.at)]);
    }
  }
  return beginnings;
}

function addTo<Key, Item>(itemsByKey: Map<Key, Set<Item>>, key: Key, item: Item): void {
  itemsByKey.set(key, (itemsByKey.get(key) ?? new Set()).add(item));
}

/** The highest role first, then whoever has led for longest. */
function compareCandidates(a: Candidate, b: Candidate): number {
  return (
    a.place - b.place ||
    b.leader.role - a.leader.role ||
    a.since - b.since ||
    (a.leader.key < b.leader.key ? -1 : 1)
  );
}

function pairOf(contesting: Candidate, contested: Candidate): string {
  return `${contesting.leader.key} ${contested.leader.key}`;
}

function membersIn(membership: Membership): string[] {
  return membership.filter(makesLeader).map(({ key }) => key);
}

function signersOf(membership: Membership): string[] {
  return membership.map(({ signingKey }) => signingKey);
}
