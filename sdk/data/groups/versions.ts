import { isRemoval, roleGivenBy } from './membership';
import type { GroupMember, SignedMembership } from './signed-membership';

type Version = Omit<SignedMembership, 'grantedKey'>;

/**
 * The order of one member's versions, the same on every device: the last valid one stands. Of two roles given apart that is
 * the lower. Those who sign one decision say the same.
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

/** What a version decides on: an invite, the role that this has come to, or a removal. The signer's next one on that replaces it. */
export function subjectOf(version: Pick<GroupMember, 'decision' | 'deleted' | 'role'>): string {
  const { inviteId = 'no invite', change = 0 } = version.decision ?? {};
  if (isRemoval(version)) return 'removal';
  return change > 0 ? `role by ${inviteId}` : inviteId;
}

/** The latest version of each signer on each subject, as a store keeps them, in the order in which they count. */
export function latestVersions<Signed extends Version>(versions: readonly Signed[]): Signed[] {
  const latestBySubject = new Map<string, Signed>();
  for (const version of versions) {
    const subject = `${version.signingKey} ${subjectOf(version)}`;
    const rival = latestBySubject.get(subject);
    if (!rival || rival.signedAt <= version.signedAt) latestBySubject.set(subject, version);
  }
  return [...latestBySubject.values()].sort(compareDecisions);
}
