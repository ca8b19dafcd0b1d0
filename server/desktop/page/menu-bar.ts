/*
 * Draws a row of menu titles with a list below the open one, and turns presses and keys into item
 * ids for a callback. set() supplies the menus and puts the bar on the surface. The pointer opens
 * lists through the titles, the keyboard through capturing listeners on the window. Both lead to
 * the same popup, and close() resets the shared state and gives the focus back before an item
 * picked from a list is reported. The bar's look is derived from that state, so it is repainted
 * after a change.
 */
import type { DrawnItem, DrawnMenu, Point } from './messages';
import { PopupMenu } from './popup-menu';
import { element, onUserEvent, type Surface } from './surface';

const BAR_HEIGHT_PX = 28;

/** The application's menus, by pointer and by keyboard. At most one list is open at a time. */
export class MenuBar {
  readonly #surface: Surface;
  readonly #pick: (itemId: string) => void;
  readonly #bar = element('div', { className: 'bar', role: 'menubar' });
  readonly #pageRoom = new CSSStyleSheet();
  #menus: DrawnMenu[] = [];
  #isShown = false;
  /** Alt or F10 has brought out the hidden bar, until it has been used. */
  #isCalledUp = false;
  /**
   * The last key pressed was Alt with no other modifier. Another key or close() clears it, so
   * releasing Alt after Alt+F doesn't call up the bar.
   */
  #isAltAlone = false;
  #popup?: PopupMenu;
  /**
   * Also undefined while the popup is a context menu, so the left and right arrows then lead
   * nowhere.
   */
  #openIndex?: number;

  constructor(surface: Surface, pick: (itemId: string) => void) {
    this.#surface = surface;
    this.#pick = pick;
    this.#bar.style.height = `${BAR_HEIGHT_PX}px`;
    onUserEvent(this.#bar, 'mousedown', (event) => event.preventDefault());
    // Presses inside the closed shadow root reach the window with the host as their target, so
    // those on the bar or a list don't close it here.
    onUserEvent(window, 'mousedown', (event) => surface.isTargetOf(event) || this.close(), true);
    onUserEvent(window, 'blur', () => this.close());
    onUserEvent(window, 'keydown', (event) => this.#onKeyDown(event), true);
    onUserEvent(window, 'keyup', (event) => this.#onKeyUp(event), true);
  }

  set(menus: DrawnMenu[], isShown: boolean): void {
    this.#menus = menus;
    this.#isShown = isShown && menus.length > 0;
    // Titles keep the order of the menus: #open() and #paint() match them by index.
    this.#bar.replaceChildren(...menus.map(({ label }, index) => this.#drawTitle(label, index)));
    this.#surface.add(this.#bar);
    this.#paint();
    this.#makeRoom();
  }

  showContextMenu(items: DrawnItem[], at: Point): void {
    this.close();
    if (!this.#surface.hasBox) this.#showPopup(items, at);
  }

  takeShortcut(event: KeyboardEvent): void {
    for (const item of this.#menus.flatMap(({ items }) => items)) {
      if (item === 'separator' || item.isDisabled || item.isShortcutNative) continue;
      if (!item.shortcut || !isShortcut(event, item.shortcut)) continue;
      event.preventDefault();
      // A held key is kept from the browser at each repeat, but picks the item once.
      if (!event.repeat) this.#pick(item.id);
    }
  }

  close(): void {
    this.#popup?.remove();
    this.#popup = undefined;
    this.#openIndex = undefined;
    this.#isCalledUp = false;
    this.#isAltAlone = false;
    this.#paint();
    this.#surface.returnFocus();
  }

  #drawTitle(label: string, index: number): HTMLElement {
    const title = element('div', { role: 'menuitem', ariaHasPopup: 'menu' }, label);
    onUserEvent(title, 'mousedown', () =>
      this.#openIndex === index ? this.close() : this.#open(index),
    );
    onUserEvent(title, 'mousemove', () => {
      if (this.#openIndex !== undefined && this.#openIndex !== index) this.#open(index);
    });
    return title;
  }

  #open(index: number): void {
    const [menu, title] = [this.#menus[index], this.#bar.children[index]];
    // With no menus, index 0 finds nothing and no list opens.
    if (!menu || !title) return;
    this.#openIndex = index;
    this.#paint();
    const { left, bottom } = title.getBoundingClientRect();
    this.#showPopup(menu.items, { x: left, y: bottom });
  }

  #openByKey(index: number): void {
    this.#open(index);
    this.#focusTitle(index);
  }

  #focusTitle(index: number): void {
    const title = this.#bar.children[index];
    if (title instanceof HTMLElement) this.#surface.focus(title);
  }

  #showPopup(items: DrawnItem[], at: Point): void {
    // Not close(), which would clear the index that #open() has just set.
    this.#popup?.remove();
    this.#popup = new PopupMenu(this.#surface, items, at, (itemId) => {
      // Closing first gives the page its focus back before the command runs.
      this.close();
      this.#pick(itemId);
    });
  }

  #onKeyDown(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, shiftKey } = event;
    this.#isAltAlone = key === 'Alt' && !ctrlKey && !metaKey && !shiftKey;
    if (key === 'F10' && !shiftKey) {
      event.preventDefault(); // the browser would go to its own menu
      this.#toggle();
      return;
    }
    if (event.altKey || (!this.#popup && !this.#isCalledUp)) return;
    const action = this.#actionOf(key);
    // Any other key closes the menu and still goes on to the page, as its default isn't prevented.
    if (!action) {
      this.close();
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    action();
  }

  #actionOf(key: string): (() => void) | undefined {
    const popup = this.#popup;
    if (key === 'Escape') return () => this.close();
    // The bar is called up but no list is open yet: any arrow or Enter opens the first menu.
    if (!popup) return /^(Arrow|Enter)/.test(key) ? () => this.#openByKey(0) : undefined;
    if (key === 'ArrowDown') return () => popup.move(1);
    if (key === 'ArrowUp') return () => popup.move(-1);
    if (key === 'ArrowRight') return () => this.#openNeighbour(1);
    if (key === 'ArrowLeft') return () => this.#openNeighbour(-1);
    if (key === 'Enter' || key === ' ') return () => popup.pickHighlighted();
    return undefined;
  }

  #openNeighbour(step: 1 | -1): void {
    const count = this.#menus.length;
    // Adding the count avoids a negative remainder: of 4 menus, a step of -1 from 0 gives (0 - 1 +
    // 4) % 4 = 3.
    if (this.#openIndex !== undefined) this.#openByKey((this.#openIndex + step + count) % count);
  }

  #onKeyUp({ key }: KeyboardEvent): void {
    if (key === 'Alt' && this.#isAltAlone) this.#toggle();
  }

  /** Goes to the bar, or back to the page. */
  #toggle(): void {
    // Read before close(), which resets both.
    const wasInUse = this.#isCalledUp || this.#popup !== undefined;
    this.close();
    if (wasInUse) return;
    this.#isCalledUp = true;
    this.#paint();
    this.#focusTitle(0);
  }

  #paint(): void {
    this.#bar.hidden = !this.#isShown && !this.#isCalledUp;
    const current = this.#openIndex ?? (this.#isCalledUp ? 0 : undefined);
    for (const [index, title] of [...this.#bar.children].entries()) {
      title.classList.toggle('current', index === current);
      title.ariaExpanded = String(index === this.#openIndex);
    }
  }

  /** The page's own title strip goes too: the window keeps the system's on every platform. */
  #makeRoom(): void {
    // A bar that is only called up lies over the page and takes no room, so the page doesn't
    // shift.
    const height = `${this.#isShown ? BAR_HEIGHT_PX : 0}px !important`;
    this.#pageRoom.replaceSync(`
      :root { --orvel-shell-top: ${height} }
      body { padding-top: ${height} }
      #titlebar { display: none !important }`);
    const sheets = document.adoptedStyleSheets;
    if (!sheets.includes(this.#pageRoom)) sheets.push(this.#pageRoom);
  }
}

/**
 * Modifiers must match exactly: "Ctrl+Z" doesn't answer to Ctrl+Shift+Z. The key comes last and is
 * compared without case, since Shift turns "z" into "Z".
 */
function isShortcut(event: KeyboardEvent, shortcut: string): boolean {
  const parts = shortcut.split('+');
  return (
    event.key.toLowerCase() === parts.at(-1)?.toLowerCase() &&
    event.ctrlKey === parts.includes('Ctrl') &&
    event.metaKey === parts.includes('Cmd') &&
    event.altKey === parts.includes('Alt') &&
    event.shiftKey === parts.includes('Shift')
  );
}
