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

/** Shows a sentence in the window, else as a notification. Completes once it has been dismissed. */
export async function showOnScreen(sentence: string): Promise<void> {
  const { app, dialog, popups, windows } = getDesktop();
  if (windows.all().length > 0) {
    await dialog.message({ type: 'error', title: app.name, message: sentence, detail: '' });
  } else if (!windows.isHeadless) {
    const content = {
      title: app.name,
      body: sentence,
      urgency: 'normal',
      isSilent: false,
    } as const;
    const popup = popups.show(content);
    await Promise.race([once(popup, 'click'), once(popup, 'close')]);
  }
}
