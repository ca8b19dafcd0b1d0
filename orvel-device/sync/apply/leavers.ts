import type { Roles } from '../../../sdk/data/authority/valid-versions';
import { keepApprovals } from '../../../sdk/data/groups/approvals';
import { type GroupMember, GroupMembers, membershipOf } from '../../../sdk/data/groups/members';
import { ENDED_MEMBERSHIPS, hasLeft } from '../../../sdk/data/groups/membership';
import { Outlook } from '../../../sdk/data/groups/outlook';
import { takeBackPublicRole } from '../../../sdk/data/groups/public-role';
import { decisionOf } from '../../../sdk/data/groups/signed-membership';
import { GroupMemberRole } from '../../../sdk/system/levels';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';
import { Memberships } from './memberships';

const { Admin, None } = GroupMemberRole;

/** Under whom each store was looked through last: the same for as long as no row is written that matters for it. */
const latestLeaders = new WeakMap<TrackedStore, Roles>();

/** Removes the Admins who have left, as this user: what they sign would still count. Others keep what they have. */
export async function removeLeavers(context: SyncContext): Promise<void> {
  const { dataContext, store } = context;
  const { groupDataContexts, userId } = dataContext.userContext;
  // To ask for its authority would open a group again that the user has just removed.
  if (!store.groupId || groupDataContexts.get(store.groupId) !== dataContext) return;
  const { authority, leaders } = await Memberships.of(context, []);
  if (latestLeaders.get(store) === leaders) return;
  const ownRole = authority.roles.get(userId) ?? None;
  if (ownRole >= Admin) {
    await closeAfterFormerAdmins(context, leaders);
    const members = GroupMembers(dataContext);
    const roleOf = ({ publicKey = '' }: GroupMember) => leaders.get(publicKey) ?? None;
    const leavers = (await members.list(ENDED_MEMBERSHIPS)).filter(
      (member) => hasLeft(member) && roleOf(member) >= Admin && roleOf(member) <= ownRole,
    );
    for (const leaver of leavers) {
      await context.exclusively(async () => {
        const { leftAs: _, ...decision } = decisionOf(leaver);
        const removal = { ...leaver, decision };
        if ((await Outlook.of(dataContext)).isFutile(removal)) return; // without the leaver, nobody has let the user in
        await keepApprovals(dataContext, removal);
        await members.repeat(removal);
      });
    }
  }
  latestLeaders.set(store, leaders);
}

/**
 * Takes back what former Admins had opened to strangers. Whoever changes the group's name before hearing of a removal
 * signs that again with it.
 */
async function closeAfterFormerAdmins(
  { dataContext, store }: SyncContext,
  leaders: Roles,
): Promise<void> {
  for (const userId of (await MembershipVersions.of(store)).userIdsOfAdmins) {
    const { publicKey = '' } = (await membershipOf(dataContext, userId)) ?? {};
    if (!leaders.has(publicKey)) await takeBackPublicRole(dataContext, userId, publicKey);
  }
}
