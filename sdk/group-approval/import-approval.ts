import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import { openBoxWithSecretKey } from '../crypto/boxes';
import { derivePublicBoxKey } from '../crypto/keys';
import { type Group, Groups } from '../data/groups/groups';
import {
  backUpGroupKey,
  saveGroupSecretKey,
  validateGroupSecretKey,
} from '../data/groups/secret-key';
import { seedGroupContextFromShare } from '../data/groups/share';
import { isRecoveredKey } from '../data/key-resolutions';
import {
  dropGreeting,
  dropStrangersProfile,
  findUserOnRecord,
  isMemberOf,
  KEY_IS_RECOVERED,
  keyMismatchText,
} from '../data/users/on-record';
import { hasAnchorsOf, isSelfSignedUser, keySucceeds } from '../data/users/signing';
import { type User, Users } from '../data/users/users';
import { learnPresentKey } from '../key-resolution/present-key';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { fetchSuccessionTo } from '../key-resolution/succession';
import { ASKED, UNASKED } from '../orm/unasked';
import type { GroupApproval } from './approval-message';
import { introduceUser, noteClaimedDevices } from './approval-seed';

const NOT_OUR_KEY =
  'You founded this group, and the invite names another key than yours for that, so it is false. If you have removed the group, restore it under Groups.';

/** The founder of a removed group is not among the user's people any more. */
const NOT_KEY_OF_REMOVED =
  'You have removed this group, and the invite names another key of its founder than you know, so it may be false. If you trust it, restore the group under Groups, delete its founder under People, remove the group again, and accept the invite.';

/** Whoever has recovered can say so in person, and nobody has to be deleted for it. */
const OR_BY_FOUNDER = 'Or ask the founder for an invite.';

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
  // Whoever has removed the group begins anew, or a false key of its founder would stay for good.
  if (!personalCopy || personalCopy.disabled) {
    const { disabled: _approversChoice, ...row } = group;
    await Groups(userDataContext).save(row, { ...ASKED, restoreIfDeleted: true });
  }
  const share = { group, groupMembers: seed.groupMembers };
  await seedGroupContextFromShare(userContext, share, [membership]);
  for (const user of seed.users) {
    // Our own profile we bring ourselves.
    if (user.userId === userId) continue;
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

/** The first profile on record fixes a user's key, and anybody can shake hands under any user id. */
async function assertFounderKey(
  personal: DataContext,
  { approver, group, seed }: GroupApproval,
  personalCopy: Group | undefined,
): Promise<void> {
  const userId = group.founderUserId;
  const isOwn = userId === personal.userContext.userId;
  if (isOwn && group.founderKey) {
    const me = await Users(personal).get(userId);
    const hasKey = me && personalCopy && keySucceeds(me, personalCopy.founderKey ?? me.publicKey);
    // Otherwise we have lost that key, and so know no profile with it.
    if (hasKey && !keySucceeds(me, group.founderKey)) throw new Error(NOT_OUR_KEY);
    return;
  }
  const founder = seed.users.find((user) => user.userId === userId);
  if (!founder || !isSelfSignedUser(founder)) {
    throw new Error("Group approval does not name the founder's key");
  }
  const publicKey = group.founderKey ?? founder.publicKey;
  const publicBoxKey = derivePublicBoxKey(publicKey) ?? '';
  const wasRemoved = personalCopy?.disabled;
  await (wasRemoved ? dropGreeting : dropStrangersProfile)(personal, { userId, publicKey });
  const listed = await findUserOnRecord(personal, userId, publicKey);
  // A removed group vouches for nobody, but what it has left us of its founder counts. Under a false key, a
  // former member could otherwise read all that was written there since.
  const known = listed ?? (wasRemoved ? await Users(personal).get(userId) : undefined);
  if (!known?.publicKey || isOwn) return;
  // The approver may not have heard yet of a new key that we know.
  if (known.publicKey !== publicKey && keySucceeds(known, publicKey)) return;
  // It was the founder's when we met them, and the group rests on it.
  if (hasAnchorsOf(known, { userId, publicKey })) return;
  const recovered = { dataContext: personal, userId, presentedKey: known.publicKey };
  if (await isRecoveredKey(recovered, publicKey)) return;
  // Or they say so in person: with that key they founded the group, and have lost it since.
  if (approver.userId === userId && keySucceeds(known, approver.publicKey)) return;
  const presented = {
    userId,
    presentedKey: publicKey,
    presentedBoxKey: publicBoxKey,
    record: known,
  };
  const { accepted, state } = await evaluatePresentedKey({ dataContext: personal, ...presented });
  if (accepted) return;
  // It may lie between the one that we know and the present one, which tells what came before it.
  await learnPresentKey(personal, userId);
  const present = await findUserOnRecord(personal, userId);
  if (present && keySucceeds(present, publicKey)) return;
  // Or before the only one under which we have ever met them.
  if (present && (await fetchSuccessionTo(present.publicKey, { ...present, publicKey }))) return;
  if (state === 'recovery-pending') throw new Error(KEY_IS_RECOVERED);
  if (!listed) throw new Error(NOT_KEY_OF_REMOVED);
  throw new Error(`${keyMismatchText("The group's founder has", listed)} ${OR_BY_FOUNDER}`);
}

/** A personal profile goes before any group's, so a false one would shut the true member out. */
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
