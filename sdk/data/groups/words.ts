import { isRemoval, roleGivenBy } from './membership';
import type { Decision, GroupMember } from './signed-membership';

/** One signed version of a membership, with the key that has signed it. */
export interface Word extends Pick<GroupMember, 'deleted' | 'role'> {
  readonly signedAt: number;
  readonly signingKey: string;
  readonly decision: Decision;
}

/**
 * The last of them that counts stands. Of two roles given apart that is the lower. Those who sign one decision say the same,
 * and are in one order on every device.
 */
export function compareWords(a: Word, b: Word): number {
  return (
    a.decision.at - b.decision.at ||
    a.decision.change - b.decision.change ||
    roleGivenBy(b) - roleGivenBy(a) ||
    a.signedAt - b.signedAt ||
    (a.signingKey < b.signingKey ? -1 : 1)
  );
}

/** On what it is said: an invite, the role that this has come to, or a removal. */
export function thingOf(word: Pick<GroupMember, 'decision' | 'deleted' | 'role'>): string {
  const { inviteId = 'no invite', change = 0 } = word.decision ?? {};
  if (isRemoval(word)) return 'removal';
  return change > 0 ? `role by ${inviteId}` : inviteId;
}

/** Of what each has said on each thing, only the last, as in a store. */
export function latestOfEach<Version extends Word>(versions: readonly Version[]): Version[] {
  const latestByThing = new Map<string, Version>();
  for (const version of versions) {
    const thing = `${version.signingKey} ${thingOf(version)}`;
    const rival = latestByThing.get(thing);
    if (!rival || rival.signedAt <= version.signedAt) latestByThing.set(thing, version);
  }
  return [...latestByThing.values()].sort(compareWords);
}
