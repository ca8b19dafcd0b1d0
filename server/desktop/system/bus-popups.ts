/*
 * Shows popups through the notification service on the session bus. Each call checks that the
 * service answers, makes sure its signals are heard, sends the popup and files a resolver under
 * the id it gets back. A signal or close() then settles that popup's end. Without a bus or a
 * service the result is undefined.
 */
import { deferred } from '../../../sdk/util/deferred';
import type { AppPaths, PopupContent } from '../types';
import { type Bus, type BusMessage, sessionBus } from './bus';
import { APP_NAME, DESKTOP_ENTRY } from './installation';
import type { PopupEnd, PopupService } from './popups';

const SERVICE = 'org.freedesktop.Notifications';
const URGENCIES: readonly PopupContent['urgency'][] = ['low', 'normal', 'critical'];
/**
 * As timeouts, -1 leaves the time to the service and 0 means the popup never expires.
 */
const [USUAL_TIME, UNTIL_DISMISSED] = [-1, 0];

/** Linux's notification service. The browser's popups bear its name, and need a window. */
export function busPopups({ icon }: AppPaths): PopupService {
  const endsById = new Map<unknown, (end: PopupEnd) => void>();
  let listening: Promise<unknown> | undefined;

  // The first end counts: a close signal that follows a click finds no entry. Nor do ids of other
  // programs' popups, whose signals may arrive here too.
  function endPopup(id: unknown, end: PopupEnd): void {
    endsById.get(id)?.(end);
    endsById.delete(id);
  }

  function listen(bus: Bus): Promise<unknown> {
    const signal = (member: string) => ({ sender: SERVICE, interface: SERVICE, member });
    return Promise.all([
      bus.listen(signal('ActionInvoked'), (id) => endPopup(id, 'click')),
      bus.listen(signal('NotificationClosed'), (id) => endPopup(id, 'close')),
    ]);
  }

  return async (content) => {
    const bus = await sessionBus();
    const [capabilities] = (await ask(bus, 'GetCapabilities').catch(() => undefined)) ?? [];
    if (!bus || !Array.isArray(capabilities)) return undefined;
    // All popups share one pair of listeners, and it is in place before the first is sent, so no
    // early click is missed.
    listening ??= listen(bus);
    await listening;

    const { title, body, urgency } = content;
    // Escaped, since another person wrote the text, and markup can hold links and load pictures.
    const text = capabilities.includes('body-markup') ? escapeMarkup(body) : body;
    const timeout = urgency === 'critical' ? UNTIL_DISMISSED : USUAL_TIME;
    // The 0 means that no earlier popup is replaced. "default" is the action invoked by a click on
    // the popup itself.
    const input = [APP_NAME, 0, icon, plain(title), plain(text), ['default', 'Open']];
    const [id] =
      (await ask(bus, 'Notify', {
        signature: 'susssasa{sv}i',
        body: [...input, hintsOf(content), timeout],
      })) ?? [];
    const { promise: ended, resolve } = deferred<PopupEnd>();
    endsById.set(id, resolve);
    async function close(): Promise<void> {
      if (!endsById.has(id)) return;
      // Ended before the service is asked, so its own close signal then finds nothing left to do.
      endPopup(id, 'close');
      await ask(bus, 'CloseNotification', { signature: 'u', body: [id] });
    }
    return { ended, close };
  };
}

async function ask(
  bus: Bus | undefined,
  member: string,
  input?: Pick<BusMessage, 'signature' | 'body'>,
): Promise<unknown[] | undefined> {
  const path = '/org/freedesktop/Notifications';
  return bus?.call(SERVICE, { path, interface: SERVICE, member, ...input });
}

/**
 * Pairs of a name and a typed value, as `a{sv}` needs. The urgency is sent as its place in the
 * list: "critical" becomes 2.
 */
function hintsOf({ urgency, isSilent }: PopupContent): unknown[] {
  const sound = urgency === 'critical' ? 'alarm-clock-elapsed' : 'message-new-instant';
  return [
    ['urgency', ['y', URGENCIES.indexOf(urgency)]],
    ['desktop-entry', ['s', DESKTOP_ENTRY]],
    isSilent ? ['suppress-sound', ['b', true]] : ['sound-name', ['s', sound]],
  ];
}

function escapeMarkup(text: string): string {
  // The ampersand goes first, or "<" would end up as "&amp;lt;".
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

/** The bus drops the connection of whoever sends it a zero byte in a text. */
function plain(text: string): string {
  return text.replaceAll('\0', '');
}
