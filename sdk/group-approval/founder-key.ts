import type { DataContext } from '../context/data-context';
import { derivePublicBoxKey } from '../crypto/keys';
import type { Group } from '../data/groups/groups';
import { isRecoveredKey } from '../data/key-resolutions';
import {
  dropGreeting,
  dropStrangersProfile,
  findUserOnRecord,
  KEY_IS_RECOVERED,
  keyMismatchText,
} from '../data/users/on-record';
import { hasAnchorsOf, isSelfSignedUser, keySucceeds } from '../data/users/signing';
import { type User, Users } from '../data/users/users';
import { learnPresentKey } from '../key-resolution/present-key';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { fetchSuccessionTo } from '../key-resolution/succession';
import type { GroupApproval } from './approval-message';

const NOT_OWN_KEY =
  'You founded this group, and the invite names another key than yours for that, so it is false. If you have removed the group, restore it under Groups.';

/** The founder of a removed group is not among the user's people any more. */
const NOT_KEY_OF_REMOVED =
  'You have removed this group, and the invite names another key of its founder than you know, so it may be false. If you trust it, restore the group under Groups, delete its founder under People, remove the group again, and accept the invite.';

/** Whoever has recovered can say so in person, and nobody has to be deleted for it. */
const OR_BY_FOUNDER = 'Or ask the founder for an invite.';

/**
 * Fails if the approval names another key of the group's founder than the user knows. All roles in a group rest on that
 * key, so whoever sends a false one could read what is written there.
 */
export async function assertFounderKey(
  personal: DataContext,
  { approver, group, seed }: GroupApproval,
  personalCopy: Group | undefined,
): Promise<void> {
  const userId = group.founderUserId;
  const isOwn = userId === personal.userContext.userId;
  if (isOwn && group.founderKey) return assertOwnKey(personal, group.founderKey, personalCopy);
  const founder = seed.users.find((user) => user.userId === userId);
  if (!founder || !isSelfSignedUser(founder)) {
    throw new Error("Group approval does not name the founder's key");
  }
  if (isOwn) return;

  const publicKey = group.founderKey ?? founder.publicKey;
  const wasRemoved = personalCopy?.disabled;
  await (wasRemoved ? dropGreeting : dropStrangersProfile)(personal, { userId, publicKey });
  const listed = await findUserOnRecord(personal, userId, publicKey);
  // A removed group vouches for nobody, but what it has left of its founder counts.
  const known = listed ?? (wasRemoved ? await Users(personal).get(userId) : undefined);
  if (!known?.publicKey) return;
  const isInPerson = approver.userId === userId && keySucceeds(known, approver.publicKey);
  if (isInPerson || (await wasKeyOf(personal, known, publicKey))) return;
  if (!listed) throw new Error(NOT_KEY_OF_REMOVED);
  throw new Error(`${keyMismatchText("The group's founder has", listed)} ${OR_BY_FOUNDER}`);
}

/** Throws if our own group shows a founder key that was never ours. Whoever has lost that key cannot tell. */
async function assertOwnKey(
  personal: DataContext,
  founderKey: string,
  personalCopy: Group | undefined,
): Promise<void> {
  const me = await personal.userContext.getMe();
  const hasKey = me && personalCopy && keySucceeds(me, personalCopy.founderKey ?? me.publicKey);
  if (hasKey && !keySucceeds(me, founderKey)) throw new Error(NOT_OWN_KEY);
}

/** Whether the known person has, or had, that key. A group keeps the one with which it was founded. */
async function wasKeyOf(personal: DataContext, known: User, publicKey: string): Promise<boolean> {
  const { userId } = known;
  if (keySucceeds(known, publicKey) || hasAnchorsOf(known, { userId, publicKey })) return true;
  const claim = { dataContext: personal, userId };
  if (await isRecoveredKey({ ...claim, presentedKey: known.publicKey }, publicKey)) return true;
  const presentedBoxKey = derivePublicBoxKey(publicKey) ?? '';
  const presented = { ...claim, presentedKey: publicKey, presentedBoxKey, record: known };
  const { accepted, state } = await evaluatePresentedKey(presented);
  if (accepted) return true;
  // The anchors tell of the keys between the known one and the present.
  await learnPresentKey(personal, userId);
  const present = await findUserOnRecord(personal, userId);
  if (present && keySucceeds(present, publicKey)) return true;
  if (present && (await fetchSuccessionTo(present.publicKey, { ...present, publicKey })))
    return true;
  if (state === 'recovery-pending') throw new Error(KEY_IS_RECOVERED);
  return false;
}
