/*
 * Gathers the account's own keys, what its anchors show and what the registry lists into one
 * answer. The anchor check and the registry read run side by side, and the profile is read once
 * both are done.
 */
import type { KeyInfo } from '../../sdk/contracts/system/identity-shape';
import { errorMessage } from '../../sdk/util/errors';
import { type Account, type KeyCustody, readOwnProfile } from './account';
import { readRegistry } from './anchor-fetcher';
import { checkOwnAnchors } from './anchor-watch';
import { serviceAnchor } from './service-anchor';

/** Tells the account's key, anchors and registry record. The anchors are read for it, so it also raises their notices. */
export async function getKeyInfo(
  account: Account,
  custody: KeyCustody | undefined,
): Promise<Omit<KeyInfo, 'previousPublicKeys'>> {
  const { userId } = account.userContext;
  const { publicKey, publicBoxKey } = account.keys;
  // A failed registry read comes back as an `error` field, so it does not cost the caller the
  // anchors.
  const [views, registry] = await Promise.all([
    checkOwnAnchors(account, custody && (() => custody.getStagedKey(userId))),
    viewRegistry(userId),
  ]);
  const { anchors: onRecord = [] } = await readOwnProfile(account.userContext);
  return {
    userId,
    publicKey,
    publicBoxKey,
    canRotate: custody !== undefined,
    anchors: { onRecord, views: onRecord.length > 0 ? views : [] },
    ...(registry && { registry }),
  };
}

/**
 * Undefined without a service anchor's URL, which leaves `registry` out of the answer. A `url`
 * alone means that the registry gave no view.
 */
async function viewRegistry(userId: string): Promise<KeyInfo['registry']> {
  const url = serviceAnchor()?.url;
  if (!url) return undefined;
  try {
    const view = await readRegistry(url, userId);
    return view ? { url, keys: view.keys } : { url };
  } catch (error) {
    return { url, error: errorMessage(error) };
  }
}
