import { signUserObject, withoutAnchors } from '../../sdk/data/users/signing';
import { type User, Users } from '../../sdk/data/users/users';
import { signAnchorChange } from '../../sdk/identity/account-statements';
import { type AnchorDocument, buildAnchorDocument } from '../../sdk/identity/anchor-document';
import {
  type AnchorRef,
  anchorListSchema,
  normalizeAnchorList,
  sameAnchorList,
} from '../../sdk/identity/anchors';
import { handOversOf } from '../../sdk/key-resolution/succession';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import { PUBLISH_ANCHORS_CALL } from '../../sdk/services/registry';
import { type Account, readProfileOfKey, signedRequest } from './account';
import { readRegistry } from './anchor-fetcher';
import { type AnchorView, describeViews, viewAnchors } from './anchor-views';
import {
  callRegistry,
  isServiceAnchor,
  requireServiceAnchor,
  sessionTokenOf,
} from './service-anchor';

/**
 * Replaces the user's anchors. Contacts take a new list only from the anchors that they have on
 * record, so those must show it first. A first list is just signed.
 */
export async function setAnchors(account: Account, given: AnchorRef[]): Promise<AnchorRef[]> {
  const anchors = normalizeAnchorList(parseInput(anchorListSchema, given, 'Invalid anchors'));
  const profile = await readProfileOfKey(account);
  const { userId, anchors: onRecord = [] } = profile;
  if (sameAnchorList(anchors, onRecord)) return anchors;

  const byHand = onRecord.filter((anchor) => !isServiceAnchor(anchor));
  const views = await viewAnchors(byHand, userId);
  const behind = views.filter(({ document }) => document && !isListIn(document, anchors));
  if (behind.length > 0) throw updateFirst(behind, profile, anchors);

  // Contacts ask the list that they have about the next one, and about a new key. Where an address is
  // mistyped, nothing would ever answer them, and a lost key could not be recovered past it.
  const next = await viewAnchors(
    anchors.filter((anchor) => !isServiceAnchor(anchor)),
    userId,
  );
  const silent = next.filter(({ document }) => !document || !isListIn(document, anchors));
  const isNewSite = ({ type, url }: AnchorRef) =>
    type === 'https' && !onRecord.some((anchor) => anchor.url === url);
  const isAnyShown = anchors.some(isServiceAnchor) || silent.length < next.length;
  if (silent.some(isNewSite) || (anchors.length > 0 && !isAnyShown)) {
    throw updateFirst(silent, profile, anchors);
  }

  const service = [...onRecord, ...anchors].find(isServiceAnchor);
  const isConfirmed = onRecord.some(isServiceAnchor) || views.some(({ document }) => document);
  // The last anchor may go unheard: an address that was mistyped could otherwise never be removed.
  if (!isConfirmed && onRecord.length > 0 && anchors.length > 0) {
    throw updateFirst(views, profile, anchors);
  }
  if (service) await publishAtService(account, anchors);
  await storeAnchors(account, anchors);
  return anchors;
}

/** An email or a passkey recovers nothing unless the service is among the anchors on record. */
export async function addServiceAnchor(account: Account, token?: string): Promise<void> {
  const { anchors: onRecord = [] } = await readProfileOfKey(account);
  if (onRecord.some(isServiceAnchor)) return;
  const anchors = normalizeAnchorList([...onRecord, requireServiceAnchor()]);
  await publishAtService(account, anchors, token);
  await setAnchors(account, anchors);
}

/**
 * An account that comes back by its kept key alone has lost its anchors: it could not be rotated, and
 * nobody would notice a thief's recovery. For a user who has just shown the mailbox too: unasked, a
 * service could make itself an anchor.
 */
export async function restoreLostAnchors(account: Account): Promise<void> {
  const { userId, anchors: onRecord = [] } = await readProfileOfKey(account);
  if (onRecord.length > 0) return;
  const view = await readRegistry(requireServiceAnchor().url, userId);
  const anchors = normalizeAnchorList(view?.document.anchors ?? []);
  if (anchors.some(isServiceAnchor)) await storeAnchors(account, anchors);
}

export async function storeAnchors(account: Account, anchors: AnchorRef[]): Promise<void> {
  // Read anew: the name may have changed while the anchors were asked.
  const profile = withoutAnchors(await readProfileOfKey(account));
  const changed = anchors.length > 0 ? { ...profile, anchors } : profile;
  const users = Users(account.userContext.userDataContext);
  await users.save(signUserObject(changed, account.keys.secretKey));
}

async function publishAtService(account: Account, anchors: AnchorRef[], token?: string) {
  const { userId } = account.userContext;
  const { publicKey } = account.keys;
  const view = await readRegistry(requireServiceAnchor().url, userId);
  if (!view?.document.keys.some((entry) => entry.publicKey === publicKey)) {
    // Whoever has taken the account there must not keep its owner from leaving.
    if (!anchors.some(isServiceAnchor)) return;
    throw new Error("The key registry does not hold this account's current key");
  }
  if (isListIn(view.document, anchors)) return;
  token ??= sessionTokenOf(userId);
  const request = signedRequest(account, (dated, key) => signAnchorChange(dated, anchors, key));
  await callRegistry(PUBLISH_ANCHORS_CALL, { ...request, token, anchors });
}

function isListIn(document: AnchorDocument, anchors: AnchorRef[]): boolean {
  return sameAnchorList(document.anchors, anchors);
}

function updateFirst(views: AnchorView[], profile: User, anchors: AnchorRef[]): Error {
  const document = JSON.stringify(documentOf(profile, anchors));
  return new Error(`Place this document at ${describeViews(views)} first: ${document}`);
}

/** With the hand-overs so far, which a contact who has been away still needs. */
function documentOf(profile: User, anchors: AnchorRef[]): AnchorDocument {
  const { userId, publicKey } = profile;
  const handOvers = handOversOf(profile);
  const currentKey = handOvers.pop() ?? { publicKey, issuedAt: new Date().toISOString() };
  return buildAnchorDocument({ userId, currentKey, anchors, handOvers });
}
