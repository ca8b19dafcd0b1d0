import { GroupMemberRole, mayGrant } from '../../system/levels';
import { endsInviteAlone, isOver } from '../groups/membership';
import { isByLink, isGivenByLink, timeSaid } from '../signing/signed-after';

/** One signed version of a membership: the role that somebody has given a member. */
export interface MembershipVersion {
  readonly userId: string;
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
export interface Standing {
  /** Whoever signs next needs as much. */
  readonly role: GroupMemberRole;
  /** The one under which others had let the member in. */
  readonly memberKey?: string | undefined;
  /** Since when they are in by an open link alone. */
  readonly linkedAt?: number | undefined;
  /** Each by which they may be an Admin then, or more, and nothing if they may be none. */
  readonly grants: Set<Grant | undefined>;
}

const { Admin, Founder, None } = GroupMemberRole;
const UNKNOWN: Standing = { role: None, grants: new Set([undefined]) };

/**
 * The versions whose signer had the right to them: an Admin at least, and below neither the role that
 * the member gets nor the one they had. The last of them stands.
 */
export function countedVersions<Version extends MembershipVersion>(
  membership: readonly Version[],
  roles: Roles,
): Version[] {
  const counted: Version[] = [];
  let standing = UNKNOWN;
  for (const version of membership) {
    if (!counts(version, standing, roles)) continue;
    counted.push(version);
    standing = standingAfter(version, standing);
  }
  return counted;
}

/** All ways in which a membership can turn out, as long as it is open who of its signers has a say. */
export function standingsAfter(membership: Membership, sure: Roles, possible: Roles): Standing[] {
  const signers = new Set(membership.map(({ signingKey }) => signingKey));
  const standings = new Map([['', UNKNOWN]]);
  for (const version of membership) {
    const added: Standing[] = [];
    for (const [name, standing] of standings) {
      if (!counts(version, standing, possible)) continue;
      if (counts(version, standing, sure)) standings.delete(name);
      added.push(standingAfter(version, standing));
    }
    for (const { role, memberKey, linkedAt, grants } of added) {
      const name = `${role} ${linkedAt} ${signers.has(memberKey ?? '') ? memberKey : ''}`;
      const same = standings.get(name);
      if (same) for (const one of grants) same.grants.add(one);
      else standings.set(name, { role, memberKey, linkedAt, grants: new Set(grants) });
    }
  }
  return [...standings.values()];
}

function counts(version: MembershipVersion, standing: Standing, roles: Roles): boolean {
  const { role, memberKey } = standing;
  // Whether somebody's word on themselves counts must not follow from that word.
  const isOwn = version.signingKey === memberKey;
  const signerRole = isOwn ? role : (roles.get(version.signingKey) ?? None);
  const isInVain = (roles.inVain?.size ?? 0) > 0 && roles.inVain?.has(nameOf(version));
  const hasRight = mayGrant(signerRole, version.role) && signerRole >= role;
  return (
    hasRight &&
    !isInVain &&
    !passesForAnothers(version, memberKey) &&
    !leavesToLink(version, standing) &&
    !isLessThanLink(version, standing)
  );
}

/** An invite that comes to nothing ends nothing that a link has given, and nor does an earlier farewell. */
function leavesToLink(version: MembershipVersion, { linkedAt, memberKey }: Standing): boolean {
  if (linkedAt === undefined || !isOver(version) || isByLink(version)) return false;
  const isEarlierFarewell = version.signingKey === memberKey && version.signedAt < linkedAt;
  return isEarlierFarewell || endsInviteAlone(version);
}

/**
 * Whoever uses a second link keeps what the first one gives. An Admin may have left in between, and nothing but their own
 * word, which they can replace, would tell.
 */
function isLessThanLink(version: MembershipVersion, { linkedAt, memberKey, role }: Standing) {
  if (linkedAt === undefined || !isGivenByLink(version) || !makesMember(version)) return false;
  return version.role < role && role < Admin && version.key === memberKey;
}

function standingAfter(version: MembershipVersion, { memberKey, grants }: Standing): Standing {
  return {
    role: version.role,
    memberKey: makesMember(version) ? version.key : memberKey,
    linkedAt: makesMember(version) && isByLink(version) ? timeSaid(version) : undefined,
    // Somebody's own farewell does not end what they had decided before it.
    grants: isByOther(version) ? new Set([makesLeader(version) ? version : undefined]) : grants,
  };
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

/** Whoever signs can give two words one date, and one key. */
export function nameOf({ userId, role, signedAt, signingKey }: MembershipVersion): string {
  return `${signingKey} ${signedAt} ${userId} ${role}`;
}

export function isByOther({ key, signingKey }: MembershipVersion): boolean {
  return key !== signingKey;
}

function makesMember({ deleted, role }: MembershipVersion): boolean {
  return role > None && !deleted;
}

export function makesLeader(version: MembershipVersion): version is Grant {
  return version.key !== undefined && version.role >= Admin && !version.deleted;
}
