import type { DataContext } from '../context/data-context';
import { authorityOf, isGroupMember } from '../data/authority/authority';
import {
  type GroupMember,
  GroupMembers,
  type MembershipSaveOptions,
  membershipOf,
} from '../data/groups/members';
import { isOver } from '../data/groups/membership';
import { versionsOf } from '../data/groups/versions-source';
import { ASKED } from '../orm/unasked';
import { GroupMemberRole } from '../system/levels';
import { deterministicGroupMemberId } from '../util/ids';
import type { Joiner } from './confirm-joiner';

type InviteToGroup = NonNullable<MembershipSaveOptions['invite']>;
type KeyOwner = Pick<Joiner, 'userId' | 'publicKey'>;

/** Gives the joiner the role of an invite. Whoever is in already keeps what they have, or gets more. */
export async function letIn(
  group: DataContext,
  joiner: KeyOwner,
  role: GroupMemberRole,
  invite: InviteToGroup,
): Promise<GroupMember> {
  const authority = await authorityOf(group);
  const held = isGroupMember(authority, joiner) ? authority.roles.get(joiner.userId) : undefined;
  if (!held) return grantRole(group, joiner, role, invite);
  const stored = await membershipOf(group, joiner.userId);
  if (stored && held === GroupMemberRole.Founder) return stored; // back after the loss of their only device, say
  const versions = await versionsOf(GroupMembers(group), stored);
  const isSentAgain = versions.some(
    (version) => invite.id && !isOver(version) && version.decision?.inviteId === invite.id,
  );
  if (stored && isSentAgain) return stored;
  // The new role is kept beneath the one that the member has, which may fall with another invite, or with another
  // Admin.
  const offered = await grantRole(group, joiner, role, { ...invite, isOffer: true });
  return role > held ? grantRole(group, joiner, role) : offered;
}

export async function grantRole(
  group: DataContext,
  { userId, publicKey }: KeyOwner,
  role: GroupMemberRole,
  invite?: InviteToGroup,
): Promise<GroupMember> {
  const groupId = group.dataContextId;
  const groupMemberId = deterministicGroupMemberId(groupId, userId);
  const authority = await authorityOf(group);
  // An Admin's next key counts once what it has signed anew is here. Until then, the role stays with the earlier one.
  const isMember = isGroupMember(authority, { userId, publicKey });
  const knownKey = (isMember && authority.keys.get(userId)) || publicKey;
  const row = { groupMemberId, groupId, userId, role, publicKey: knownKey };
  return GroupMembers(group).signAndSave(row, { ...ASKED, invite });
}
