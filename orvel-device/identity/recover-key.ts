import type { KeyPublication, KeyRecoveryResult } from '../../sdk/contracts/system/identity-shape';
import { type AnchorKeyEntry, buildAnchorDocument } from '../../sdk/identity/anchor-document';
import type { AnchorRef } from '../../sdk/identity/anchors';
import type { RuntimeCredentialStore } from '../runtime/types';
import { type Account, type KeyCustody, readOwnProfile } from './account';
import { readRegistry } from './anchor-fetcher';
import { storeAnchors } from './anchor-list';
import { viewAnchors, viewToOutcome } from './anchor-views';
import { isAwaitingPlacement, publishKey, stageKey } from './publish-key';
import { isServiceAnchor, requireServiceAnchor, serviceAnchor } from './service-anchor';

export interface RecoveringHost extends KeyCustody {
  /** Completes once the account runs on this device. */
  signIn(userId: string, secretKey: string): Promise<unknown>;
}

const WARNINGS = [
  'Secrets that were encrypted under the lost key stay unreadable.',
  'Each group needs a new invite from another of its Admins. Where there is none, make a new group.',
  'Other devices adopt the new key only after a waiting time, in which it can be contested.',
];
const UNCHECKED = "This account's anchors are not known here, so none of them could be checked.";

/** Publishes a new key without the lost one's signature, and signs in with it. Safe to repeat. */
export async function recoverKey(
  host: RecoveringHost,
  { userId, ...publication }: KeyPublication & { userId: string },
): Promise<KeyRecoveryResult> {
  const anchors = await findAnchors(userId, publication);
  const heeded = publication.publish === 'manual' ? anchors : await withoutSilent(anchors, userId);
  const { issuedAt, ...keys } = await stageKey(host, userId);
  const { publicKey } = keys;
  const entry: AnchorKeyEntry = { publicKey, issuedAt, reason: 'lost' };
  const warnings = anchors.length > 0 ? [...WARNINGS] : [...WARNINGS, UNCHECKED];
  if (isAwaitingPlacement(heeded, publication)) {
    const manualDocument = buildAnchorDocument({ userId, currentKey: entry, anchors });
    return { publicKey, committed: false, manualDocument, warnings };
  }

  await publishKey(heeded, userId, { entry, secretKey: keys.secretKey }, publication);
  await host.setStagedKey(userId, { secretKey: keys.secretKey, issuedAt, anchors });
  await host.signIn(userId, keys.secretKey); // signing in begins with `finishRecovery`
  return { publicKey, committed: true, warnings };
}

/** Leaves out the sites that do not answer: one that is gone, or was mistyped, would bar the only way back. */
async function withoutSilent(anchors: AnchorRef[], userId: string): Promise<AnchorRef[]> {
  const views = await viewAnchors(anchors, userId);
  return views.filter((view) => isServiceAnchor(view) || viewToOutcome(view).outcome !== 'abstain');
}

/** Puts the anchors of a recovered account on its profile. Every start tries, since an earlier one may have been cut short. */
export async function finishRecovery(
  account: Account,
  { getStagedKey, setStagedKey }: RuntimeCredentialStore,
): Promise<void> {
  try {
    const staged = await getStagedKey?.();
    if (!staged?.anchors || staged.secretKey !== account.keys.secretKey) return;
    const profile = await readOwnProfile(account.userContext);
    // A fresh store knows no anchors. One that was kept has them, and may have yet to take the new key.
    if (profile.publicKey === account.keys.publicKey && staged.anchors.length > 0) {
      await storeAnchors(account, staged.anchors);
    }
    await setStagedKey?.(undefined);
  } catch (error) {
    console.error("Could not finish the account's recovery; the next start tries again:", error);
  }
}

/** Finds the account's anchors at the registry: a host that is signed out has no profile to read them from. */
async function findAnchors(userId: string, { publish }: KeyPublication): Promise<AnchorRef[]> {
  const service = publish === 'manual' ? serviceAnchor() : requireServiceAnchor();
  const view = service && (await readRegistry(service.url, userId));
  const anchors = view?.document.anchors ?? [];
  if (publish === 'manual' || anchors.some(isServiceAnchor)) return anchors;
  const onRecord = anchors.map(({ url }) => url).join(', ') || 'none';
  throw new Error(
    `The cloud service is not an anchor of this account, so it cannot recover it. On record: ${onRecord}`,
  );
}
