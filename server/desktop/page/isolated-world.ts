// Runs in a script world of its own, which shares the document with the page and nothing else.
// Nothing else can reach the host, and the listeners here stand before all of the page's.
import { isWebOrMailLink } from '../web-links';
import { MenuBar } from './menu-bar';
import { showMessageBox } from './message-box';
import { BRIDGE_EVENT, type ToHost, type ToPage } from './messages';
import { onUserEvent, Surface } from './surface';

declare function desktopSend(text: string): void;

const MIDDLE_BUTTON = 1;

let nearWorld: MessagePort | undefined;
addEventListener(BRIDGE_EVENT, meetNearWorld, { once: true, capture: true });
// Keeps the browser from ending the page by its shortcuts, in each frame and also while a box is open.
// The page still hears them.
onUserEvent(window, 'keydown', (event) => endsPage(event) && event.preventDefault(), true);
const draw = window === window.top ? serveTopFrame() : undefined;

Object.assign(globalThis, {
  desktopReceive(message: ToPage) {
    if (message.type === 'bridge') nearWorld?.postMessage(message.text);
    else draw?.(message);
  },
});

function tell(message: ToHost): void {
  desktopSend(JSON.stringify(message));
}

function meetNearWorld(event: Event): void {
  nearWorld = event instanceof MessageEvent ? event.ports[0] : undefined;
  if (nearWorld) nearWorld.onmessage = ({ data }) => tell({ type: 'bridge', text: String(data) });
}

function serveTopFrame(): (message: ToPage) => void {
  const surface = new Surface();
  const bar = new MenuBar(surface, (itemId) => tell({ type: 'pick', itemId }));
  const tellFocus = () => tell({ type: 'focus', isFocused: document.hasFocus() });
  onUserEvent(window, 'focus', tellFocus);
  onUserEvent(window, 'blur', tellFocus);
  onUserEvent(window, 'DOMContentLoaded', () => {
    tell({ type: 'ready' });
    tellFocus();
  });
  afterThePage('keydown', (event) => bar.takeShortcut(event));
  afterThePage('keydown', refuseBrowserCommand);
  afterThePage('click', followLink);
  afterThePage('auxclick', followLink);
  afterThePage('contextmenu', askForContextMenu);
  afterThePage('dragover', refuseStrayDrop);
  afterThePage('drop', refuseStrayDrop);

  return (message) => {
    if (message.type === 'look') {
      surface.setTheme(message.theme);
      bar.set(message.menus, message.isBarShown);
    } else if (message.type === 'contextMenu') {
      bar.showContextMenu(message.items, message.at);
    } else if (message.type === 'box') {
      const { box, boxId } = message;
      bar.close();
      showMessageBox(surface, box, (button) => tell({ type: 'answer', boxId, button }));
    }
  };
}

/** Acts on what the page has left alone. Added anew as each event comes in, so it is the last. */
function afterThePage<Type extends keyof WindowEventMap>(
  type: Type,
  act: (event: WindowEventMap[Type]) => void,
): void {
  const actLast = (event: WindowEventMap[Type]) => {
    if (event.isTrusted && !event.defaultPrevented) act(event);
  };
  const moveToTheEnd = () => {
    removeEventListener(type, actLast);
    addEventListener(type, actLast);
  };
  addEventListener(type, moveToTheEnd, { capture: true });
}

/** Closes the window, or reloads it without what was typed there. */
function endsPage({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  if (key === 'F5') return true;
  return (ctrlKey || metaKey) && (shiftKey ? /^(?:w|q|F4)$/i : /^(?:w|F4)$/i).test(key);
}

/** Stops the keys of a browser: new window or tab, open, source, downloads, bookmark, history and save. */
function refuseBrowserCommand(event: KeyboardEvent): void {
  const isCommand = navigator.platform.startsWith('Mac') ? event.metaKey : event.ctrlKey;
  if (isCommand && !event.altKey && /^[ntoujdhs]$/i.test(event.key)) event.preventDefault();
}

function followLink(event: MouseEvent): void {
  const link = linkOf(event);
  if (!link || event.button > MIDDLE_BUTTON) return;
  const staysInPage = link.hasAttribute('download') || link.getAttribute('href')?.startsWith('#');
  if (staysInPage && !asksForAnotherWindow(event)) return;
  event.preventDefault(); // an empty address would even reload the page
  if (isWebOrMailLink(link.href)) tell({ type: 'link', url: link.href });
}

/** Such a click opens a window of the browser, which covers ours, as if that had closed, until the host closes it. */
function asksForAnotherWindow({ button, ctrlKey, metaKey, shiftKey }: MouseEvent): boolean {
  return button !== 0 || ctrlKey || metaKey || shiftKey;
}

/** Stops a file or link that is dropped where nothing takes it: the browser would open it in a window of its own. */
function refuseStrayDrop(event: DragEvent): void {
  const [element] = event.composedPath();
  const { dataTransfer } = event;
  if (element instanceof Element && dataTransfer && takesDrop(element, dataTransfer.types)) return;
  event.preventDefault();
  if (dataTransfer) dataTransfer.dropEffect = 'none';
}

function takesDrop(field: Element, types: readonly string[]): boolean {
  if (field.matches('[type=file]')) return types.includes('Files');
  if (!field.matches(':read-write')) return false;
  const isPlain = field.matches('input, textarea');
  return types.includes('text/plain') || (types.includes('text/html') && !isPlain);
}

function askForContextMenu(event: MouseEvent): void {
  event.preventDefault();
  const [element] = event.composedPath();
  const linkUrl = linkOf(event)?.href;
  tell({
    type: 'context',
    at: { x: event.clientX, y: event.clientY },
    target: {
      isEditable: element instanceof HTMLElement && element.matches(':read-write'),
      hasSelection: String(getSelection()) !== '',
      linkUrl: linkUrl && isWebOrMailLink(linkUrl) ? linkUrl : undefined,
      imageUrl: element instanceof HTMLImageElement ? element.currentSrc : undefined,
    },
  });
}

function linkOf(event: Event): HTMLAnchorElement | undefined {
  return event
    .composedPath()
    .find(
      (target): target is HTMLAnchorElement =>
        target instanceof HTMLAnchorElement && target.hasAttribute('href'),
    );
}
