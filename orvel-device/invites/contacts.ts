import type { DataContext } from '../../sdk/context/data-context';
import { isContact } from '../../sdk/data/users/contacts';
import {
  dropStrangersProfile,
  findUserOnRecord,
  keyMismatchText,
} from '../../sdk/data/users/on-record';
import { anchorFields, hasSignedUserAnchors, keySucceeds } from '../../sdk/data/users/signing';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { type User, Users } from '../../sdk/data/users/users';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { evaluatePresentedKey } from '../../sdk/key-resolution/presented-key';
import { TrustLevel } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';

/** One who is a contact already keeps their trust level. */
export async function addContact(
  personal: DataContext,
  identity: InviteIdentity,
  trustLevel: TrustLevel = TrustLevel.NewUser,
): Promise<void> {
  await assertKeyOnRecord(personal, identity);
  await dropStrangersProfile(personal, identity);
  const isKnown = await isContact(personal, identity);
  await noteProfile(personal, identity);
  if (!isKnown) await setUserTrustLevel(identity.userId, trustLevel, personal);
}

/** Passes for somebody of whom there is no record, neither the user's own nor a group's. */
export async function assertKeyOnRecord(
  personal: DataContext,
  identity: InviteIdentity,
): Promise<void> {
  const record = await findUserOnRecord(personal, identity.userId, identity.publicKey);
  if (!record) return;
  const { accepted, state } = await evaluatePresentedKey({
    ...keyClaim(personal, identity),
    record,
  });
  if (accepted || state === 'no-record') return;
  throw new Error(keyMismatchText('This invite comes with', record));
}

/**
 * The maker of a link or an invite under the key that they have now, if the user knows of a newer one. Whoever
 * else has the earlier key gains nothing by a link of their own: the answer goes to this one.
 */
export async function presentIdentityOf(
  personal: DataContext,
  identity: InviteIdentity,
): Promise<InviteIdentity> {
  const record = await findUserOnRecord(personal, identity.userId, identity.publicKey);
  const isReplaced =
    record && record.publicKey !== identity.publicKey && keySucceeds(record, identity.publicKey);
  if (!isReplaced) return identity;
  const { userId, publicKey, publicBoxKey } = record;
  const { displayName } = identity;
  return { userId, publicKey, publicBoxKey, displayName, ...anchorFields(record) };
}

/** Whether the sender is the one whom a row names, perhaps under a key that has replaced that one. */
export async function isSamePerson(
  personal: DataContext,
  named: InviteIdentity | undefined,
  sender: InviteIdentity,
): Promise<boolean> {
  if (named?.userId !== sender.userId) return false;
  const record = identityToUser(await presentIdentityOf(personal, named));
  const claim = { ...keyClaim(personal, sender), record, adopt: false };
  return (await evaluatePresentedKey(claim)).accepted;
}

/** A signed profile says more than an invite does; what a handshake left says less. */
async function noteProfile(personal: DataContext, identity: InviteIdentity): Promise<void> {
  const users = Users(personal);
  const invited = identityToUser(identity);
  const known = await users.save(invited, { restoreIfDeleted: true, weakInsert: true });
  if (known.signature) return;
  const name = identity.displayName || known.name;
  const better = { ...anchorFields(invited), ...known, name };
  if (!deepEqual(better, known)) await users.save(better);
}

function identityToUser({ displayName, ...identity }: InviteIdentity): User {
  const { userId, publicKey, publicBoxKey } = identity;
  const user = { userId, name: displayName || userId, publicKey, publicBoxKey };
  const withAnchors = { ...user, ...anchorFields(identity) };
  return hasSignedUserAnchors(withAnchors) ? withAnchors : user;
}

function keyClaim(dataContext: DataContext, { userId, publicKey, publicBoxKey }: InviteIdentity) {
  return { dataContext, userId, presentedKey: publicKey, presentedBoxKey: publicBoxKey };
}
