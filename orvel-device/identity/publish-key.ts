import type { KeyPublication } from '../../sdk/contracts/system/identity-shape';
import { hydrateKeys, newKeys } from '../../sdk/crypto/keys';
import { signKeyClaim } from '../../sdk/identity/account-statements';
import type { AnchorKeyEntry } from '../../sdk/identity/anchor-document';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { PUBLISH_KEY_CALL } from '../../sdk/services/registry';
import { environmentDelayMs } from '../../sdk/util/environment';
import { sleep } from '../../sdk/util/timers';
import type { KeyCustody } from './account';
import { readRegistry } from './anchor-fetcher';
import { type AnchorView, describeViews, entryIn, viewAnchors } from './anchor-views';
import {
  callRegistry,
  isServiceAnchor,
  requireServiceAnchor,
  sessionTokenOf,
} from './service-anchor';

interface NewKey {
  entry: AnchorKeyEntry;
  secretKey: string;
}

const DEFAULT_WAIT_MS = 60_000;
const POLL_INTERVAL_MS = 2000;

/** The key that is to replace `replaces`, or a lost one. It is the same at every retry. */
export async function stageKey(custody: KeyCustody, userId: string, replaces?: string) {
  let staged = await custody.getStagedKey(userId);
  if (!staged || staged.replaces !== replaces) {
    staged = { secretKey: newKeys().secretKey, issuedAt: new Date().toISOString(), replaces };
    await custody.setStagedKey(userId, staged);
  }
  return { ...hydrateKeys(staged.secretKey), issuedAt: staged.issuedAt };
}

/** Whether somebody has to place the document by hand, and has not yet said that they did. */
export function isAwaitingPlacement(
  anchors: readonly AnchorRef[],
  { publish, confirm }: KeyPublication,
): boolean {
  return !confirm && (publish === 'manual' || !anchors.every(isServiceAnchor));
}

/** Publishes the key at the service. A retry needs no session once the registry has it. */
async function publishKeyAtService(userId: string, { entry, secretKey }: NewKey): Promise<void> {
  const view = await readRegistry(requireServiceAnchor().url, userId);
  if (view?.document.keys.some(({ publicKey }) => publicKey === entry.publicKey)) return;
  const signed = signKeyClaim({ userId, issuedAt: entry.issuedAt }, secretKey);
  await callRegistry(PUBLISH_KEY_CALL, { userId, token: sessionTokenOf(userId), entry, signed });
}

/** Waits until every anchor shows the entry: a single one that does not is a veto. */
async function untilListed(
  anchors: readonly AnchorRef[],
  userId: string,
  { publicKey, issuedAt, authorizedBy }: AnchorKeyEntry,
): Promise<AnchorView[]> {
  const isListed = (view: AnchorView) => {
    const shown = entryIn(view, publicKey);
    // The hand-over has to be there too: contacts would otherwise take a rotation for a recovery.
    return (
      shown?.issuedAt === issuedAt &&
      shown.authorizedBy?.publicKey === authorizedBy?.publicKey &&
      shown.authorizedBy?.signature === authorizedBy?.signature
    );
  };
  const waitMs = environmentDelayMs('ORVEL_ANCHOR_WAIT_MS') ?? DEFAULT_WAIT_MS;
  const giveUpAt = performance.now() + waitMs;
  for (;;) {
    const views = await viewAnchors(anchors, userId);
    const behind = views.filter((view) => !isListed(view));
    if (behind.length === 0) return views;
    if (performance.now() >= giveUpAt) {
      throw new Error(`The new key is not listed yet at ${describeViews(behind)}`);
    }
    await sleep(POLL_INTERVAL_MS);
  }
}

/** Publishes where this host can, and answers once all anchors list the key. */
export async function publishKey(
  anchors: readonly AnchorRef[],
  userId: string,
  key: NewKey,
  { publish }: KeyPublication,
): Promise<AnchorView[]> {
  if (publish !== 'manual' && anchors.some(isServiceAnchor)) {
    // The registry goes last: it would disown the old key while the others may never follow.
    const byHand = anchors.filter((anchor) => !isServiceAnchor(anchor));
    await untilListed(byHand, userId, key.entry);
    await publishKeyAtService(userId, key);
  }
  return untilListed(anchors, userId, key.entry);
}
