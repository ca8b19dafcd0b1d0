import { GroupMemberRole, mayGrant } from '../../system/levels';
import { deepEqual } from '../../util/deep-equal';
import { groupBy } from '../../util/group-by';
import { PriorityQueue } from '../../util/priority-queue';

/** One signed version of a membership: the role that somebody has given a member. */
export interface MembershipVersion {
  readonly role: GroupMemberRole;
  readonly signedAt: number;
  /** The key that signed it. */
  readonly signingKey: string;
  /** The member's key, for which the role counts. */
  readonly key: string | undefined;
  /** Nobody leads by it, whatever role it names. */
  readonly deleted?: boolean;
}

/** All versions of one member's membership, earliest first. */
type Membership = readonly MembershipVersion[];

/** By key, the role on which somebody has a say in the memberships of others. */
export interface Roles extends ReadonlyMap<string, GroupMemberRole> {
  /** What counts for nothing, though its signer has a say: see `Review`. */
  readonly inVain?: ReadonlySet<string>;
}

/** Somebody who has been heard, and how many were heard before them. */
interface Heard {
  readonly key: string;
  readonly place: number;
}

/** A member from Admin upwards. */
interface Leader {
  readonly key: string;
  readonly role: GroupMemberRole;
  /** When they were first given such a role. */
  readonly since: number;
  /** What they have it by now. */
  readonly grant: MembershipVersion;
}

/** Somebody who was heard, and the word by which they lead no more. Without one, what they had it by has fallen. */
type Overruled = [key: string, word?: MembershipVersion];

/** What keeps a hearing from being the last. */
interface Review {
  /**
   * Words that go in a circle, and so count for nothing: whoever is in on somebody's word, however many steps away, has no
   * say about them. Otherwise none of these would be in the group, and yet decide on.
   */
  readonly circular: readonly MembershipVersion[];
  /** By somebody who does not rest on them. Next time, they are not heard. */
  readonly overruled: readonly Overruled[];
  /** They were not heard, and lead after all: their removal rests on what they say, which is a circle, too. */
  readonly restored: readonly Overruled[];
}

const { Admin, Founder, None } = GroupMemberRole;
const MAX_ROUNDS = 50;

/**
 * Who is in charge of a group. That follows from all memberships together, in whatever order they
 * came. Those in which nobody is made an Admin make no difference, so they may be left out.
 *
 * Leaders are heard one by one: the highest role first, then whoever has led for longest. Once heard,
 * what they signed counts, and may make or unmake other leaders. So of people who have removed each
 * other, the one who has led for longest stays.
 */
export function leadersOf(founderKey = '', memberships: readonly Membership[]): Roles {
  const inVain = new Set<string>();
  const silenced = new Map<string, MembershipVersion | undefined>();
  for (let round = 1; ; round++) {
    const hearing = new Hearing(founderKey, memberships, inVain, silenced);
    for (let key = hearing.next(); key !== undefined; key = hearing.next()) {
      hearing.hear(key, hearing.roleOf(key));
    }
    if (round === MAX_ROUNDS) return hearing.outcome();
    const { circular, overruled, restored } = hearing.review();
    if (circular.length + overruled.length + restored.length === 0) return hearing.outcome();
    for (const word of [...circular, ...restored.flatMap(([, word]) => word ?? [])]) {
      inVain.add(nameOf(word));
    }
    for (const [key] of restored) silenced.delete(key);
    for (const [key, word] of overruled) silenced.set(key, word);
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
  let memberKey: string | undefined;
  for (const version of membership) {
    if (passesForAnothers(version, memberKey) || roles.inVain?.has(nameOf(version))) continue;
    const signerRole = roles.get(version.signingKey) ?? None;
    const before = counted.at(-1)?.role ?? None;
    if (!mayGrant(signerRole, version.role) || signerRole < before) continue;
    counted.push(version);
    if (makesMember(version)) memberKey = version.key;
  }
  return counted;
}

/**
 * Whose word it is shows by the key that others had let the member in under. Whoever signs can name any, and so give
 * themselves a role that hides their removal, or pass off a removal as the member's own farewell.
 */
function passesForAnothers(version: MembershipVersion, memberKey: string | undefined): boolean {
  const { key, role, signingKey } = version;
  const isOwn = signingKey === memberKey;
  const isForSigner = signingKey === key;
  if (makesMember(version)) return (isOwn || isForSigner) && role < Founder;
  return isForSigner && !isOwn;
}

function nameOf({ key, signedAt, signingKey }: MembershipVersion): string {
  return `${signingKey} ${signedAt} ${key}`;
}

/** Who leads, going by those who have been heard so far. */
class Hearing {
  readonly #founderKey: string;
  readonly #memberships: readonly Membership[];
  readonly #silenced: ReadonlyMap<string, MembershipVersion | undefined>;
  /** The role on which each was heard. */
  readonly #heard: Map<string, GroupMemberRole> & Roles;
  /** These are not unmade again, or two who each rest on the other's removal would never settle. */
  readonly #settledKeys = new Set<string>();
  readonly #membershipsBySigner = new Map<string, Set<Membership>>();
  readonly #leaderByMembership = new Map<Membership, Leader>();
  /** Two members can show the same key. */
  readonly #leadersByKey = new Map<string, Set<Leader>>();
  /** Whoever may have a word to say, or may have lost it: that shows when their turn comes. */
  readonly #unheard = new PriorityQueue(compareTurns);
  readonly #unmade = new PriorityQueue<Heard>((a, b) => a.place - b.place);
  readonly #placesByKey = new Map<string, number>();

  constructor(
    founderKey: string,
    memberships: readonly Membership[],
    inVain: ReadonlySet<string>,
    silenced: ReadonlyMap<string, MembershipVersion | undefined>,
  ) {
    this.#founderKey = founderKey;
    this.#silenced = silenced;
    // Whoever has signed only others is not heard, and must not be for those that a caller adds.
    this.#memberships = memberships.filter((versions) =>
      versions.some(({ role }) => role >= Admin),
    );
    this.#heard = Object.assign(new Map<string, GroupMemberRole>(), { inVain });
    for (const membership of this.#memberships) {
      for (const { signingKey } of membership) {
        if (silenced.has(signingKey)) continue;
        const signed = this.#membershipsBySigner.get(signingKey) ?? new Set();
        this.#membershipsBySigner.set(signingKey, signed.add(membership));
      }
    }
    this.#settledKeys.add(founderKey);
    this.hear(founderKey, Founder);
  }

  /** Where two members show the same key, the higher role counts. */
  roleOf(key: string): GroupMemberRole {
    let highest: GroupMemberRole = None;
    for (const { role } of this.#leadersByKey.get(key) ?? []) if (role > highest) highest = role;
    return highest;
  }

  hear(key: string, role: GroupMemberRole): void {
    const before = this.#heard.get(key);
    if (before !== undefined && role > before) this.#settledKeys.add(key);
    this.#heard.set(key, role);
    if (before === undefined) this.#placesByKey.set(key, this.#placesByKey.size);
    const alteredKeys = new Set<string>();
    for (const membership of this.#membershipsBySigner.get(key) ?? []) {
      const former = this.#judge(membership);
      if (former) alteredKeys.add(former.key);
    }
    for (const altered of alteredKeys) {
      const place = this.#placesByKey.get(altered);
      if (place !== undefined && this.#isUnmade(altered)) this.#unmade.add({ key: altered, place });
    }
  }

  /** Whoever has lost the role on which they were heard comes first, and then the others in turn. */
  next(): string | undefined {
    for (let entry = this.#unmade.take(); entry; entry = this.#unmade.take()) {
      if (this.#isUnmade(entry.key)) return entry.key;
    }
    for (let leader = this.#unheard.take(); leader; leader = this.#unheard.take()) {
      const isInForce = this.#leadersByKey.get(leader.key)?.has(leader);
      if (isInForce && leader.role > (this.#heard.get(leader.key) ?? None)) return leader.key;
    }
    return undefined;
  }

  outcome(): Roles {
    const { inVain } = this.#heard;
    const roles = [...this.#leadersByKey.keys()].map((key) => [key, this.roleOf(key)] as const);
    return Object.assign(new Map([...roles.filter(([, role]) => role > None), ...this.#heard]), {
      inVain,
    });
  }

  review(): Review {
    const roots = rootsOf([...this.#leaderByMembership.values()]);
    const overruled: Overruled[] = [];
    const circular: MembershipVersion[] = [];
    const mutual: MembershipVersion[] = [];
    const removedKeys = new Set([this.#founderKey]);
    for (const membership of this.#memberships) {
      const counted = countedVersions(membership, this.#heard).filter(isByOther);
      const latest = counted.at(-1);
      const key = counted.findLast(makesLeader)?.key;
      if (!latest || key === undefined) continue;
      const isOfThoseBelow = (word: MembershipVersion) =>
        isByOther(word) && roots.get(word.signingKey) === key;
      if (makesLeader(latest)) {
        if (roots.get(key) === key) mutual.push(...membership.filter(isOfThoseBelow));
      } else if (this.roleOf(key) < (this.#heard.get(key) ?? None)) {
        removedKeys.add(key);
        if (isOfThoseBelow(latest)) circular.push(...membership.filter(isOfThoseBelow));
        else overruled.push([key, latest]);
      }
    }
    for (const [key, role] of this.#heard) {
      const hasFallen = role > None && this.roleOf(key) === None && !removedKeys.has(key);
      if (hasFallen) overruled.push([key]);
    }
    const restored = [...this.#silenced].filter(([key]) => this.roleOf(key) > None);
    const isSettled = circular.length + overruled.length + restored.length === 0;
    return { circular: isSettled ? mutual : circular, overruled, restored };
  }

  /** Answers the leader that it made before, if that has changed. */
  #judge(membership: Membership): Leader | undefined {
    const before = this.#leaderByMembership.get(membership);
    const leader = leaderIn(countedVersions(membership, this.#heard));
    if (deepEqual(leader, before)) return undefined;
    if (before) {
      this.#leaderByMembership.delete(membership);
      this.#leadersByKey.get(before.key)?.delete(before);
    }
    if (leader) {
      this.#leaderByMembership.set(membership, leader);
      const leaders = this.#leadersByKey.get(leader.key) ?? new Set();
      this.#leadersByKey.set(leader.key, leaders.add(leader));
      // Whoever has signed for no leader need not be heard.
      if (this.#membershipsBySigner.has(leader.key)) this.#unheard.add(leader);
    }
    return before;
  }

  #isUnmade(key: string): boolean {
    return this.roleOf(key) < (this.#heard.get(key) ?? None) && !this.#settledKeys.has(key);
  }
}

/**
 * By key, on whom each leader rests in the end: the founder, somebody who leads no more, or of those who rest on each other
 * whoever has led for longest.
 */
function rootsOf(leaders: readonly Leader[]): ReadonlyMap<string, string> {
  const leadersByKey = new Map(
    leaders.toSorted((a, b) => compareTurns(b, a)).map((leader) => [leader.key, leader]),
  );
  const roots = new Map<string, string>();
  for (const first of leadersByKey.keys()) {
    const chain = new Set<string>();
    let key = first;
    for (let leader = leadersByKey.get(key); leader && !chain.has(key) && !roots.has(key); ) {
      chain.add(key);
      key = leader.grant.signingKey;
      leader = leadersByKey.get(key);
    }
    const keys = [...chain];
    const circle = chain.has(key) ? keys.slice(keys.indexOf(key)) : [];
    const [longest] = circle.flatMap((one) => leadersByKey.get(one) ?? []).sort(compareTurns);
    const root = longest?.key ?? roots.get(key) ?? key;
    for (const one of chain) roots.set(one, root);
  }
  return roots;
}

/** The highest role first, then whoever has led for longest. */
function compareTurns(a: Leader, b: Leader): number {
  return b.role - a.role || a.since - b.since || (a.key < b.key ? -1 : 1);
}

/** Somebody's own farewell does not end what they had decided before it. */
function leaderIn(counted: Membership): Leader | undefined {
  const byOthers = counted.filter(isByOther);
  const latest = byOthers.at(-1);
  const since = byOthers.find(makesLeader)?.signedAt ?? 0;
  if (!latest || latest.key === undefined || !makesLeader(latest)) return undefined;
  return { key: latest.key, role: latest.role, since, grant: latest };
}

function isByOther({ key, signingKey }: MembershipVersion): boolean {
  return key !== signingKey;
}

function makesMember({ deleted, role }: MembershipVersion): boolean {
  return role > None && !deleted;
}

function makesLeader({ deleted, role }: MembershipVersion): boolean {
  return role >= Admin && !deleted;
}
