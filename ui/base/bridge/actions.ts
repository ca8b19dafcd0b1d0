/*
 * Clicks, types and scrolls in the page for a caller that names elements by selector. A click or
 * an entry first finds its element, checks that it can be used, brings it into view and focuses
 * it, and only then acts. A failed check is answered as a result with an error text and is not
 * thrown. Typing goes two ways: a field gets its value and the events that announce it, while
 * editable content gets a paste that its editor may handle itself.
 */
import type { UIActionResult, UIScrollInput } from '../../../sdk/contracts/system/host-shell-shape';
import { findElement, isDisabled, isStyledHidden, isTextField } from './elements';

const DEFAULT_SCROLL_PIXELS = 300;

export function doClick(selector: string): UIActionResult {
  const element = findElement(selector);
  if (!element) return notFound(selector);
  // A click made by script would reach a hidden element too, though no user could do the same.
  if (isStyledHidden(element)) return failure(`Element is hidden: ${selector}`);
  // The browser ignores `click()` on a disabled button, which would otherwise be reported as a
  // success.
  if (isDisabled(element)) return failure(`Element is disabled: ${selector}`);
  approach(element);
  if (element instanceof HTMLElement) element.click();
  // An icon drawn as vector graphics has no `click` of its own.
  else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  return { success: true };
}

export async function doSet(
  selector: string,
  text: string,
  { clear = false, pressEnter = false }: { clear?: boolean; pressEnter?: boolean } = {},
): Promise<UIActionResult> {
  const element = findElement(selector);
  if (!element) return notFound(selector);
  // Also true for an element inside an editor, since being editable is inherited.
  const isEditable = element instanceof HTMLElement && element.isContentEditable;
  if (!isTextField(element) && !isEditable) return failure(`Element is not an input: ${selector}`);
  if (isDisabled(element)) return failure(`Element is disabled: ${selector}`);
  approach(element);
  if (isTextField(element)) typeIntoField(element, text, clear);
  else await typeIntoContent(element, text, clear);
  if (pressEnter) pressEnterOn(element);
  return { success: true };
}

/** Answers before the scrolling has ended. */
export function doScroll({ selector, x, y, direction, amount }: UIScrollInput): UIActionResult {
  const target = selector ? findElement(selector) : (findScreen() ?? window);
  if (!target) return notFound(String(selector));
  const pixels = amount ?? DEFAULT_SCROLL_PIXELS;
  // A direction overrides the offset on its own axis only: `down` with no amount and an `x` of 50
  // scrolls 300 down and 50 to the right.
  const along = (back: string, forth: string, offset = 0) =>
    direction === back ? -pixels : direction === forth ? pixels : offset;
  target.scrollBy({
    left: along('left', 'right', x),
    top: along('up', 'down', y),
    behavior: 'smooth',
  });
  return { success: true };
}

/** The box that scrolls in the middle of the window: the application's page itself never does. */
function findScreen(): Element | undefined {
  // The elements come topmost first, so the innermost box that has more content than room is found
  // before those around it.
  return document
    .elementsFromPoint(innerWidth / 2, innerHeight / 2)
    .find(
      (element) =>
        element.scrollHeight > element.clientHeight &&
        /auto|scroll/.test(getComputedStyle(element).overflowY),
    );
}

function approach(element: Element): void {
  // Jumps without animation, so the element is in place before the action that follows.
  element.scrollIntoView({ behavior: 'instant', block: 'center' });
  if (element instanceof HTMLElement || element instanceof SVGElement) element.focus();
}

function typeIntoField(
  field: HTMLInputElement | HTMLTextAreaElement,
  text: string,
  clear: boolean,
): void {
  // Avoids the setter that React puts on the field, or it would see no change when the event comes.
  Reflect.set(Object.getPrototypeOf(field), 'value', clear ? text : field.value + text, field);
  // Both events bubble, so that listeners on an ancestor hear them. `data` holds only the new
  // text, even when it was added to an older one.
  field.dispatchEvent(new InputEvent('input', { bubbles: true, data: text }));
  field.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Pastes a text into an editor, which keeps a document of its own that only its events change. */
async function typeIntoContent(element: Element, text: string, clear: boolean): Promise<void> {
  const selection = window.getSelection();
  selection?.selectAllChildren(element);
  // With `clear` everything stays selected and the paste replaces it. Otherwise the caret goes to
  // the end and the text is appended.
  if (!clear) selection?.collapseToEnd();
  await new Promise((resolve) => setTimeout(resolve)); // the editor hears of the selection by an event
  const options = { bubbles: true, cancelable: true };
  // There is nothing to paste, so this either deletes the selected content or, without `clear`,
  // does nothing.
  if (text === '') {
    const deletion = new InputEvent('beforeinput', {
      ...options,
      inputType: 'deleteContentBackward',
    });
    // `dispatchEvent` returns false if the editor cancelled the event because it did the deletion
    // itself. Deleting again would then touch its document behind its back.
    if (clear && element.dispatchEvent(deletion)) document.execCommand('delete');
    return;
  }
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const paste = new ClipboardEvent('paste', { ...options, clipboardData });
  // A paste event made by script inserts nothing by itself, so the text is put in here unless a
  // listener has cancelled the event.
  if (element.dispatchEvent(paste)) document.execCommand('insertText', false, text);
}

/**
 * Sends the three events of a real key press in their order, with `keyCode` for listeners that
 * still read it.
 */
function pressEnterOn(element: Element): void {
  for (const type of ['keydown', 'keypress', 'keyup']) {
    element.dispatchEvent(
      new KeyboardEvent(type, { bubbles: true, key: 'Enter', code: 'Enter', keyCode: 13 }),
    );
  }
}

function notFound(selector: string): UIActionResult {
  return failure(`Element not found: ${selector}`);
}

function failure(error: string): UIActionResult {
  return { success: false, error };
}
