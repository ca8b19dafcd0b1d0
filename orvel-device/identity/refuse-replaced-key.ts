import { hydrateKeys } from '../../sdk/crypto/keys';
import { verifySuccession } from '../../sdk/identity/key-succession';
import type { StagedKey } from '../../sdk/identity/staged-key';
import { withTimeout } from '../../sdk/util/timers';
import { readRegistry } from './anchor-fetcher';
import { serviceAnchor } from './service-anchor';

// How long to wait for the answer: somebody is at the window, and may well be offline.
const TIMEOUT_MS = 4000;

const REPLACED =
  'This secret key has been replaced by a newer one. Sign in with that, or from another device.';

/** Refuses to sign in with a replaced key, which would open an empty account. Only the key's own signature tells. */
export async function refuseReplacedKey(
  { userId, secretKey }: { userId: string; secretKey: string },
  staged: StagedKey | undefined,
): Promise<void> {
  const service = serviceAnchor();
  const { publicKey: recordPublicKey } = hydrateKeys(secretKey);
  if (!service) return;
  const reading = readRegistry(service.url, userId);
  const view = await withTimeout(reading, TIMEOUT_MS, 'No answer').catch(() => undefined);
  const { keys = [], handOvers = [] } = view?.document ?? {};
  const successor = [...keys, ...handOvers].find((entry) =>
    verifySuccession({ userId, recordPublicKey, entry }),
  );
  // After a rotation that was cut short here, only the replaced key can finish it.
  const stagedKey = staged && hydrateKeys(staged.secretKey).publicKey;
  if (successor && successor.publicKey !== stagedKey) throw new Error(REPLACED);
}
