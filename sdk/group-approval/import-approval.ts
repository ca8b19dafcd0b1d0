import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import { openBoxWithSecretKey } from '../crypto/boxes';
import { Groups } from '../data/groups/groups';
import {
  backUpGroupKey,
  saveGroupSecretKey,
  validateGroupSecretKey,
} from '../data/groups/secret-key';
import { seedGroupContextFromShare } from '../data/groups/share';
import { findUserOnRecord, isMemberOf } from '../data/users/on-record';
import { keySucceeds } from '../data/users/signing';
import type { User } from '../data/users/users';
import { ASKED, UNASKED } from '../orm/unasked';
import type { GroupApproval } from './approval-message';
import { introduceUser, noteClaimedDevices } from './approval-seed';
import { assertFounderKey } from './founder-key';

export interface ImportedGroupApproval {
  groupId: string;
  approverUserId: string;
  approverDeviceId: string;
}

/** Joins the group. Whoever opened the envelope has made sure that the approver sent it. */
export async function importGroupApproval(
  userContext: UserContext,
  approval: GroupApproval,
  myKeys: { secretKey: string },
): Promise<ImportedGroupApproval> {
  const { group, membership, seed, approver, approverDeviceId } = approval;
  const { groupId } = group;
  const { userId, userDataContext } = userContext;
  assertConsistent(approval, userId);
  const groupSecretKey = openBoxWithSecretKey(approval.boxedSecret, myKeys.secretKey);
  if (typeof groupSecretKey !== 'string') {
    throw new Error('Group approval did not contain a usable group secret');
  }
  // Anyone can name a group that we are in; their key must not take the place of its real one.
  const personalCopy = await Groups(userDataContext).get(groupId);
  validateGroupSecretKey(groupSecretKey, group);
  if (personalCopy) validateGroupSecretKey(groupSecretKey, personalCopy);
  // Every member holds the group's key, and could have sent a copy with themselves as its founder.
  if (personalCopy && personalCopy.founderUserId !== group.founderUserId) {
    throw new Error(
      'You already have a group with this id and another founder, so one of the two is an imitation. Ask whoever invited you, in person, who founded theirs. If yours is the false one, leave it, and let them found a new group for you all.',
    );
  }
  await assertFounderKey(userDataContext, approval, personalCopy);

  // First: in a group without its key an Admin could let nobody in, though all else works.
  await saveGroupSecretKey(userDataContext, groupId, groupSecretKey, group, UNASKED);
  // A group that the user has removed is taken as new, or a false key of its founder would stay for good.
  if (!personalCopy || personalCopy.disabled) {
    const { disabled: _approversChoice, ...row } = group;
    await Groups(userDataContext).save(row, { ...ASKED, restoreIfDeleted: true });
  }
  const share = { group, groupMembers: seed.groupMembers };
  await seedGroupContextFromShare(userContext, share, [membership]);
  for (const user of seed.users) {
    if (user.userId === userId) continue; // the user's devices bring that
    const groupContext = userContext.getDataContext(groupId);
    // Whoever sends the approval can add any profile to it.
    const isForGroupOnly =
      !(await isMemberOf(groupContext, user)) ||
      (await wouldHideFellowMember(userDataContext, user));
    await introduceUser(groupContext, user, { isForGroupOnly });
  }
  await noteClaimedDevices(userContext.getDataContext(groupId), seed.devices);
  await backUpGroupKey(userContext.getDataContext(groupId)); // with the founder's, which the row names
  return { groupId, approverUserId: approver.userId, approverDeviceId };
}

/** Whether another group knows the user by another key. A false profile in the personal store would hide theirs. */
async function wouldHideFellowMember(personal: DataContext, user: User): Promise<boolean> {
  const known = await findUserOnRecord(personal, user.userId, user.publicKey);
  return known?.groupName !== undefined && !keySucceeds(user, known.publicKey);
}

function assertConsistent(
  { group, membership, seed, approver, boxedSecret }: GroupApproval,
  myUserId: string,
): void {
  if (membership.userId !== myUserId) throw new Error('Group approval is for a different user');
  if (membership.groupId !== group.groupId) {
    throw new Error('Group approval membership does not match the group');
  }
  if (group.groupId === myUserId) throw new Error('Group approval names your personal store');
  const isApproverSeeded = seed.users.some(({ userId }) => userId === approver.userId);
  if (boxedSecret.fromPublicKey !== approver.publicBoxKey || !isApproverSeeded) {
    throw new Error('Group approval approver identity is inconsistent');
  }
}
