import { GroupMemberRole, mayGrant } from '../../system/levels';
import { isEndOfInvite, isOver } from '../groups/membership';
import type { Version } from '../groups/versions';

/** One signed version of a membership: the role that somebody has given a member. */
export interface MembershipVersion extends Version {
  readonly userId: string;
  /** The member's key, for which the role counts. */
  readonly key: string | undefined;
}

/** All versions of one member's membership, in the order of `compareDecisions`. */
export type Membership = readonly MembershipVersion[];

/** By key, the role on which somebody has a say in the memberships of others. */
export interface Roles extends ReadonlyMap<string, GroupMemberRole> {
  /** What counts for nothing, though its signer has a say: see `leadersOf` in leaders.ts. */
  readonly inVain?: ReadonlySet<string>;
}

/** What makes somebody an Admin, or more. */
export interface Grant extends MembershipVersion {
  readonly key: string;
}

/** How things stand with a member after some of what was signed. */
export interface Outcome {
  /** Whoever signs next needs as much. */
  readonly role: GroupMemberRole;
  /** The one under which others had let the member in. */
  readonly memberKey?: string | undefined;
  /** Each by which they may be an Admin then, or more, and nothing if they may be none. */
  readonly grants: Set<Grant | undefined>;
}

const { Admin, Founder, None } = GroupMemberRole;
const UNKNOWN: Outcome = { role: None, grants: new Set([undefined]) };

/**
 * The versions whose signer had the right to them: an Admin at least, and below neither the role that
 * the member gets nor the one they had. The last of them stands. The ends of invites come first, and stand if nothing else
 * was said.
 */
export function validVersions<Version extends MembershipVersion>(
  membership: readonly Version[],
  roles: Roles,
): Version[] {
  const ends = membership.filter(isEndOfInvite);
  const counted: Version[] = [];
  let standing = UNKNOWN;
  for (const version of membership) {
    if (!counts(version, standing, roles) || isEnded(version, ends, roles)) continue;
    counted.push(version);
    standing = outcomeAfter(version, standing);
  }
  return [...ends.filter((end) => mayDecide(end, None, roles)), ...counted];
}

/** All ways in which a membership can turn out, as long as it is open who of its signers has a say. */
export function possibleOutcomes(membership: Membership, sure: Roles, possible: Roles): Outcome[] {
  const ends = membership.filter(isEndOfInvite);
  const signers = new Set(membership.map(({ signingKey }) => signingKey));
  const standings = new Map([['', UNKNOWN]]);
  for (const version of membership) {
    if (isEnded(version, ends, sure)) continue;
    const mayBeEnded = isEnded(version, ends, possible);
    const added: Outcome[] = [];
    for (const [name, standing] of standings) {
      if (!counts(version, standing, possible)) continue;
      if (!mayBeEnded && counts(version, standing, sure)) standings.delete(name);
      added.push(outcomeAfter(version, standing));
    }
    for (const { role, memberKey, grants } of added) {
      const name = `${role} ${signers.has(memberKey ?? '') ? memberKey : ''}`;
      const same = standings.get(name);
      if (same) for (const one of grants) same.grants.add(one);
      else standings.set(name, { role, memberKey, grants: new Set(grants) });
    }
  }
  return [...standings.values()];
}

function counts(version: MembershipVersion, standing: Outcome, roles: Roles): boolean {
  const { role, memberKey } = standing;
  if (isEndOfInvite(version) || !isForMembersKey(version, memberKey)) return false;
  // Whether somebody's word on themselves counts must not follow from that word.
  const isOwn = version.signingKey === memberKey;
  const signerRole = isOwn ? role : (roles.get(version.signingKey) ?? None);
  return signerRole >= role && mayDecide(version, version.role, roles, signerRole);
}

/** Whether the invite on which it is said has come to nothing, by the word of somebody who could have given as much. */
function isEnded(
  { decision: { inviteId }, role }: MembershipVersion,
  ends: Membership,
  roles: Roles,
): boolean {
  if (inviteId === undefined) return false;
  return ends.some((end) => end.decision.inviteId === inviteId && mayDecide(end, role, roles));
}

function mayDecide(
  word: MembershipVersion,
  granted: GroupMemberRole,
  roles: Roles,
  signerRole = roles.get(word.signingKey) ?? None,
): boolean {
  return mayGrant(signerRole, granted) && !roles.inVain?.has(nameOf(word));
}

function outcomeAfter(version: MembershipVersion, { memberKey, grants }: Outcome): Outcome {
  return {
    role: version.role,
    memberKey: isOver(version) ? memberKey : version.key,
    // Somebody's own farewell does not end what they had decided before it.
    grants: isByOther(version) ? new Set([makesLeader(version) ? version : undefined]) : grants,
  };
}

/**
 * Whose word it is shows by the key that others had let the member in under, and only an invite names that. Whoever signs can
 * name any, and so give themselves a role that hides their removal, pass off a removal as the member's own farewell, or go on
 * under the member's name.
 */
function isForMembersKey(version: MembershipVersion, memberKey: string | undefined): boolean {
  const { decision, key, role, signingKey } = version;
  const isOwn = signingKey === memberKey;
  const isForSigner = signingKey === key;
  if (isOver(version)) return !isForSigner || isOwn;
  if (decision.change > 0 && memberKey !== undefined && key !== memberKey) return false;
  return (!isOwn && !isForSigner) || role === Founder;
}

/** Whoever signs can give two words one date, and one key. */
export function nameOf({ userId, role, signedAt, signingKey }: MembershipVersion): string {
  return `${signingKey} ${signedAt} ${userId} ${role}`;
}

export function isByOther({ key, signingKey }: MembershipVersion): boolean {
  return key !== signingKey;
}

export function makesLeader(version: MembershipVersion): version is Grant {
  return version.key !== undefined && version.role >= Admin && !version.deleted;
}
