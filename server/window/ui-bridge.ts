/*
 * Lets the host run operations in the application's window and take pictures of it. Both paths get
 * their window from `requireUIWindow`, so they fail with a clear message when none is open.
 * Problems reach the caller as thrown errors, never as an empty result.
 */
import type { Screenshot, ScreenshotInput } from '../../sdk/contracts/system/host-shell-shape';
import { withTimeout } from '../../sdk/util/timers';
import { type UIBridgeOperation, uiBridgeScript } from '../../shared/ui-bridge';
import type { DesktopWindow } from '../desktop/types';
import { getUIWindow } from './registry';

/** The longest wait for the page: an open alert or confirm box of a package stalls all its scripts. */
export const UI_BRIDGE_TIMEOUT_MS = 10_000;
/**
 * Applies to JPEG only; PNG captures are requested without a quality.
 */
export const JPEG_QUALITY = 85;

/** Answers the operation's value, still in serial JSON. */
export async function runInUIWindow(
  operation: UIBridgeOperation,
  input?: unknown,
): Promise<unknown> {
  const answer = await withTimeout(
    requireUIWindow().run(uiBridgeScript(operation, input)),
    UI_BRIDGE_TIMEOUT_MS,
    `The Orvel window did not answer within ${UI_BRIDGE_TIMEOUT_MS / 1000}s`,
  );
  // `typeof null` is also "object", hence the second test.
  if (typeof answer !== 'object' || answer === null)
    throw new Error('The Orvel window gave no answer');
  // The page reports a failed operation as data; here its error text becomes an exception again.
  if (!Reflect.get(answer, 'ok')) throw new Error(String(Reflect.get(answer, 'error')));
  return Reflect.get(answer, 'value');
}

export async function captureUIWindow({
  format: wanted,
  maxWidth,
}: ScreenshotInput = {}): Promise<Screenshot> {
  // Anything other than `jpeg`, including no format, gives PNG.
  const format = wanted === 'jpeg' ? 'jpeg' : 'png';
  const quality = format === 'jpeg' ? JPEG_QUALITY : undefined;
  const capture = await requireUIWindow().capture({ format, quality, maxWidth });
  if (!capture)
    throw new Error('The Orvel window could not be captured (is it minimized or hidden?)');
  const { width, height, data } = capture;
  return { mimeType: `image/${format}`, width, height, data: data.toString('base64') };
}

export function requireUIWindow(): DesktopWindow {
  const window = getUIWindow();
  if (!window) throw new Error('No Orvel window is open');
  return window;
}
