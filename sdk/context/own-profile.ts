import type { KeySet } from '../crypto/keys';
import { findGrantedKey } from '../data/users/on-record';
import {
  isSelfSignedUser,
  keySucceeds,
  signUserObject,
  verifyUserSignature,
} from '../data/users/signing';
import { cutDisplayName, type User, Users } from '../data/users/users';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { clearRotatedAwayNotice, detectIdentityRotatedAway } from '../key-resolution/rotated-away';
import { fetchSuccessionTo } from '../key-resolution/succession';
import { UNASKED } from '../orm/unasked';
import { deepEqual } from '../util/deep-equal';
import type { DataContext } from './data-context';
import type { UserContext } from './user-context';

/** Signs the user's own profile with this device's keys, unless it has moved on to another key. */
export async function signOwnProfile(
  userContext: UserContext,
  userId: string,
  keys: KeySet,
  known?: User,
): Promise<void> {
  const dataContext = userContext.userDataContext;
  const { secretKey, publicKey, publicBoxKey } = keys;
  // Read past the cache: an outdated row would be signed over a newer one from another device.
  const stored = await Users(dataContext).get(userId);
  const profile = known ?? stored ?? emptyProfile(userId);

  const holdsOtherKey = profile.publicKey !== '' && profile.publicKey !== publicKey;
  const inherited = holdsOtherKey
    ? await takeOver(dataContext, profile, keys)
    : await withSuccessionFromGroups(userContext, profile);
  if (!inherited) return;
  const settled = { userId, deviceKey: publicKey, anchorsConfirmed: holdsOtherKey };
  await clearRotatedAwayNotice(settled, userContext);

  const { signature: _earlier, ...fields } = inherited;
  const name = cutDisplayName(profile.name);
  const signed = signUserObject({ ...fields, name, publicKey, publicBoxKey }, secretKey);
  verifyUserSignature(signed);
  // Signing again gives the same row; saving it would send a change everywhere at each start.
  if (deepEqual(signed, stored)) return;
  // Saved so that it yields: after a long absence it is an old profile under a new key.
  await Users(dataContext).save(signed, { ...UNASKED, weakInsert: true });
}

export async function copyOwnProfileTo(groupContext: DataContext): Promise<void> {
  const { userContext, dataContextId } = groupContext;
  const own = await Users(userContext.userDataContext).get(userContext.userId);
  if (!own) return;
  const inGroup = await Users(groupContext).get(own.userId);
  if (deepEqual(own, inGroup)) return;
  const isUnderOtherKey = inGroup && inGroup.publicKey !== own.publicKey;
  if (isUnderOtherKey && !(await mayReplace(groupContext, inGroup, own))) return;
  // A profile without its hand-overs must not replace one that has them, since the user's roles hang on those: on a new
  // device, the group may arrive before the profile does.
  if (!isUnderOtherKey && inGroup?.keySuccession && !own.keySuccession) return;
  // After a recovery, the group goes by the key that its members have let in.
  const grantedKey = await findGrantedKey(groupContext, own.userId);
  if (grantedKey && !keySucceeds(own, grantedKey)) return;
  try {
    if (!own.name && inGroup?.name && isSelfSignedUser(inGroup)) {
      // On a new device the user has no name yet, and must not lose it for everybody.
      await Users(userContext.userDataContext).signAndSave({ ...own, name: inGroup.name }, UNASKED);
      return; // which is copied in its turn
    }
    await Users(groupContext).save(own, { ...UNASKED, weakInsert: !own.name });
  } catch (error) {
    console.error(`Error syncing my user row to group ${dataContextId}:`, error);
  }
}

/** The profile as this device's key inherits it; nothing while the anchors withhold it. */
async function takeOver(
  dataContext: DataContext,
  profile: User,
  { publicKey, publicBoxKey }: KeySet,
): Promise<User | undefined> {
  const { userId } = profile;
  const { state } = await evaluatePresentedKey({
    dataContext,
    userId,
    presentedKey: publicKey,
    presentedBoxKey: publicBoxKey,
    adopt: false,
    isOurs: true,
  });
  // Others wait before they take a recovered key, so that its owner can contest it. Here that is the user.
  const hasRecovered = state === 'confirmed-recovery' || state === 'recovery-pending';
  if (state === 'current' || hasRecovered) return profile;
  // Roles were granted to the old key. Signed without its hand-over, the row would lose them all.
  const keySuccession =
    state === 'confirmed-rotation' && (await fetchSuccessionTo(publicKey, profile));
  if (keySuccession) return { ...profile, keySuccession };
  console.warn(
    `The profile row for ${userId} holds a key this device does not (${state}); leaving it alone`,
  );
  return undefined;
}

/** A key that was adopted from a group's row came without its hand-over, which that row has. */
async function withSuccessionFromGroups(userContext: UserContext, profile: User): Promise<User> {
  if (profile.signature || !profile.publicKey) return profile;
  for (const group of userContext.groupDataContexts.values()) {
    // A damaged store has no say.
    const row = await Users(group)
      .get(profile.userId)
      .catch(() => undefined);
    if (row?.keySuccession && row.publicKey === profile.publicKey && isSelfSignedUser(row)) {
      return { ...profile, keySuccession: row.keySuccession };
    }
  }
  return profile;
}

/** Whether the user's own profile may replace the group's. One key is outdated, and only the anchors can say which. */
async function mayReplace(groupContext: DataContext, inGroup: User, own: User): Promise<boolean> {
  const { userContext, dataContextId } = groupContext;
  if (await detectIdentityRotatedAway(own, inGroup, userContext)) return false;
  const { accepted } = await evaluatePresentedKey({
    dataContext: userContext.userDataContext,
    userId: own.userId,
    presentedKey: own.publicKey,
    presentedBoxKey: own.publicBoxKey,
    record: inGroup,
    isOurs: true,
  });
  if (!accepted) {
    console.warn(
      `Group ${dataContextId} holds my profile under another key; leaving it alone until anchors confirm`,
    );
  }
  return accepted;
}

function emptyProfile(userId: string): User {
  console.log('My user object was not in db, creating now');
  return { userId, name: '', publicKey: '', publicBoxKey: '' };
}
