import type { DataContext } from '../../sdk/context/data-context';
import { isContact } from '../../sdk/data/users/contacts';
import {
  dropStrangersProfile,
  findUserOnRecord,
  KEY_IS_RECOVERED,
  keyMismatchText,
  noteUndisputedMember,
} from '../../sdk/data/users/on-record';
import { anchorFields, hasSignedUserAnchors, keySucceeds } from '../../sdk/data/users/signing';
import { noteUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { type User, Users } from '../../sdk/data/users/users';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { evaluatePresentedKey } from '../../sdk/key-resolution/presented-key';
import { AS_FIRST_NOTE, UNASKED } from '../../sdk/orm/unasked';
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
  if (!isKnown) await noteUserTrustLevel(identity.userId, trustLevel, personal);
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
  if (state === 'recovery-pending') {
    await noteUndisputedMember(personal, record); // or there would be no row on which to accept the key
    throw new Error(KEY_IS_RECOVERED);
  }
  if (accepted || state === 'no-record') return;
  if (state === 'vetoed') {
    throw new Error(
      `This invite comes with another key than the one on record for "${record.name || record.userId}", and they do not use that key now. Ask them for a new invite.`,
    );
  }
  throw new Error(keyMismatchText('This invite comes with', record));
}

/**
 * Whoever a link or an invite names, under the key that they have now: what they made before goes on counting,
 * and a thief of the earlier key gets no answer. A key that replaced it without a hand-over does not follow it.
 */
export async function presentIdentityOf(
  personal: DataContext,
  identity: InviteIdentity,
): Promise<InviteIdentity> {
  const { userId, displayName } = identity;
  const record = await findUserOnRecord(personal, userId, identity.publicKey);
  if (!record || record.publicKey === identity.publicKey) return identity;
  if (!keySucceeds(record, identity.publicKey)) return identity;
  const { publicKey, publicBoxKey } = record;
  // Groups may know somebody under different keys, and one of them may show a false person.
  const rival = await findUserOnRecord(personal, userId, publicKey);
  if (rival?.publicKey !== publicKey) return identity;
  return { userId, publicKey, publicBoxKey, displayName, ...anchorFields(record) };
}

/** Stores a person as an invite presents them. A signed profile stays as it is, since it says more. */
async function noteProfile(personal: DataContext, identity: InviteIdentity): Promise<void> {
  const users = Users(personal);
  const invited = identityToUser(identity);
  const known = await users.save(invited, AS_FIRST_NOTE);
  if (known.signature) return;
  const name = identity.displayName || known.name;
  const better = { ...anchorFields(invited), ...known, name };
  if (!deepEqual(better, known)) await users.save(better, UNASKED);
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
