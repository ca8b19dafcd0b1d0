import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import { derivePublicBoxKey, type PublicKeys } from '../crypto/keys';
import { authorityOf } from '../data/authority/authority';
import { readmitsFounder } from '../data/authority/queries';
import { membershipOf } from '../data/groups/members';
import { groupRowToShare } from '../data/groups/share';
import { isRecoveredKey } from '../data/key-resolutions';
import { isContact } from '../data/users/contacts';
import {
  dropStrangersProfile,
  findGrantedKey,
  findUserOnRecord,
  KEY_IS_RECOVERED,
  keyMismatchText,
  noteFellowMember,
  type UserOnRecord,
} from '../data/users/on-record';
import { isProfileOf, keySucceeds } from '../data/users/signing';
import { type User, Users } from '../data/users/users';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { fetchSuccessionTo, successionOnRecord } from '../key-resolution/succession';
import { KEY_NOT_CONFIRMED } from '../key-resolution/user-row-guard';
import { GroupMemberRole } from '../system/levels';

export type Joiner = PublicKeys & { userId: string; displayName?: string };

/** Whoever can tell whether the key is theirs has been asked. */
export interface ConfirmedJoiner extends Joiner {
  /** What the group is to know of them. */
  readonly profile: User;
}

/**
 * Makes sure that the key is that of the person whom the group knows. Their anchors may take long to answer, and another
 * Admin may remove them meanwhile. So it comes before anybody looks at what they have in the group.
 */
export async function confirmJoiner(
  userContext: UserContext,
  groupId: string,
  joiner: Joiner,
): Promise<ConfirmedJoiner> {
  await groupRowToShare(userContext, groupId); // the context of any other group would open a store for it
  const group = userContext.getDataContext(groupId);
  const personal = userContext.userDataContext;
  const { userId, publicKey, publicBoxKey, displayName } = joiner;
  const member = await profileOfMember(group, joiner);
  await assertKeyIsTheirs(personal, joiner, member);
  const name = member?.name || displayName || userId;
  const presented: User = { userId, name, publicKey, publicBoxKey };
  if (!member) return { ...joiner, profile: presented };

  const profile = await withNewKey(personal, member, presented);
  const isOut = (await membershipOf(group, userId))?.deleted;
  const isKnown = isOut || keySucceeds(profile, member.publicKey);
  if (!isKnown && !(await isBackUnderKey(group, joiner))) {
    throw new Error(
      'The group has a member with this user id under another key. If that key was lost, remove the member first.',
    );
  }
  if (profile.signature) await noteFellowMember(personal, profile); // may ask the joiner's anchors too
  return { ...joiner, profile };
}

/** Whether they have recovered their account, and may take their place in the group with the new key. */
async function isBackUnderKey(group: DataContext, joiner: Joiner): Promise<boolean> {
  const authority = await authorityOf(group);
  if (readmitsFounder(authority, joiner)) return true;
  // An Admin is removed first: others are in on their word.
  if ((authority.roles.get(joiner.userId) ?? 0) >= GroupMemberRole.Admin) return false;
  // "Accept the new key" makes the person a contact under it.
  const personal = group.userContext.userDataContext;
  const claim = { dataContext: personal, userId: joiner.userId, presentedKey: joiner.publicKey };
  return (await isRecoveredKey(claim)) && (await isContact(personal, joiner));
}

/** The group's profile of somebody who was ever let in. Anybody in the group can have put in a false one. */
export async function profileOfMember(
  group: DataContext,
  { displayName, userId }: Pick<Joiner, 'displayName' | 'userId'>,
): Promise<UserOnRecord | undefined> {
  const publicKey = await findGrantedKey(group, userId);
  if (publicKey === undefined) return undefined;
  const stored = await Users(group).get(userId);
  if (stored && isProfileOf(publicKey, stored)) return stored;
  const publicBoxKey = derivePublicBoxKey(publicKey) ?? '';
  return { userId, name: stored?.name || displayName || userId, publicKey, publicBoxKey };
}

/** Throws unless the key is the user's: anyone can ask under a member's id, and would get the member's place. */
async function assertKeyIsTheirs(
  personal: DataContext,
  { userId, publicKey, publicBoxKey }: Joiner,
  member: User | undefined,
): Promise<void> {
  const own = await Users(personal).get(userId);
  const claim = { dataContext: personal, userId };
  const hasRecovered = own && (await isRecoveredKey({ ...claim, presentedKey: own.publicKey }));
  // Whoever greeted this device first under the member's id would pass for them, and without a row of the user's own
  // there would be none on which a recovered key can be accepted.
  if (member && !hasRecovered) await noteFellowMember(personal, member);
  const other = member ? undefined : await findUserOnRecord(personal, userId, publicKey);
  if (!member && !other) await dropStrangersProfile(personal, { userId, publicKey });

  const presented = { ...claim, presentedKey: publicKey, presentedBoxKey: publicBoxKey };
  const { accepted, state } = await evaluatePresentedKey(presented);
  if (state === 'recovery-pending') throw new Error(KEY_IS_RECOVERED);
  if (accepted || state === 'no-record') return;
  // Somebody whom the user or another group knows may have taken the user id of the one who asks.
  throw new Error(other ? keyMismatchText('This request comes with', other) : KEY_NOT_CONFIRMED);
}

/**
 * The known profile of a member who joins anew, under the new key. It keeps the anchors, or our record could never take
 * the next key, and gets the hand-overs, or a group that knows an earlier key would not count this one.
 */
async function withNewKey(personal: DataContext, known: User, presented: User): Promise<User> {
  const { userId, publicKey } = presented;
  if (keySucceeds(known, publicKey)) return known;
  const { signature: _byOldKey, ...fields } = known;
  const record = await Users(personal).get(userId);
  const keySuccession =
    (record && successionOnRecord(publicKey, known, record)) ??
    (await fetchSuccessionTo(publicKey, known));
  return { ...fields, ...presented, ...(keySuccession && { keySuccession }) };
}
