import { withTimeout } from '../../sdk/util/timers';
import { getDesktop } from '../desktop/current';

export const SECRET_CLIPBOARD_CLEAR_MS = 30_000;
// The exit waits for the clearing, and a browser that hangs must not hold it for ever.
const CLEARING_TIMEOUT_MS = 10_000;

let copied: { secret: string; clipboardClearTimer: NodeJS.Timeout } | undefined;
let clearing = Promise.resolve();

/** Puts a secret on the clipboard for a short while. A later copy starts that while again. */
export async function copySecretToClipboard(secret: string): Promise<void> {
  await clearing;
  await getDesktop().clipboard.write(secret);
  clearTimeout(copied?.clipboardClearTimer);
  const clipboardClearTimer = setTimeout(() => void clearCopiedSecret(), SECRET_CLIPBOARD_CLEAR_MS);
  copied = { secret, clipboardClearTimer };
}

/** Leaves alone whatever the user has copied since. Never fails. */
export function clearCopiedSecret(): Promise<void> {
  if (!copied) return clearing;
  const { secret, clipboardClearTimer } = copied;
  copied = undefined;
  clearTimeout(clipboardClearTimer);
  const cleared = getDesktop().clipboard.clearIfUnchanged(secret);
  clearing = withTimeout(cleared, CLEARING_TIMEOUT_MS, 'No answer').catch((error) =>
    console.error('Failed to clear a copied secret from the clipboard:', error),
  );
  return clearing;
}
