import { peekUserContext } from '../../sdk/context/current';
import { rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { errorMessage } from '../../sdk/util/errors';
import { withTimeout } from '../../sdk/util/timers';
import { checkOwnAnchors } from '../identity/anchor-watch';
import { leaveRetiredKey } from '../identity/retired-key';
import { getDeviceRuntime } from '../runtime/device-runtime';

// Someone is waiting, and may well be offline.
const ANCHORS_TIMEOUT_MS = 4000;

/**
 * Signing out forgets the key. If another device has replaced it, of which this one may not have
 * heard yet, the secrets that only this device holds could never be read again.
 */
export async function prepareSignOut(): Promise<void> {
  const userContext = peekUserContext();
  if (!userContext) return;
  try {
    const { keys } = getDeviceRuntime(userContext).connectionManager.localDevice;
    const account = { userContext, keys };
    const check = checkOwnAnchors(account);
    await withTimeout(check, ANCHORS_TIMEOUT_MS, 'No answer').catch(() => {});
    const notice = (await rotatedAwayNoticeOf(userContext).loadingPromise)();
    if (notice) await leaveRetiredKey(account, notice);
  } catch (error) {
    console.warn(`Could not leave the old key for the new one: ${errorMessage(error)}`);
  }
}
