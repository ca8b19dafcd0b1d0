import { authorityOf } from '../../../sdk/data/authority/authority';
import { chainOfGrants } from '../../../sdk/data/authority/grant-chain';
import { validVersions } from '../../../sdk/data/authority/valid-versions';
import { WHOLE_ROW_PATH } from '../../../sdk/data/changes/change-record';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { compareDecisions } from '../../../sdk/data/groups/versions';
import { keySucceeds, replacesKeyOf } from '../../../sdk/data/users/signing';
import { type User, Users } from '../../../sdk/data/users/users';
import { escapeFilterText } from '../../../sdk/orm/query/filter-operands';
import { valueToText } from '../../../sdk/orm/sql/values';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { foldIfPossible } from '../../store/active-set';
import { type Change, makeChange } from '../../store/change';
import { MEMBERS_TABLE, USERS_TABLE } from '../../store/table-kinds';
import {
  MembershipVersions,
  type SignedVersion,
  signedVersionsIn,
} from '../apply/membership-versions';
import { Memberships, membershipAmong } from '../apply/memberships';
import type { SyncContext } from '../context';
import { takeGrants } from '../repair/lost-grants';
import { MAX_PAGE_SIZE, requestSchemas } from './protocol';
import type { RemoteStore } from './remote-store';
import { getChanges } from './serve-changes';

const { None } = GroupMemberRole;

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
 * Lets somebody in of whom this group has never heard, or not under this key, if what they show still counts as far as
 * this device knows. Where it counts no more, answers what ended it: whoever let them in may have lost the right to, and
 * they would go on writing what nobody gets. We ask no stranger for grants: whoever has only seen a group's id, in a
 * link, say, would learn from that who is in it.
 */
export async function judgeShownGrants(
  context: SyncContext,
  remote: RemoteStore,
  request: unknown,
) {
  const { dataContext, store } = context;
  const shown = requestSchemas.shownGrants.safeParse(request).data?.grants ?? [];
  if (shown.length === 0 || shown.length > MAX_SHOWN || !dataContext.groupId) return undefined;
  const { userId, publicKey } = remote.peer;
  const known = await MembershipVersions.of(store);
  const offered = remote.parse(shown).filter(({ valueBytes }) => !valueBytes);
  const changes = await remote.complete(offered, { isSigned: true });
  const profile = profilesIn(changes).find((user) => user.userId === userId);
  const isOwn = ({ userId: id, grantedKey = '' }: SignedVersion) =>
    id === userId && keySucceeds({ ...profile, userId, publicKey }, grantedKey);
  const { authority, leaders } = await Memberships.of(context, []);
  // What we know of somebody may have ended since, and nobody may lower or remove a member in this way. But whoever
  // shows a grant may have been given it after all that we know, as when they had lost their key. Any Writer can
  // have said something of them that does not count.
  const isNews = (grant: SignedVersion) => {
    const versions = membershipAmong(known.byUserId.get(grant.userId) ?? [], authority);
    const valid = validVersions(versions, leaders);
    const isLatest = valid.every((version) => compareDecisions(version, grant) < 0);
    return valid.length === 0 || (isOwn(grant) && isLatest);
  };
  const newcomers = signedVersionsIn(changes, dataContext.groupId).filter(isNews);
  const own = newcomers.find(isOwn);
  if (!own) return undefined;
  const newIds = new Set(newcomers.map(({ changeId }) => changeId));
  const grants = changes.filter(({ changeId }) => newIds.has(changeId));
  await takeGrants(context, [...grants, ...(await newProfilesIn(context, changes, newcomers))]);
  if ((await authorityOf(dataContext)).roles.has(userId)) return undefined;
  const ended = newcomers.filter(
    ({ role, signingKey }) =>
      known.userIdsByKey.has(signingKey) && !mayGrant(leaders.get(signingKey) ?? None, role),
  );
  const granterIds = ended.flatMap(({ signingKey }) => [...known.userIdsByKey.get(signingKey)!]);
  return granterIds.length > 0 ? versionsOn(context, granterIds) : undefined;
}

/** Anybody can show an old profile, which must not replace what its user has written since under the same key. */
async function newProfilesIn(
  { dataContext }: SyncContext,
  changes: readonly Change[],
  grants: readonly SignedVersion[],
): Promise<Change[]> {
  const profiles: Change[] = [];
  for (const change of changes) {
    const [shown] = profilesIn([change]);
    if (!shown) continue;
    const known = await Users(dataContext).get(change.recordId);
    const isNewer =
      !known ||
      replacesKeyOf(shown, known) ||
      grants.some(
        ({ userId, grantedKey = '' }) =>
          userId === shown.userId &&
          keySucceeds(shown, grantedKey) &&
          !keySucceeds(known, grantedKey),
      );
    if (isNewer) profiles.push(change);
  }
  return profiles;
}

function profilesIn(changes: readonly Change[]): User[] {
  const ofUsers = changes.filter(({ tableName }) => tableName === USERS_TABLE);
  return ofUsers.flatMap((change) => (foldIfPossible([change]) as User | undefined) ?? []);
}

/** All versions of these memberships, of those whose members have signed them, and so on. */
export async function versionsOn(context: SyncContext, of: Iterable<string>) {
  const { dataContext, store } = context;
  const versions = await MembershipVersions.of(store);
  const users = Users(dataContext);
  const changeIds: string[] = [];
  const userIds = new Set(of);
  // The set grows while it is walked, by as many users as somebody cares to make up.
  for (const id of userIds) {
    if (changeIds.length >= MAX_PAGE_SIZE) break;
    // What they signed under a later key counts only with the hand-over in their profile.
    if ((await users.get(id))?.keySuccession?.length) {
      const { active } = store.log.liveChangesOf(USERS_TABLE, id);
      changeIds.push(...active.map(({ changeId }) => changeId));
    }
    for (const { changeId, signingKey } of versions.byUserId.get(id) ?? []) {
      changeIds.push(changeId);
      for (const granterId of versions.userIdsByKey.get(signingKey) ?? []) userIds.add(granterId);
      if (versions.userIdsByKey.has(signingKey)) continue;
      const granter = await users.findOne({ publicKey: escapeFilterText(signingKey) });
      if (granter) userIds.add(granter.userId);
    }
  }
  const { changes } = getChanges(context, changeIds);
  return { changes };
}
