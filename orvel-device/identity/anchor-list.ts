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
import { ASKED } from '../../sdk/orm/unasked';
import { PUBLISH_ANCHORS_CALL } from '../../sdk/services/registry';
import { type Account, readOwnProfile, readProfileOfKey, signedRequest } from './account';
import { readRegistry } from './anchor-fetcher';
import { type AnchorView, describeViews, viewAnchors } from './anchor-views';
import {
  callRegistry,
  isOtherService,
  isServiceAnchor,
  otherServiceError,
  requireServiceAnchor,
  sessionTokenOf,
} from './service-anchor';

/** Replaces the user's anchors. Those on record must show the new list first, or contacts would not take it. */
export async function setAnchors(account: Account, given: AnchorRef[]): Promise<AnchorRef[]> {
  const profile = await readProfileOfKey(account);
  const { userId, anchors: onRecord = [] } = profile;
  const anchors = normalizeAnchorList(parseInput(anchorListSchema, given, 'Invalid anchors'));
  if (sameAnchorList(anchors, onRecord)) return anchors;

  const isOnRecord = ({ url }: AnchorRef) => onRecord.some((anchor) => anchor.url === url);
  const added = anchors.filter((anchor) => !isOnRecord(anchor));
  const byHand = [...onRecord, ...added].filter((anchor) => !isServiceAnchor(anchor));
  const views = await viewAnchors(byHand, userId);
  const silent = views.filter(({ document }) => !document || !isListIn(document, anchors));
  const behind = silent.filter((view) => view.document && isOnRecord(view)); // any other may be gone for good
  if (behind.length > 0) throw updateFirst(behind, profile, anchors);

  const canConfirm = (list: AnchorRef[]) =>
    list.some((anchor) => isServiceAnchor(anchor) || !silent.some(({ url }) => url === anchor.url));
  const hasServiceMoved = onRecord.every(isOtherService) && anchors.some(isServiceAnchor);
  const isConfirmed = onRecord.length === 0 || hasServiceMoved || canConfirm(onRecord);
  // A removal needs no confirmation: an address that is gone could otherwise never be removed.
  if (added.length > 0 && !(isConfirmed && canConfirm(anchors))) {
    throw updateFirst(silent, profile, anchors);
  }
  if ([...onRecord, ...anchors].some(isServiceAnchor)) await publishAtService(account, anchors);
  await storeAnchors(account, anchors);
  return anchors;
}

/** Whether the service can recover this account: it goes by its own list of anchors, contacts by the profile's. */
export async function isServiceOnRecord({ userContext }: Account): Promise<boolean> {
  const { userId, anchors = [] } = await readOwnProfile(userContext);
  if (!anchors.some(isServiceAnchor)) return false;
  const view = await readRegistry(requireServiceAnchor().url, userId);
  return view?.document.anchors.some(isServiceAnchor) ?? false;
}

/**
 * Makes the service an anchor, in place of any other: the former address of one that has moved would bar every new key.
 * The service gets the list before the sites show it, so that no second session is needed once they do.
 */
export async function addServiceAnchor(account: Account): Promise<void> {
  if (await isServiceOnRecord(account)) return;
  await restoreLostAnchors(account);
  const { anchors: onRecord = [] } = await readProfileOfKey(account);
  const sites = onRecord.filter(({ type }) => type !== 'orvel-services');
  const anchors = normalizeAnchorList([...sites, requireServiceAnchor()]);
  await publishAtService(account, anchors);
  await setAnchors(account, anchors);
}

/**
 * Takes the anchors from the service for an account that came back by its kept key alone: it could not be rotated, and
 * nobody would notice a thief's recovery. Only for a user who has just shown the mailbox, since a service could
 * otherwise make itself an anchor.
 */
export async function restoreLostAnchors(account: Account): Promise<void> {
  const { userId, publicKey, anchors: onRecord = [] } = await readProfileOfKey(account);
  if (onRecord.length > 0) return;
  const view = await readRegistry(requireServiceAnchor().url, userId);
  const { keys = [], anchors = [] } = view?.document ?? {};
  const isRecordOfKey = keys.some((entry) => entry.publicKey === publicKey);
  if (isRecordOfKey && anchors.some(isServiceAnchor)) {
    await storeAnchors(account, normalizeAnchorList(anchors));
  }
}

export async function storeAnchors(account: Account, anchors: AnchorRef[]): Promise<void> {
  // Read anew: the name may have changed while the anchors were asked.
  const profile = withoutAnchors(await readProfileOfKey(account));
  const changed = anchors.length > 0 ? { ...profile, anchors } : profile;
  const users = Users(account.userContext.userDataContext);
  await users.save(signUserObject(changed, account.keys.secretKey), ASKED);
}

async function publishAtService(account: Account, anchors: AnchorRef[]): Promise<void> {
  const { userId } = account.userContext;
  const { publicKey } = account.keys;
  const document = (await readRegistry(requireServiceAnchor().url, userId))?.document;
  if (!document?.keys.some((entry) => entry.publicKey === publicKey)) {
    // A list without the service passes: its owner must be able to leave one at which somebody else has taken the
    // account.
    if (!anchors.some(isServiceAnchor)) return;
    throw new Error("The key registry does not hold this account's current key");
  }
  if (isListIn(document, anchors)) return;
  const token = sessionTokenOf(userId);
  const request = signedRequest(account, (dated, key) => signAnchorChange(dated, anchors, key));
  await callRegistry(PUBLISH_ANCHORS_CALL, { ...request, token, anchors });
}

function isListIn(document: AnchorDocument, anchors: AnchorRef[]): boolean {
  return sameAnchorList(document.anchors, anchors);
}

function updateFirst(views: AnchorView[], profile: User, anchors: AnchorRef[]): Error {
  const service = views.find(isOtherService);
  if (service) return otherServiceError(service);
  const document = JSON.stringify(documentOf(profile, anchors));
  return new Error(`Place this document at ${describeViews(views)} first: ${document}`);
}

/** The document to place at an anchor, with the hand-overs so far: a contact who has been away still needs them. */
function documentOf(profile: User, anchors: AnchorRef[]): AnchorDocument {
  const { userId, publicKey } = profile;
  const handOvers = handOversOf(profile);
  const currentKey = handOvers.pop() ?? { publicKey, issuedAt: new Date().toISOString() };
  return buildAnchorDocument({ userId, currentKey, anchors, handOvers });
}
