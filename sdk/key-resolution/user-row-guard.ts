import type { DataContext } from '../context/data-context';
import {
  anchorFields,
  hasSignedUserAnchors,
  keySucceeds,
  replacesKeyOf,
  sameUserIdentity,
  withoutAnchors,
} from '../data/users/signing';
import {
  setUserRowChangeGuard,
  type User,
  type UserRowChangeDecision,
  Users,
} from '../data/users/users';
import { anchorsToAsk } from '../identity/anchor-hooks';
import type { AnchorListVerdict } from '../identity/anchor-verdicts';
import { sameAnchorList } from '../identity/anchors';
import type { AnchorQuestion } from './ask-beside';
import { evaluatePresentedAnchors } from './presented-anchors';
import { evaluatePresentedKey } from './presented-key';
import { detectIdentityRotatedAway } from './rotated-away';

export interface UserRowChange {
  /** The row on record in the store that is being written. */
  existing?: User;
  incoming: User;
  personalContext: DataContext;
  /** How to ask the anchors. By default the decision waits for their answer; with `askBeside` it waits for nobody. */
  putToAnchors?(question: AnchorQuestion): AnchorListVerdict | Promise<AnchorListVerdict>;
}

export const KEY_NOT_CONFIRMED = 'Key change is not confirmed by the anchors on record';
const ANCHORS_NOT_CONFIRMED = 'Anchor list change is not confirmed by the anchors on record';

setUserRowChangeGuard((personalContext, incoming, existing) =>
  resolveUserRowChange({ existing, incoming, personalContext }),
);

/** Decides what becomes of a profile that would change what we know of a user's key or anchors. */
export async function resolveUserRowChange(change: UserRowChange): Promise<UserRowChangeDecision> {
  const { existing, incoming, personalContext } = change;
  // Other people write a group's store, so what we know ourselves comes first.
  const personal = await Users(personalContext).get(incoming.userId);
  const base = personal?.publicKey ? personal : existing;
  if (!base?.publicKey) return apply(withSignedAnchorsOnly(incoming));

  const isOwn = incoming.userId === personalContext.userContext.userId;
  if (isOwn && personal && sameUserIdentity(incoming, personal)) {
    return apply(withAnchorsOf(personal, incoming));
  }
  if (!sameUserIdentity(incoming, base)) {
    // An anchor may still list the key that we have just replaced, and would bring it back.
    if (isOwn && replacesKeyOf(base, incoming))
      return { action: 'refuse', reason: KEY_NOT_CONFIRMED };
    if (personal && !isOwn && isOnTheWay(existing, incoming, personal)) {
      return apply(withAnchorsOf(personal, incoming));
    }
    return resolveKeyChange(change, base);
  }

  if (sameAnchorList(incoming.anchors, base.anchors)) return apply(incoming);
  if (!incoming.anchors?.length) return apply(withAnchorsOf(base, incoming));
  if (!base.anchors?.length) return apply(withSignedAnchorsOnly(incoming));
  if (sameAnchorList(incoming.anchors, personal?.anchors)) return apply(incoming);
  return resolveAnchorChange(change, base);
}

/**
 * Whether the profile has a later key than the group knows, though not the latest. Whoever brings it has not heard of
 * that either, and what its user has signed for the group counts only with this one.
 */
function isOnTheWay(known: User | undefined, incoming: User, record: User): boolean {
  const { publicKey } = incoming;
  const isEarlier = publicKey !== record.publicKey && keySucceeds(record, publicKey);
  return isEarlier && (!known || keySucceeds(incoming, known.publicKey));
}

async function resolveKeyChange(
  { incoming, personalContext, putToAnchors = askAndWait }: UserRowChange,
  base: User,
): Promise<UserRowChangeDecision> {
  const { userId, publicKey, publicBoxKey } = incoming;
  const { userContext } = personalContext;
  if (anchorsToAsk(base).length === 0) return { action: 'refuse', reason: KEY_NOT_CONFIRMED };
  const verdict = await putToAnchors({
    topic: [userContext.eventNamePrefix, base, publicKey, publicBoxKey],
    async ask() {
      // Our own key was replaced elsewhere. Once the new one is on our row, no handshake finds anything changed.
      if (userId === userContext.userId) {
        await detectIdentityRotatedAway(base, incoming, userContext);
      }
      const { accepted, state } = await evaluatePresentedKey({
        dataContext: personalContext,
        userId,
        presentedKey: publicKey,
        presentedBoxKey: publicBoxKey,
        record: base,
      });
      if (accepted) return 'confirmed';
      return state === 'pending' || state === 'recovery-pending' ? 'pending' : 'vetoed';
    },
  });
  if (verdict !== 'confirmed') {
    return { action: verdict === 'pending' ? 'defer' : 'refuse', reason: KEY_NOT_CONFIRMED };
  }
  const personal = await Users(personalContext).get(userId);
  return apply(withAnchorsOf(personal?.anchors?.length ? personal : base, incoming));
}

async function resolveAnchorChange(
  { incoming, personalContext, putToAnchors = askAndWait }: UserRowChange,
  base: User,
): Promise<UserRowChangeDecision> {
  const { userId, anchors } = incoming;
  const verdict = await putToAnchors({
    topic: [personalContext.userContext.eventNamePrefix, base, anchors],
    ask: () =>
      evaluatePresentedAnchors({
        dataContext: personalContext,
        userId,
        recordAnchors: base.anchors,
        presentedAnchors: anchors,
        signedBy: hasSignedUserAnchors(incoming) ? base.publicKey : undefined,
      }),
  });
  if (verdict === 'pending') return { action: 'defer', reason: ANCHORS_NOT_CONFIRMED };
  return apply(verdict === 'confirmed' ? incoming : withAnchorsOf(base, incoming));
}

function askAndWait({ ask }: AnchorQuestion): Promise<AnchorListVerdict> {
  return ask();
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
