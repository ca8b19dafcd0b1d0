import { GroupMemberRole } from '../../system/levels';

/** What matters of one signed version of a membership row. */
export interface MembershipVersion {
  readonly role: GroupMemberRole;
  readonly signedAt: number;
  /** The key that signed it. */
  readonly signingKey: string;
  /** The member's key, for which the role counts. */
  readonly key: string | undefined;
}

const { Admin, Founder, None } = GroupMemberRole;

/**
 * The versions of each membership that count; the last of them stands. That follows from all of them
 * together, in whatever order they came. `members` holds those of one member each, earliest first.
 *
 * Those in charge are heard in turn: the highest role first, then whoever has been in charge for
 * longest. So of people who have removed each other, that one stays.
 */
export function countedMemberships<Version extends MembershipVersion>(
  founderKey = '',
  members: readonly (readonly Version[])[],
): Version[][] {
  const heard = new Map([[founderKey, Founder as GroupMemberRole]]);
  /** Who comes back, since whoever had lowered them has no say, is not lowered again. */
  const settled = new Set([founderKey]);
  const contenders = members.filter((versions) => versions.some(({ role }) => role >= Admin));
  for (;;) {
    const leaders = contenders
      .flatMap((versions) => leaderIn(countedOf(versions, heard)))
      .sort(compareLeaders);
    // Where two people show the same key, the higher role counts.
    const roles = new Map(leaders.toReversed().map(({ key, role }) => [key, role]));
    const lowered = [...heard.keys()].find(
      (key) => !settled.has(key) && (roles.get(key) ?? None) < heard.get(key)!,
    );
    const next = lowered ?? leaders.find(({ key, role }) => role > (heard.get(key) ?? None))?.key;
    if (next === undefined) return members.map((versions) => countedOf(versions, heard));
    if (lowered === undefined && heard.has(next)) settled.add(next);
    heard.set(next, roles.get(next) ?? None);
  }
}

function countedOf<Version extends MembershipVersion>(
  versions: readonly Version[],
  roles: ReadonlyMap<string, GroupMemberRole>,
): Version[] {
  const counted: Version[] = [];
  for (const version of versions) {
    const needed = Math.max(Admin, version.role, counted.at(-1)?.role ?? None);
    if ((roles.get(version.signingKey) ?? None) >= needed) counted.push(version);
  }
  return counted;
}

interface Leader {
  readonly key: string;
  readonly role: GroupMemberRole;
  readonly since: number;
}

/** What somebody decided before their own farewell still holds. */
function leaderIn(versions: readonly MembershipVersion[]): Leader[] {
  const byOthers = versions.filter(({ key, signingKey }) => key !== signingKey);
  const { key, role = None } = byOthers.at(-1) ?? {};
  const since = byOthers.find((version) => version.role >= Admin)?.signedAt ?? 0;
  return key !== undefined && role >= Admin ? [{ key, role, since }] : [];
}

function compareLeaders(a: Leader, b: Leader): number {
  return b.role - a.role || a.since - b.since || (a.key < b.key ? -1 : 1);
}
