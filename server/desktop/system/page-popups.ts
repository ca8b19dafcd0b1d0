/*
 * Shows a notification from inside a hidden browser page and reports how it ended. The two
 * functions that run there share only a random id, which doubles as the name of the event that
 * closes that one notification.
 */
import { randomUUID } from 'node:crypto';
import type { StandingPage } from '../browser/hidden-page';
import type { PopupContent } from '../types';
import type { PopupEnd, PopupService } from './popups';

// The hidden page's own globals: the scripts below run there.
declare const Notification: new (title: string, options: object) => EventTarget & { close(): void };
declare const self: EventTarget;

/** The browser hands a page's notification to the system's own service, on every platform. */
export function pagePopups(page: StandingPage): PopupService {
  return async (content) => {
    // Without a session the answer is undefined, and `Popups` goes on to its next service.
    const session = await page.session();
    if (!session) return undefined;
    const id = randomUUID();
    return {
      ended: session.run(showUntilEnded, id, content).catch(() => 'close'),
      close: () => session.run(askToClose, id),
    };
  };
}

function showUntilEnded(id: string, { title, body, urgency, isSilent }: PopupContent) {
  const options = { body, silent: isSilent, requireInteraction: urgency === 'critical' };
  const notification = new Notification(title, options);
  return new Promise<PopupEnd>((resolve) => {
    // The first event decides. A close on request arrives with the id as its type, so it counts as
    // 'close', as an error does. Later calls change nothing, since a promise settles once.
    const end = ({ type }: Event) => {
      self.removeEventListener(id, end);
      notification.close();
      resolve(type === 'click' ? 'click' : 'close');
    };
    self.addEventListener(id, end);
    for (const type of ['click', 'close', 'error']) notification.addEventListener(type, end);
  });
}

function askToClose(id: string): void {
  self.dispatchEvent(new Event(id));
}
