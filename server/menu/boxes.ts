/*
 * Wraps the desktop's message box for two recurring needs: a question that must be confirmed
 * before something happens, and the report of an error.
 */
import { getDesktop } from '../desktop/current';
import type { MessageBox } from '../desktop/types';

/** Warns, and answers whether the user chose `action`. "Cancel" is the default. */
export async function confirm(
  action: string,
  texts: Pick<MessageBox, 'title' | 'message' | 'detail'>,
): Promise<boolean> {
  const buttons = ['Cancel', action];
  const chosen = await getDesktop().dialog.message({ type: 'warning', ...texts, buttons });
  // The box answers with a button's index. With `action` "Enable", 1 gives true and 0, "Cancel",
  // gives false; an index beyond the list also gives false.
  return buttons[chosen] === action;
}

export async function showFailure(message: string, error: unknown): Promise<void> {
  const detail = String(error);
  await getDesktop().dialog.message({ type: 'error', title: 'Error', message, detail });
}
