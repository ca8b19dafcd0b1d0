import { authorityOf } from '../../../sdk/data/authority/authority';
import { chainOfGrants } from '../../../sdk/data/authority/grant-chain';
import { WHOLE_ROW_PATH } from '../../../sdk/data/changes/change-record';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { valueToText } from '../../../sdk/orm/sql/values';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { type Change, makeChange } from '../../store/change';
import { MEMBERS_TABLE, USERS_TABLE } from '../../store/table-kinds';
import { MembershipVersions } from '../apply/membership-versions';
import type { SyncContext } from '../context';
import { takeGrants } from '../repair/lost-grants';
import { requestSchemas } from './protocol';
import type { RemoteStore } from './remote-store';

/** Each costs a signature check, and whoever shows them may have made them up. */
const MAX_SHOWN = 50;

/**
 * On what the user's role rests: their own grant, that of whoever signed it, and so on up to the founder. They may
 * be the only one who has it, if the Admin who let them in has gone away since, so they show it to every member who
 * takes them for a stranger.
 */
export async function grantsToShow({ dataContext, store }: SyncContext): Promise<Change[]> {
  const { dataContextId: groupId, userContext } = dataContext;
  const { userId } = userContext;
  const authority = await authorityOf(dataContext);
  const granters = { role: { $gte: GroupMemberRole.Admin } };
  const members = await GroupMembers(dataContext).list({ groupId, $or: [{ userId }, granters] });
  const membersByUserId = new Map(members.map((member) => [member.userId, member]));
  const shown: Change[] = [];
  for (const id of chainOfGrants(userId, membersByUserId, authority)) {
    // What they signed under a later key counts only with the hand-over in their profile.
    const isRekeyed = authority.users.get(id)?.keySuccession?.length;
    if (isRekeyed) shown.push(...store.log.liveChangesOf(USERS_TABLE, id).active);
    const member = membersByUserId.get(id);
    if (!member) continue;
    // Made from the row: what came with an invite was never recorded as a change.
    const { groupMemberId: recordId, signedAt: createdAt = 0 } = member;
    const row = { tableName: MEMBERS_TABLE, recordId, value: valueToText(member), createdAt };
    shown.push(makeChange({ ...row, op: 'set', path: WHOLE_ROW_PATH }, createdAt, null));
  }
  return shown.slice(0, MAX_SHOWN);
}

/**
 * From somebody of whom this group has never heard. The grants count by their signatures. We ask no stranger for
 * them: whoever has only seen a group's id, in a link, say, would learn from that who is in it.
 */
export async function takeShownGrants(
  context: SyncContext,
  remote: RemoteStore,
  request: unknown,
): Promise<void> {
  const shown = requestSchemas.shownGrants.safeParse(request).data?.grants ?? [];
  if (shown.length === 0 || shown.length > MAX_SHOWN || !context.dataContext.groupId) return;
  const { byUserId } = await MembershipVersions.of(context.store);
  // What we know of them may have ended since.
  if (byUserId.get(remote.peer.userId)?.length) return;
  const offered = remote.parse(shown).filter(({ valueBytes }) => !valueBytes);
  await takeGrants(context, await remote.complete(offered, { isSigned: true }));
}
