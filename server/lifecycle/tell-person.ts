import { once } from 'node:events';
import { deferred } from '../../sdk/util/deferred';
import { getDesktop } from '../desktop/current';

const { promise: windowSettled, resolve } = deferred<void>();

/** Notes that the first window has opened, or could not be. */
export const noteWindowSettled: () => void = resolve;

/** The one road from the host to the person at this machine, for a sentence that they must read. */
export async function tellPerson(sentence: string): Promise<void> {
  console.error(sentence);
  await windowSettled;
  await showOnScreen(sentence);
}

/** Shows a sentence in the window, else as a notification. Completes once dismissed, if anybody can see it. */
export async function showOnScreen(sentence: string): Promise<void> {
  const { app, dialog, popups, windows } = getDesktop();
  const title = app.name;
  if (windows.isHeadless) return;
  if (windows.all().length > 0) {
    await dialog.message({ type: 'error', title, message: sentence, detail: '' });
  } else {
    const popup = popups.show({ title, body: sentence, urgency: 'normal', isSilent: false });
    await Promise.race([once(popup, 'click'), once(popup, 'close')]);
  }
}
