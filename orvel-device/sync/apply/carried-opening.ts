import { signedByKey } from '../../../sdk/crypto/signatures';
import { authorityOf } from '../../../sdk/data/authority/authority';
import { type Group, Groups, groupsTableName } from '../../../sdk/data/groups/groups';
import { type GroupMember, membershipOf } from '../../../sdk/data/groups/members';
import { hasLeft } from '../../../sdk/data/groups/membership';
import { opened, openingBeside, openingsAmong } from '../../../sdk/data/groups/public-role';
import { isSignedByUser } from '../../../sdk/data/users/signing';
import { UNASKED } from '../../../sdk/orm/unasked';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { textToValue } from '../../store/change';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';

const VERSIONS = `SELECT appliedAt, value FROM ChangeTrackingV2
  WHERE tableName = '${groupsTableName}' AND recordId = ? AND value IS NOT NULL ORDER BY appliedAt`;

/**
 * Whoever changes the name of a group that is open to strangers signs for that too. The Admin who had opened it may
 * have been removed by then, of which this device had yet to hear, and would read on as a stranger. So once it does hear,
 * it leaves the group only as far open as others had.
 */
export async function takeBackCarriedOpening({ dataContext, store }: SyncContext): Promise<void> {
  const { groupId } = store;
  const { userContext } = dataContext;
  // To ask for its rows would open a group again that the user has just removed.
  if (!groupId || userContext.groupDataContexts.get(groupId) !== dataContext) return;
  const groups = Groups(dataContext);
  const stored = await groups.get(groupId);
  if (!stored?.publicRole) return;
  const me = await userContext.getMe();
  const versions = store.db
    .allSync<{ appliedAt: number; value: string }>(VERSIONS, [groupId])
    .map(({ appliedAt, value }) => ({ appliedAt, row: textToValue(value) as Group }));
  const decisions = openingsAmong(versions.map(({ row }) => row));
  const opening = decisions.at(-1);
  const carried = versions.find(({ row }) => row.signature === stored.signature);
  if (!opening || !carried || isSignedByUser(opening, me) || !isSignedByUser(stored, me)) return;

  const known = await MembershipVersions.of(store);
  const authority = await authorityOf(dataContext);
  const { roles, signersByKey } = authority;
  const openersKey = signedByKey(opening) ?? '';
  const openers = [...(known.userIdsByKey.get(openersKey) ?? [])];
  const held = [signersByKey.get(openersKey)?.signerRole, ...openers.map((id) => roles.get(id))];
  if (held.some((role = GroupMemberRole.None) => role >= GroupMemberRole.Admin)) return;
  const isHeardSince = ({ groupMemberId, signedAt }: GroupMember) =>
    known
      .ofRecord(groupMemberId)
      .some(
        (word) =>
          word.signedAt === signedAt &&
          store.log.signedRowCameAt(word.changeId) > carried.appliedAt,
      );
  for (const userId of openers) {
    const opener = await membershipOf(dataContext, userId);
    if (!opener || hasLeft(opener) || !isHeardSince(opener)) continue;
    const isTheirs = (version: Group) => signedByKey(version) === openersKey;
    const byOthers = openingBeside(isTheirs, decisions, authority);
    await groups.signAndSave(opened(stored, byOthers), UNASKED);
    return;
  }
}
