import { GroupMemberRole, mayGrant } from '../../system/levels';
import { isEndOfInvite, isOver } from '../groups/membership';
import type { SignedMembership } from '../groups/signed-membership';

/** One signed version of a membership: the role that somebody has given a member. */
export interface MembershipVersion extends Omit<SignedMembership, 'grantedKey'> {
  /** The member's key now, for which the role counts. */
  readonly key: string | undefined;
}

/** All versions of one member's membership, in the order of `compareDecisions`. */
export type Membership = readonly MembershipVersion[];

/** The role on which somebody decides about others, by their key. */
export interface Roles extends ReadonlyMap<string, GroupMemberRole> {
  /** Versions that are not valid, though their signers have the right to them: see `leadersOf`. */
  readonly inVain?: ReadonlySet<string>;
}

/** What makes somebody an Admin, or more. */
export interface LeaderGrant extends MembershipVersion {
  readonly key: string;
}

/** What a member has after some of the versions. */
interface Held {
  /** The member's role after those versions. Whoever signs the next one needs at least as much. */
  readonly role: GroupMemberRole;
  /** The key for which others have let the member in. */
  readonly memberKey?: string | undefined;
}

const { Admin, Founder, None } = GroupMemberRole;

/**
 * The versions whose signer had the right to them: an Admin at least, and below neither the role that
 * the member gets nor the one they had. The last of them stands. The ends of invites come first, and stand if there is
 * nothing else.
 */
export function validVersions<Signed extends MembershipVersion>(
  membership: readonly Signed[],
  roles: Roles,
): Signed[] {
  const ends = membership.filter(
    (version) => isEndOfInvite(version) && mayDecide(version, None, roles),
  );
  const valid: Signed[] = [];
  let held: Held = { role: None };
  for (const version of membership) {
    if (!isValid(version, held, roles) || isEnded(version, ends, roles)) continue;
    valid.push(version);
    held = { role: version.role, memberKey: isOver(version) ? held.memberKey : version.key };
  }
  return [...ends, ...valid];
}

function isValid(version: MembershipVersion, { role, memberKey }: Held, roles: Roles): boolean {
  if (isEndOfInvite(version) || !isForMembersKey(version, memberKey)) return false;
  // Whether a member's own version is valid must not follow from that version.
  const isOwn = version.signingKey === memberKey;
  const signerRole = isOwn ? role : (roles.get(version.signingKey) ?? None);
  const granted = version.decision.leftAs ?? version.role;
  return signerRole >= role && mayDecide(version, granted, roles, signerRole);
}

/** Whether the invite by which it was given was ended by somebody who could have given as much. */
function isEnded(
  { decision: { inviteId }, role }: MembershipVersion,
  ends: Membership,
  roles: Roles,
): boolean {
  if (inviteId === undefined) return false;
  return ends.some((end) => end.decision.inviteId === inviteId && mayDecide(end, role, roles));
}

function mayDecide(
  version: MembershipVersion,
  granted: GroupMemberRole,
  roles: Roles,
  signerRole = roles.get(version.signingKey) ?? None,
): boolean {
  return mayGrant(signerRole, granted) && !roles.inVain?.has(nameOf(version));
}

/**
 * Whether the version names the right key for the member. Whoever signs can name any, and so give themselves a role
 * that hides their removal, pass off a removal as the member's own farewell, or go on under the member's name. Only an
 * invite may name a new key: all else goes by the one that others had let the member in under.
 */
function isForMembersKey(version: MembershipVersion, memberKey: string | undefined): boolean {
  const { decision, key, role, signingKey } = version;
  const isOwn = signingKey === memberKey;
  const isForSigner = signingKey === key;
  if (isOver(version)) return !isForSigner || isOwn;
  if (decision.change > 0 && memberKey !== undefined && key !== memberKey) return false;
  return (!isOwn && !isForSigner) || role === Founder;
}

/** Names a version by all that tells it from others: whoever signs can give two versions one date, and one key. */
export function nameOf({ userId, role, signedAt, signingKey }: MembershipVersion): string {
  return `${signingKey} ${signedAt} ${userId} ${role}`;
}

export function isByOther({ key, signingKey }: MembershipVersion): boolean {
  return key !== signingKey;
}

export function makesLeader(version: MembershipVersion): version is LeaderGrant {
  return version.key !== undefined && version.role >= Admin && !version.deleted;
}
