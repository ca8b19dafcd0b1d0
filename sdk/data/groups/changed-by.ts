import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import { pausingEvery } from '../../util/timers';
import { asCounted } from '../authority/as-counted';
import {
  countedVersions,
  leadersOf,
  type MembershipVersion,
} from '../authority/counted-memberships';
import { followerOf } from '../authority/followers';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import type { GroupMember, MembershipChange } from './members';
import { isOver, isRemoval } from './membership';
import { versionsSourceOf } from './versions-source';

/** A member whose role rests on words that would count no more, or would come to count. */
export interface ChangedMember {
  readonly row: GroupMember;
  /** What they have by the words that count now. Those of an Admin who has left are not in force: see `withoutRolesBy`. */
  readonly before: GroupMemberRole;
  readonly after: GroupMemberRole;
  /** When the last of these words was said. */
  readonly saidAt: number;
}

interface Changes {
  readonly members: readonly ChangedMember[];
  /** Who would lose the say of an Admin, the one whose role changes among them. */
  readonly formerLeaders: readonly string[];
}

const { Admin, None } = GroupMemberRole;
const MEMBERS_IN_A_TURN = 50;

/**
 * What the signed-in user would change for others by that change. Whoever leads follows from all memberships together, and
 * so does this: the words of one person may rest on those of many others.
 */
export async function changesFor(group: DataContext, change: MembershipChange): Promise<Changes> {
  const authority = await followerOf(group).current();
  const { members } = authorityTables(group);
  const { publicKey: signingKey = '' } = (await group.userContext.getMe()) ?? {};
  const groupId = group.dataContextId;
  const rows = await members.list({ groupId });
  const said = (await versionsSourceOf(members)?.getLatestVersions()) ?? rows;
  const ofGroup = said.filter((version) => version.groupId === groupId); // anybody can send rows of another
  const versionsByUserId = groupBy(ofGroup, ({ userId }) => userId);
  const versionsByRow = new Map<GroupMember, MembershipVersion[]>();
  const pause = pausingEvery(MEMBERS_IN_A_TURN);
  for (const row of rows) {
    await pause();
    versionsByRow.set(row, versionsOfMember(versionsByUserId.get(row.userId) ?? [], authority));
  }
  const changed = new Map(versionsByRow);
  for (const [row, versions] of versionsByRow) {
    if (row.userId !== change.userId) continue;
    const key = versions.at(-1)?.key;
    const signedAt = Math.max(Date.now(), ...versions.map((version) => version.signedAt + 1));
    changed.set(row, [...versions, { ...change, key, signedAt, signingKey }]);
  }
  const leaders = leadersOf(authority.founderKey, [...versionsByRow.values()]);
  const laterLeaders = leadersOf(authority.founderKey, [...changed.values()]);
  const untouchedIds = [change.userId, group.userContext.userId]; // nobody signs for themselves
  const changedMembers = [...versionsByRow].flatMap(([row, versions]) => {
    const counted = countedVersions(versions, leaders);
    const before = counted.at(-1);
    const left = countedVersions(versions, laterLeaders).at(-1);
    if (untouchedIds.includes(row.userId) || before === left) return [];
    // What a removal had ended gives nothing any more, whoever had let them in again.
    const isEnded = counted.some(
      (word) => isRemoval(word) && word.signedAt > (left?.signedAt ?? 0),
    );
    const after = isEnded ? undefined : left;
    const saidAt = Math.max(row.signedAt ?? 0, before?.signedAt ?? 0, after?.signedAt ?? 0);
    return { row, before: roleIn(before), after: roleIn(after), saidAt };
  });
  const isFormer = ([key, role]: [string, GroupMemberRole]) =>
    role >= Admin && (laterLeaders.get(key) ?? None) < Admin;
  const formerLeaders = [...leaders].filter(isFormer).map(([key]) => key);
  return { members: changedMembers, formerLeaders };
}

/** Earliest first. */
function versionsOfMember(
  said: readonly GroupMember[],
  authority: GroupAuthority,
): MembershipVersion[] {
  const signed = said.flatMap((version) => {
    const { deleted, publicKey: grantedKey, role, signedAt = 0, userId } = version;
    const signingKey = signedByKey(version);
    return signingKey ? { deleted, grantedKey, role, signedAt, signingKey, userId } : [];
  });
  return asCounted(
    signed.sort((a, b) => a.signedAt - b.signedAt),
    authority,
  );
}

function roleIn(version: MembershipVersion | undefined): GroupMemberRole {
  return version && !isOver(version) ? version.role : None;
}
