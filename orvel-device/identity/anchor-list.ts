import type { UserContext } from '../../sdk/context/user-context';
import { userVar } from '../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { signUserObject, withoutAnchors } from '../../sdk/data/users/signing';
import { type User, Users } from '../../sdk/data/users/users';
import { signAnchorChange, verifyAnchorChange } from '../../sdk/identity/account-statements';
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
import { PUBLISH_ANCHORS_CALL, type RegistryView } from '../../sdk/services/registry';
import { type Account, readOwnProfile, readProfileOfKey, signedRequest } from './account';
import { readRegistry } from './anchor-fetcher';
import { type AnchorView, describeViews, viewAnchors } from './anchor-views';
import {
  callRegistry,
  isOtherService,
  isServiceAnchor,
  otherServiceError,
  requireServiceAnchor,
  serviceAnchor,
  sessionTokenOf,
} from './service-anchor';

const NOT_PUBLISHED = 'The cloud service does not show the new anchors. Try again later.';

/**
 * Replaces the user's anchors. Contacts take a new list only from the anchors that they have on
 * record, so those must show it first. A first list is just signed.
 */
export async function setAnchors(account: Account, given: AnchorRef[]): Promise<AnchorRef[]> {
  const profile = await readProfileOfKey(account);
  const { userId, anchors: onRecord = [] } = profile;
  const wanted = parseInput(anchorListSchema, given, 'Invalid anchors');
  const elsewhere = wanted.length > 0 ? await addedElsewhere(account, onRecord) : [];
  const anchors = normalizeAnchorList([...wanted, ...elsewhere]);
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
  // Only an addition has to be confirmed: an address that is gone could otherwise never be removed.
  if (added.length > 0 && !(isConfirmed && canConfirm(anchors))) {
    throw updateFirst(silent, profile, anchors);
  }
  if ([...onRecord, ...anchors].some(isServiceAnchor)) await publishAtService(account, anchors);
  await storeAnchors(account, anchors);
  return anchors;
}

/**
 * Whether the service can recover this account, by an email or a passkey: it goes by its own list of
 * the anchors, and the contacts by that on the profile.
 */
export async function isServiceOnRecord({ userContext }: Account): Promise<boolean> {
  const { userId, anchors = [] } = await readOwnProfile(userContext);
  if (!anchors.some(isServiceAnchor)) return false;
  const view = await readRegistry(requireServiceAnchor().url, userId);
  return view?.document.anchors.some(isServiceAnchor) ?? false;
}

/** An account has one service. One that has moved would bar every new key under its old address. */
export async function addServiceAnchor(account: Account): Promise<void> {
  if (await isServiceOnRecord(account)) return;
  const { anchors: onRecord = [] } = await readProfileOfKey(account);
  // A user without anchors has just shown the mailbox, and may have lost them: see `restoreLostAnchors`.
  const isSigned = onRecord.length > 0;
  const known = [...onRecord, ...(await addedElsewhere(account, onRecord, { isSigned }))];
  const sites = known.filter(({ type }) => type !== 'orvel-services');
  const anchors = normalizeAnchorList([...sites, requireServiceAnchor()]);
  // The service gets the list before the sites show it, so that no second session is needed once they do.
  await publishAtService(account, anchors);
  await setAnchors(account, anchors);
}

/**
 * What another of the user's devices has added, and this one has yet to hear of, as far as the service
 * knows. It has to show the user's signature, or it could make itself an anchor. A site that is silent is
 * left out: it would bar every recovery, and nobody could remove it here.
 */
async function addedElsewhere(
  account: Account,
  onRecord: AnchorRef[],
  { isSigned = true } = {},
): Promise<AnchorRef[]> {
  const listed = await listedAtService(account, { isSigned }).catch(() => []);
  const added = listed.filter(({ url }) => !onRecord.some((anchor) => anchor.url === url));
  const views = await viewAnchors(added, account.userContext.userId);
  return views.flatMap(({ type, url, document }) => (document ? { type, url } : []));
}

/** Nothing unless the service has this key, and counts itself among its anchors. */
async function listedAtService(account: Account, { isSigned = false } = {}): Promise<AnchorRef[]> {
  const { userContext, keys } = account;
  const service = serviceAnchor();
  const view = service && (await readRegistry(service.url, userContext.userId));
  if (!view?.document.keys.some(({ publicKey }) => publicKey === keys.publicKey)) return [];
  if (isSigned && !(await isNewWordOfUser(account, view))) return [];
  const { anchors } = view.document;
  return anchors.some(isServiceAnchor) ? normalizeAnchorList(anchors) : [];
}

/** An older one than the list that this device knows could bring back a service that the user has left. */
async function isNewWordOfUser(
  { userContext, keys }: Account,
  { document: { anchors }, signedAnchors: signed }: RegistryView,
): Promise<boolean> {
  const check = { userId: userContext.userId, recordPublicKey: keys.publicKey };
  if (!signed || !verifyAnchorChange({ ...check, signed }, anchors)) return false;
  const anchorsSetAt = anchorsSetAtOf(userContext);
  await anchorsSetAt.ensureLoaded();
  return Date.parse(Object(signed.contents).issuedAt) > anchorsSetAt();
}

function anchorsSetAtOf(userContext: UserContext) {
  return userVar('anchorsSetAt', { defaultValue: 0, userContext });
}

/**
 * An account that comes back by its kept key alone has lost its anchors: it could not be rotated, and
 * nobody would notice a thief's recovery. For a user who has just shown the mailbox too: unasked, a
 * service could make itself an anchor.
 */
export async function restoreLostAnchors(account: Account): Promise<void> {
  const { anchors: onRecord = [] } = await readProfileOfKey(account);
  if (onRecord.length > 0) return;
  const anchors = await listedAtService(account);
  if (anchors.length > 0) await storeAnchors(account, anchors);
}

export async function storeAnchors(account: Account, anchors: AnchorRef[]): Promise<void> {
  // Read anew: the name may have changed while the anchors were asked.
  const profile = withoutAnchors(await readProfileOfKey(account));
  const changed = anchors.length > 0 ? { ...profile, anchors } : profile;
  const users = Users(account.userContext.userDataContext);
  await users.save(signUserObject(changed, account.keys.secretKey), ASKED);
  await updateVariable(anchorsSetAtOf(account.userContext), () => Date.now());
}

async function publishAtService(account: Account, anchors: AnchorRef[]): Promise<void> {
  const { userId } = account.userContext;
  const { publicKey } = account.keys;
  const readDocument = async () =>
    (await readRegistry(requireServiceAnchor().url, userId))?.document;
  const document = await readDocument();
  if (!document?.keys.some((entry) => entry.publicKey === publicKey)) {
    // Whoever has taken the account there must not keep its owner from leaving.
    if (!anchors.some(isServiceAnchor)) return;
    throw new Error("The key registry does not hold this account's current key");
  }
  if (isListIn(document, anchors)) return;
  const token = sessionTokenOf(userId);
  const request = signedRequest(account, (dated, key) => signAnchorChange(dated, anchors, key));
  await callRegistry(PUBLISH_ANCHORS_CALL, { ...request, token, anchors });
  // Contacts ask the service, and would never take a list that it does not show.
  const published = await readDocument();
  if (!published || !isListIn(published, anchors)) throw new Error(NOT_PUBLISHED);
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

/** With the hand-overs so far, which a contact who has been away still needs. */
function documentOf(profile: User, anchors: AnchorRef[]): AnchorDocument {
  const { userId, publicKey } = profile;
  const handOvers = handOversOf(profile);
  const currentKey = handOvers.pop() ?? { publicKey, issuedAt: new Date().toISOString() };
  return buildAnchorDocument({ userId, currentKey, anchors, handOvers });
}
