import type { DataContext } from '../context/data-context';
import {
  anchorFields,
  hasSignedUserAnchors,
  keySucceeds,
  sameUserIdentity,
  withoutAnchors,
} from '../data/users/signing';
import {
  setUserRowChangeGuard,
  type User,
  type UserRowChangeDecision,
  Users,
} from '../data/users/users';
import { sameAnchorList } from '../identity/anchors';
import { evaluatePresentedAnchors } from './presented-anchors';
import { evaluatePresentedKey } from './presented-key';
import { detectIdentityRotatedAway } from './rotated-away';

export interface UserRowChange {
  /** The row on record in the store that is being written. */
  existing?: User;
  incoming: User;
  personalContext: DataContext;
}

export const KEY_NOT_CONFIRMED = 'Key change is not confirmed by the anchors on record';
const ANCHORS_NOT_CONFIRMED = 'Anchor list change is not confirmed by the anchors on record';

setUserRowChangeGuard((personalContext, incoming, existing) =>
  resolveUserRowChange({ existing, incoming, personalContext }),
);

/** Decides what becomes of a profile that would change what we know of a user's key or anchors. */
export async function resolveUserRowChange({
  existing,
  incoming,
  personalContext,
}: UserRowChange): Promise<UserRowChangeDecision> {
  // Other people write a group's store, so what we know ourselves comes first.
  const personal = await Users(personalContext).get(incoming.userId);
  const base = personal?.publicKey ? personal : existing;
  if (!base?.publicKey) return apply(withSignedAnchorsOnly(incoming));

  const isOwn = incoming.userId === personalContext.userContext.userId;
  if (isOwn && personal && sameUserIdentity(incoming, personal)) {
    return apply(withAnchorsOf(personal, incoming));
  }
  // Now or never: once the new key is on our own row, no handshake finds anything changed.
  if (isOwn && personal) {
    await detectIdentityRotatedAway(personal, incoming, personalContext.userContext);
  }
  if (!sameUserIdentity(incoming, base)) {
    if (personal && !isOwn && isOnTheWay(existing, incoming, personal)) {
      return apply(withAnchorsOf(personal, incoming));
    }
    return resolveKeyChange(personalContext, base, incoming);
  }

  if (sameAnchorList(incoming.anchors, base.anchors)) return apply(incoming);
  if (!incoming.anchors?.length) return apply(withAnchorsOf(base, incoming));
  if (!base.anchors?.length) return apply(withSignedAnchorsOnly(incoming));
  if (sameAnchorList(incoming.anchors, personal?.anchors)) return apply(incoming);
  return resolveAnchorChange(personalContext, base, incoming);
}

/**
 * Whether the group takes a step towards the key on record. Whoever brings the profile has not heard of
 * the latest key either, and what its user has signed for the group counts only with this one.
 */
function isOnTheWay(known: User | undefined, incoming: User, record: User): boolean {
  const { publicKey } = incoming;
  const isEarlier = publicKey !== record.publicKey && keySucceeds(record, publicKey);
  return isEarlier && (!known || keySucceeds(incoming, known.publicKey));
}

async function resolveKeyChange(
  personalContext: DataContext,
  base: User,
  incoming: User,
): Promise<UserRowChangeDecision> {
  const { accepted, state } = await evaluatePresentedKey({
    dataContext: personalContext,
    userId: incoming.userId,
    presentedKey: incoming.publicKey,
    presentedBoxKey: incoming.publicBoxKey,
    record: base,
  });
  if (!accepted) {
    const mayYetBeConfirmed = state === 'pending' || state === 'recovery-pending';
    return { action: mayYetBeConfirmed ? 'defer' : 'refuse', reason: KEY_NOT_CONFIRMED };
  }
  const personal = await Users(personalContext).get(incoming.userId);
  return apply(withAnchorsOf(personal?.anchors?.length ? personal : base, incoming));
}

async function resolveAnchorChange(
  personalContext: DataContext,
  base: User,
  incoming: User,
): Promise<UserRowChangeDecision> {
  const verdict = await evaluatePresentedAnchors({
    dataContext: personalContext,
    userId: incoming.userId,
    recordAnchors: base.anchors,
    presentedAnchors: incoming.anchors,
  });
  if (verdict === 'pending') return { action: 'defer', reason: ANCHORS_NOT_CONFIRMED };
  return apply(verdict === 'confirmed' ? incoming : withAnchorsOf(base, incoming));
}

function apply(row: User): UserRowChangeDecision {
  return { action: 'apply', row };
}

/** The profile's signature does not cover its anchors, so whoever relays it could add their own. */
function withSignedAnchorsOnly(user: User): User {
  return hasSignedUserAnchors(user) ? user : withoutAnchors(user);
}

function withAnchorsOf(source: User, user: User): User {
  return { ...withoutAnchors(user), ...anchorFields(source) };
}
