import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import { openBoxWithSecretKey } from '../crypto/boxes';
import { Groups } from '../data/groups/groups';
import { restoreGroup } from '../data/groups/lifecycle';
import { saveGroupSecretKey, validateGroupSecretKey } from '../data/groups/secret-key';
import { seedGroupContextFromShare } from '../data/groups/share';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { KEY_NOT_CONFIRMED } from '../key-resolution/user-row-guard';
import type { GroupApproval } from './approval-message';
import { introduceUser } from './approval-seed';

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
  await assertFounderKey(userDataContext, approval);

  if (personalCopy?.disabled) await restoreGroup(userContext, groupId);
  if (!personalCopy) {
    const { disabled: _approversChoice, ...row } = group;
    await Groups(userDataContext).save(row, { restoreIfDeleted: true });
  }
  const share = { group, groupMembers: seed.groupMembers };
  await seedGroupContextFromShare(userContext, share, [membership]);
  for (const user of seed.users) {
    // Our own profile we bring ourselves.
    if (user.userId !== userId) await introduceUser(userContext.getDataContext(groupId), user);
  }
  await saveGroupSecretKey(userDataContext, groupId, groupSecretKey, group);
  return { groupId, approverUserId: approver.userId, approverDeviceId };
}

/** Whoever we met first under the founder's id would otherwise count as the founder here. */
async function assertFounderKey(dataContext: DataContext, { group, seed }: GroupApproval) {
  const founder = seed.users.find(({ userId }) => userId === group.founderUserId);
  if (!founder) return;
  const { userId, publicKey: presentedKey, publicBoxKey: presentedBoxKey } = founder;
  const verdict = await evaluatePresentedKey({
    dataContext,
    userId,
    presentedKey,
    presentedBoxKey,
  });
  if (!verdict.accepted && verdict.state !== 'no-record') throw new Error(KEY_NOT_CONFIRMED);
}

function assertConsistent(
  { group, membership, seed, approver, boxedSecret }: GroupApproval,
  myUserId: string,
): void {
  if (membership.userId !== myUserId) throw new Error('Group approval is for a different user');
  if (membership.groupId !== group.groupId) {
    throw new Error('Group approval membership does not match the group');
  }
  const isApproverSeeded = seed.users.some(({ userId }) => userId === approver.userId);
  if (boxedSecret.fromPublicKey !== approver.publicBoxKey || !isApproverSeeded) {
    throw new Error('Group approval approver identity is inconsistent');
  }
}
