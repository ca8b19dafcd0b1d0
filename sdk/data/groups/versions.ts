import { isRemoval, roleGivenBy } from './membership';
import type { Decision, GroupMember } from './signed-membership';

/** One signed version of a membership, with the key that has signed it. */
export interface Version extends Pick<GroupMember, 'deleted' | 'role'> {
  readonly signedAt: number;
  readonly signingKey: string;
  readonly decision: Decision;
}

/**
 * The last of them that counts stands. Of two roles given apart that is the lower. Those who sign one decision say the same,
 * and are in one order on every device.
 */
export function compareDecisions(a: Version, b: Version): number {
  return (
    a.decision.at - b.decision.at ||
    a.decision.change - b.decision.change ||
    roleGivenBy(b) - roleGivenBy(a) ||
    a.signedAt - b.signedAt ||
    (a.signingKey < b.signingKey ? -1 : 1)
  );
}

/** On what it is said: an invite, the role that this has come to, or a removal. */
export function subjectOf(version: Pick<GroupMember, 'decision' | 'deleted' | 'role'>): string {
  const { inviteId = 'no invite', change = 0 } = version.decision ?? {};
  if (isRemoval(version)) return 'removal';
  return change > 0 ? `role by ${inviteId}` : inviteId;
}

/** Of what each has said on each thing, only the last, as in a store. */
export function latestVersions<Signed extends Version>(versions: readonly Signed[]): Signed[] {
  const latestBySubject = new Map<string, Signed>();
  for (const version of versions) {
    const subject = `${version.signingKey} ${subjectOf(version)}`;
    const rival = latestBySubject.get(subject);
    if (!rival || rival.signedAt <= version.signedAt) latestBySubject.set(subject, version);
  }
  return [...latestBySubject.values()].sort(compareDecisions);
}
