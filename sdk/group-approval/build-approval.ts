import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import { boxDataWithKeys } from '../crypto/boxes';
import type { KeySet } from '../crypto/keys';
import { authorityOf, getUserRole } from '../data/authority/authority';
import { Devices } from '../data/devices/devices';
import type { Group } from '../data/groups/groups';
import { type GroupMember, membershipOf } from '../data/groups/members';
import { readGroupSecretKey } from '../data/groups/secret-key';
import { groupRowToShare } from '../data/groups/share';
import { keySucceeds } from '../data/users/signing';
import { Users, writeResolvedUserKey } from '../data/users/users';
import { INVITE_NAME_MAX_LENGTH } from '../invites/shapes';
import { GroupMemberRole } from '../system/levels';
import { cutText } from '../util/text';
import { type GroupApproval, MAX_SEED_ENTRIES } from './approval-message';
import { authoritySeed, introduceUser } from './approval-seed';
import { type ConfirmedJoiner, confirmJoiner, type Joiner } from './confirm-joiner';
import { grantRole, letIn } from './let-in';

export interface GroupApprovalRequest {
  groupId: string;
  /** Whoever is in already keeps what they have, or gets more. */
  role: GroupMemberRole;
  joiner: Joiner | ConfirmedJoiner;
  approverKeys: KeySet;
  approverDeviceId: string;
  inviteNonce?: string;
  /** Whether the joiner comes by an open link, where nobody decides on them. */
  isByOpenLink?: boolean;
}

/** Makes the joiner a member, and answers the message that lets their device act as one. */
export async function buildGroupApproval(
  userContext: UserContext,
  request: GroupApprovalRequest,
): Promise<GroupApproval> {
  const { groupId, role, joiner: asking, approverKeys, approverDeviceId } = request;
  const { inviteNonce, isByOpenLink } = request;
  // Whatever follows asks nobody, or another Admin could remove the joiner while it waits.
  const joiner = 'profile' in asking ? asking : await confirmJoiner(userContext, groupId, asking);
  const { userId, userDataContext } = userContext;
  const { secretKey, publicKey, publicBoxKey } = approverKeys;
  const group = await groupRowToShare(userContext, groupId);
  const groupContext = userContext.getDataContext(groupId);

  const ownMembership = await ensureOwnMembership(groupContext, group, publicKey);
  const ownRole = await getUserRole(groupId, userId, userContext);
  if (!ownMembership || ownRole < GroupMemberRole.Admin) {
    throw new Error('Only Admin or higher members can approve group joins');
  }
  if (role > ownRole) throw new Error('Cannot grant a role higher than your own');
  const groupSecretKey = await readGroupSecretKey(userContext, groupId, secretKey);
  // Whatever can still fail comes before the grant, which could not be taken back unseen.
  const boxedSecret = boxDataWithKeys(groupSecretKey, joiner.publicBoxKey, secretKey);
  const me = await Users(userDataContext).get(userId);
  if (!me) throw new Error('My user object was not found in the DB. Is the user setup?');

  const inGroup = await Users(groupContext).get(joiner.userId);
  await introduceUser(groupContext, joiner.profile);
  const invite = { id: inviteNonce, isOffer: isByOpenLink };
  const membership = await letIn(groupContext, joiner, role, invite);
  // The profile is replaced after the grant: if that is refused, the member keeps the one the group goes by.
  const isForTheirKey = membership.publicKey === joiner.publicKey;
  const isProfileReplaced = inGroup && !keySucceeds(inGroup, joiner.publicKey);
  if (isForTheirKey && isProfileReplaced && joiner.userId !== group.founderUserId) {
    await writeResolvedUserKey(groupContext, joiner.profile);
  }

  const { founderKey } = await authorityOf(groupContext);
  const approver = { userId, publicKey, publicBoxKey };
  const deviceName = (await Devices(userDataContext).get(approverDeviceId))?.name;
  const named = { deviceId: approverDeviceId, ...(deviceName && { deviceName }) };
  const device = { ...approver, ...named };
  const seed = await authoritySeed(groupContext);
  const others = seed.devices.filter((one) => one.deviceId !== approverDeviceId);
  return {
    kind: 'group-approval',
    ...(inviteNonce && { inviteNonce }),
    group: { ...group, ...(founderKey && { founderKey }) },
    membership,
    seed: { ...seed, devices: [device, ...others].slice(0, MAX_SEED_ENTRIES) },
    // A profile's name may be longer than an invite can carry.
    approver: { ...approver, displayName: cutText(me.name, INVITE_NAME_MAX_LENGTH) },
    approverDeviceId,
    boxedSecret,
  };
}

/** A founder counts without a membership, but the seed has to show one. */
async function ensureOwnMembership(
  groupContext: DataContext,
  { founderUserId }: Group,
  publicKey: string,
): Promise<GroupMember | undefined> {
  const { userId } = groupContext.userContext;
  const stored = await membershipOf(groupContext, userId);
  if (stored || userId !== founderUserId) return stored;
  return grantRole(groupContext, { userId, publicKey }, GroupMemberRole.Founder);
}
