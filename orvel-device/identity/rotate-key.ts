import type { IdentityTools, KeyRotationResult } from '../../sdk/contracts/system/identity-shape';
import { buildAnchorDocument } from '../../sdk/identity/anchor-document';
import { handOverEntry } from '../../sdk/identity/key-succession';
import { rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { handOversOf } from '../../sdk/key-resolution/succession';
import { errorMessage } from '../../sdk/util/errors';
import { type Account, HOLDS_OLD_KEY, type KeyCustody, readProfileOfKey } from './account';
import { checkOwnAnchors } from './anchor-watch';
import { finishRotation, logWarnings } from './finish-rotation';
import { isAwaitingPlacement, publishKey, stageKey } from './publish-key';
import { isOtherService, otherServiceError } from './service-anchor';

export interface RotatingHost extends KeyCustody {
  /** Ends whatever still speaks or signs with the old key, for the rest of this run. */
  switchToKey(secretKey: string): Promise<void>;
}

type RotationRequest = NonNullable<Parameters<IdentityTools['rotateKey']>[0]>;

const CONSEQUENCES = [
  'Every other device must be paired again.',
  'A secret key that was kept for signing in is out of date. Copy the new one.',
];

const NO_ANCHOR =
  'Nobody could confirm a new key yet. Add an https anchor or a recovery email first.';

/**
 * Replaces the signing key: stage it, have every anchor list it, and only then store it. Up to
 * that point a failure leaves the old key in force and the call can be repeated; after it, the
 * next start finishes whatever this run does not.
 */
export async function rotateKey(
  account: Account,
  host: RotatingHost,
  { reason = 'rotation', ...publication }: RotationRequest,
): Promise<KeyRotationResult> {
  const { userContext, keys } = account;
  const profile = await readProfileOfKey(account);
  const { userId, anchors = [] } = profile;
  if (anchors.length === 0) throw new Error(NO_ANCHOR);
  const otherService = anchors.find(isOtherService);
  if (otherService) throw otherServiceError(otherService);
  await assertNotReplaced(account, host);

  const { secretKey, publicKey, issuedAt } = await stageKey(host, userId, keys.publicKey);
  const entry = { ...handOverEntry({ userId, publicKey, issuedAt }, keys.secretKey), reason };
  const result = { oldPublicKey: keys.publicKey, newPublicKey: publicKey, reason };
  if (isAwaitingPlacement(anchors, publication)) {
    const handOvers = handOversOf(profile);
    return {
      ...result,
      committed: false,
      restartRequired: false,
      rewrappedSecrets: 0,
      anchors: anchors.map((anchor) => ({ ...anchor, listed: false })),
      manualDocument: buildAnchorDocument({ userId, currentKey: entry, anchors, handOvers }),
      warnings: [],
    };
  }

  try {
    await publishKey(anchors, userId, { entry, secretKey }, publication);
  } catch (error) {
    await assertNotReplaced(account, host); // another device may have been faster
    throw error;
  }
  const at = new Date(issuedAt);
  await host.persistRotatedKey({ secretKey, oldPublicKey: keys.publicKey, at, reason });
  const warnings: string[] = [];
  let rewrappedSecrets = 0;
  try {
    await host.switchToKey(secretKey);
    const rotation = { oldSecretKey: keys.secretKey, newSecretKey: secretKey, issuedAt };
    const report = await finishRotation(userContext, rotation);
    rewrappedSecrets = report.rewrappedSecrets;
    warnings.push(...report.warnings);
    if (report.isComplete) await host.completeRewrap();
    await host.setStagedKey(userId, undefined);
  } catch (error) {
    warnings.push(`The rotation will be finished at the next start: ${errorMessage(error)}`);
  }
  logWarnings(warnings); // the window that asked is about to close
  host.restartAfterRotation();
  return {
    ...result,
    committed: true,
    restartRequired: true,
    rewrappedSecrets,
    anchors: anchors.map((anchor) => ({ ...anchor, listed: true })),
    warnings: [...warnings, ...CONSEQUENCES],
  };
}

/** Asks the anchors anew: placed by hand, a second successor of one key would split the account. */
async function assertNotReplaced(account: Account, custody: KeyCustody): Promise<void> {
  const { userContext } = account;
  await checkOwnAnchors(account, () => custody.getStagedKey(userContext.userId));
  const rotatedAway = await rotatedAwayNoticeOf(userContext).loadingPromise;
  if (rotatedAway()) throw new Error(HOLDS_OLD_KEY);
}
