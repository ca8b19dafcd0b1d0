import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { derivePublicBoxKey } from '../../crypto/keys';
import { AS_FIRST_NOTE, UNASKED } from '../../orm/unasked';
import type { UserAddress } from '../../services/addresses';
import { GroupMemberRole } from '../../system/levels';
import { authorityOf, isGroupMember } from '../authority/authority';
import type { DeviceRow } from '../devices/devices';
import { storeNameOf } from '../groups/store-name';
import { isContact } from './contacts';
import {
  anchorFields,
  hasAnchorsOf,
  hasSignedUserAnchors,
  keySucceeds,
  replacesKeyOf,
  sameUserIdentity,
} from './signing';
import { type User, Users } from './users';

export interface GroupProfile {
  readonly group: DataContext;
  readonly groupName: string;
  readonly user: User;
  /** See `isMemberOf`. */
  readonly isMember: boolean;
}

/** `groupName` is that of the group which vouches for the profile, and absent for the user's own record. */
export type UserOnRecord = User & { readonly groupName?: string };

/** How to save a profile that must not replace what a store knows. */
export const AS_UNKNOWN = { ...AS_FIRST_NOTE, insertOnly: true };

/** How each group knows the user. A store that cannot be read must not hide them in the others. */
export async function profilesInGroups(
  userContext: UserContext,
  userId: string,
): Promise<GroupProfile[]> {
  const profileIn = async (group: DataContext): Promise<GroupProfile[]> => {
    const { keys, ...authority } = await authorityOf(group);
    const stored = await Users(group).get(userId);
    const memberKey = keys.get(userId);
    const user = memberKey ? profileUnder(memberKey, userId, stored) : stored;
    if (!user?.publicKey) return [];
    const role = authority.roles.get(userId) ?? GroupMemberRole.None;
    const isMember = memberKey !== undefined && role >= GroupMemberRole.Reader;
    return [
      { group, groupName: await storeNameOf(userContext, group.dataContextId), user, isMember },
    ];
  };
  const groups = [...userContext.groupDataContexts.values()];
  const found = (await Promise.all(groups.map((group) => profileIn(group).catch(() => [])))).flat();
  // An earlier key is left out: its group may not have heard yet of the one that another has.
  return found.filter(({ user }) => !found.some((other) => replacesKeyOf(other.user, user)));
}

/** The profile under a granted key: the stored one if it has that key, or else one with little but the key. */
function profileUnder(publicKey: string, userId: string, stored?: User): User | undefined {
  const publicBoxKey = derivePublicBoxKey(publicKey);
  if (!publicBoxKey) return undefined;
  const isTheirs = stored?.publicKey === publicKey && stored.publicBoxKey === publicBoxKey;
  return isTheirs ? stored : { userId, name: stored?.name ?? '', publicKey, publicBoxKey };
}

/** Whether an Admin has granted a role to this very key. Anybody in the group can write the profile itself. */
export async function isMemberOf(group: DataContext, user: UserAddress): Promise<boolean> {
  return isGroupMember(await authorityOf(group), user);
}

/**
 * The profiles by which the groups know the user. Anybody in a group can write one under any id, so those for whose key an
 * Admin has granted a role set aside all others. These may still differ: whoever founds a group can grant a role to any key.
 */
export function countedAmong(profiles: readonly GroupProfile[]): readonly GroupProfile[] {
  const ofMembers = profiles.filter(({ isMember }) => isMember);
  return ofMembers.length > 0 ? ofMembers : profiles;
}

/**
 * The profiles that bind a user id to a key: a contact's, else those of fellow members. What somebody has shown or passed
 * on binds nobody, or whoever came first under an id could keep its owner out.
 */
export async function findBindingProfiles(
  personal: DataContext,
  userId: string,
  profiles?: readonly GroupProfile[],
): Promise<readonly UserOnRecord[]> {
  const { userContext } = personal;
  const own = await Users(personal).get(userId);
  if (own && (userId === userContext.userId || (await isContact(personal, own)))) return [own];
  const inGroups = profiles ?? (await profilesInGroups(userContext, userId));
  const members = inGroups.filter(({ isMember }) => isMember);
  if (own && members.some(({ user }) => keySucceeds(own, user.publicKey))) return [own];
  return members.map(({ user, groupName }) => ({ ...withOwnAnchors(user, own), groupName }));
}

/** The profile that binds the user id to a key. Of several, rather one that contradicts `presentedKey`. */
export async function findUserOnRecord(
  personal: DataContext,
  userId: string,
  presentedKey?: string,
): Promise<UserOnRecord | undefined> {
  const binding = await findBindingProfiles(personal, userId);
  return binding.find(({ publicKey }) => publicKey !== presentedKey) ?? binding[0];
}

/**
 * Adds the user's anchors from our own record. A group may have the grant before the profile, and so no anchors to ask
 * about a later key. Those that the granted key has signed stay on our record, also once that has the later key.
 */
function withOwnAnchors(user: User, own: User | undefined): User {
  if (!own || user.signature || user.anchors) return user;
  const anchored = { ...user, ...anchorFields(own) };
  return hasSignedUserAnchors(anchored) ? anchored : user;
}

/**
 * Deletes a stranger's profile from the personal store, before the user takes in the person with this key. Any neighbour
 * on the network can leave one there, under any user id.
 */
export async function dropStrangersProfile(
  personal: DataContext,
  { userId, publicKey }: UserAddress,
): Promise<void> {
  const stored = await Users(personal).get(userId);
  if (!stored || keySucceeds(stored, publicKey)) return;
  if (await isOfStranger(personal, stored)) await Users(personal).delete(userId, UNASKED);
}

/**
 * Deletes what a stranger's greeting has left under the user id of a fellow member, whom it would otherwise shut out. A
 * signed profile stays, for it was once a fellow member's. So does one whose new key the anchors have confirmed, or a new
 * computer would delete it on all of the user's devices.
 */
export async function dropGreeting(
  personal: DataContext,
  user: Pick<User, 'userId' | 'publicKey' | 'keySuccession'>,
): Promise<void> {
  const stored = await Users(personal).get(user.userId);
  if (!stored || stored.signature || hasAnchorsOf(stored, user)) return;
  await dropStrangersProfile(personal, user);
}

/** Takes in a profile that a group brings. What the personal store knows of the person already is kept. */
export async function noteFellowMember(personal: DataContext, user: User): Promise<void> {
  await dropGreeting(personal, user);
  const users = Users(personal);
  const known = await users.save({ ...user }, AS_UNKNOWN);
  // An unsigned profile could lose to an impostor's row that another of our devices noted earlier.
  const isPlaceholder = !known.signature && sameUserIdentity(known, user);
  if (isPlaceholder && user.signature) await users.save({ ...user }, UNASKED);
}

/** Takes in a fellow member for good, unless two groups know them under different keys. Answers whether it did. */
export async function noteUndisputedMember(
  personal: DataContext,
  { userId, publicKey }: UserAddress,
): Promise<boolean> {
  const known = await findUserOnRecord(personal, userId, publicKey);
  if (known?.publicKey !== publicKey) return false;
  const { groupName: _, ...user } = known;
  await noteFellowMember(personal, user);
  return true;
}

/** Whether neither the user nor a group vouches for a profile in the personal store. */
export async function isOfStranger(
  personal: DataContext,
  { userId, publicKey }: UserAddress,
): Promise<boolean> {
  return (await findUserOnRecord(personal, userId))?.publicKey !== publicKey;
}

/**
 * Whether the user knows whoever met this device under its id. Anybody can shake hands under the id of
 * another's device, which every listener tells, and so a stranger's note holds no place.
 */
export async function isDeviceOfKnown(
  personal: DataContext,
  { userId }: Pick<DeviceRow, 'userId'>,
): Promise<boolean> {
  // A signed profile was once a fellow member's.
  if ((await Users(personal).get(userId))?.signature) return true;
  return (await findUserOnRecord(personal, userId)) !== undefined;
}

/** Why a key is refused that somebody has recovered their account with, and what the person can do. */
export const KEY_IS_RECOVERED =
  'This person has recovered their account with a new key, which counts after three days. If you know that it is them, accept it under Identity → Account now, and try again.';

/** What to tell a user whose record contradicts `subject`, such as "This invite comes with". */
export function keyMismatchText(subject: string, record: UserOnRecord): string {
  const { userId, name, groupName } = record;
  const mismatch = `${subject} another key than the one on record for "${name || userId}"`;
  return groupName === undefined
    ? `${mismatch}. If you trust the invite, delete that person under People and accept it again.`
    : `${mismatch} in your group "${groupName}". If you trust the invite, have that member removed there, or remove the group from your list, and accept it again.`;
}

/**
 * The key with which somebody has let the user into the group, at whatever time. Undefined until then:
 * anybody there can have put in a profile under their id, so its key binds nobody.
 */
export async function findGrantedKey(
  group: DataContext,
  userId: string,
): Promise<string | undefined> {
  const { founderKey = '', founderUserId, grantedKeys } = await authorityOf(group);
  // The founder's profile proves what follows the first key, also once the founder has lost that.
  return userId === founderUserId ? founderKey : grantedKeys.get(userId);
}
