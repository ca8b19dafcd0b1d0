import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { signedByKey } from '../../sdk/crypto/signatures';
import { type GroupAuthority, getGroupAuthority } from '../../sdk/data/authority/authority';
import { Devices } from '../../sdk/data/devices/devices';
import { hasCome } from '../../sdk/data/groups/has-come';
import { type GroupMember, GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { hasLeft, isOver, isRemoval } from '../../sdk/data/groups/membership';
import { MembershipHistory, type Word } from '../../sdk/data/groups/membership-history';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import { Invites } from '../../sdk/data/invites';
import { timeSaid } from '../../sdk/data/signing/signed-after';
import { isSignedByUser, keySucceeds } from '../../sdk/data/users/signing';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import { trackedStoreOf } from '../store/past-versions';
import { MembershipVersions } from '../sync/apply/membership-versions';
import { appointmentsIn, Memberships } from '../sync/apply/memberships';
import { findOwnGroup } from './membership';

/** A membership with all that was ever said of it, as far as this device has heard of it. */
export interface KnownMembership {
  readonly group: DataContext;
  readonly authority: GroupAuthority;
  readonly member: GroupMember;
  /** Whether they have ever been in the group, as far as this device has heard. */
  readonly isHere: boolean;
  readonly history: MembershipHistory;
  /** Whose word the row is. */
  readonly standing: Word | undefined;
  /** The latest word of the user. */
  readonly own: Word | undefined;
  /** What was given until then, beside the user's invites: see `givenBeside`. */
  readonly givenBefore: Word | undefined;
}

export async function readMembership(
  userContext: UserContext,
  groupId: string,
  userId: string,
): Promise<KnownMembership | undefined> {
  if (!(await findOwnGroup(userContext, groupId))) return undefined;
  const group = userContext.getDataContext(groupId);
  const member = await membershipOf(group, userId);
  const members = GroupMembers(group);
  const store = await trackedStoreOf(members);
  if (!member || !store) return undefined;
  const authority = await getGroupAuthority(userContext, groupId);
  const versions = await pastVersionsOf(members, member.groupMemberId);
  const me = await userContext.getMe();
  const profile = { userId, publicKey: '', ...authority.users.get(userId) };
  const isForPresentKey = ({ publicKey = '' }: GroupMember) =>
    publicKey === member.publicKey || keySucceeds(profile, publicKey);
  const isHere = await hasCome(group, userId);
  const appointments = await appointmentsIn({ dataContext: group, store });
  const { leaders } = await Memberships.of({ dataContext: group, store }, []);
  const { userIdsByKey } = await MembershipVersions.of(store);
  const roleOfLeader = (userId: string) =>
    leaders.get(authority.users.get(userId)?.publicKey ?? '') ?? GroupMemberRole.None;
  const signerOfFormerKey = (key: string) =>
    [...(userIdsByKey.get(key) ?? [])].find((userId) => {
      const signer = authority.users.get(userId);
      return signer && keySucceeds(signer, key) && roleOfLeader(userId) > GroupMemberRole.None;
    });
  const isRightful = (version: GroupMember) => {
    const key = signedByKey(version) ?? '';
    // Nobody signs again for their next key what was replaced before.
    const formerId = signerOfFormerKey(key);
    const roles = [leaders.get(key) ?? 0, formerId ? roleOfLeader(formerId) : 0];
    const isFarewell = hasLeft(version) && isForPresentKey(version);
    return isSignedByUser(version, me) || isFarewell || mayGrant(Math.max(...roles), version.role);
  };
  const counted = versions.filter(
    (version) => isRightful(version) && (isOver(version) || isForPresentKey(version)),
  );
  const removals = await removalsBeforeInvites(userContext, member);
  const background = {
    authority,
    me,
    signerOfFormerKey,
    adminsSince: appointments.map(timeSaid),
    everSaid: versions,
    removals,
  };
  const history = new MembershipHistory(counted, background);
  const standing = history.wordOf(member);
  const own = history.words.findLast(({ signer }) => signer === userContext.userId);
  const earlier = own ? history.words.slice(0, history.words.indexOf(own) + 1) : [];
  const givenBefore = new MembershipHistory(
    earlier.map(({ version }) => version),
    background,
  ).givenBeside(userContext.userId);
  return { group, authority, member, isHere, history, standing, own, givenBefore };
}

/** Whether this device has read the group from one of theirs since: whoever was removed may be let in again, and not come. */
export async function wasReadFromSince(
  userContext: UserContext,
  groupId: string,
  userId: string,
  since: Date,
): Promise<boolean> {
  const store = await trackedStoreOf(GroupMembers(userContext.getDataContext(groupId)));
  const devices = await Devices(userContext.userDataContext).list({ userId });
  return devices.some((device) => (store?.checkpoints.get(device.deviceId) ?? 0) > since.getTime());
}

/** When the user's own removal of the person stands, which another invite is about to replace. */
export async function ownRemovalOf(
  userContext: UserContext,
  groupId: string,
  userId: string,
): Promise<Date | undefined> {
  const member = await membershipOf(userContext.getDataContext(groupId), userId);
  const isOwn = member && isRemoval(member) && isSignedByUser(member, await userContext.getMe());
  return isOwn ? new Date(member.signedAt ?? 0) : undefined;
}

/** The user's other devices never get what one of them has replaced since, and only the invite tells them of it. */
async function removalsBeforeInvites(
  { userDataContext }: UserContext,
  { groupId, userId }: GroupMember,
): Promise<number[]> {
  const invites = await Invites(userDataContext).list({ groupId, removedAt: { $exists: true } });
  const ofMember = invites.filter(({ counterpart }) => counterpart?.userId === userId);
  return ofMember.map(({ removedAt }) => Number(removedAt)).sort((a, b) => a - b);
}
