/*
 * Turns the host's menus into plain items for the page to draw and carries out the one whose id
 * comes back. An id is made of menu and position, so it fits only while the menus keep their
 * order. Items with a role take look and action from STANDARD_ITEMS; the others run their own
 * click.
 */
import type { DrawnItem, Point } from '../page/messages';
import type { ContextTarget, DesktopWindow, Menu, MenuItem, ThemeSource } from '../types';
import type { LockedPage } from './locked-page';
import { STANDARD_ITEMS } from './standard-items';

/** The menus and the theme that the host has chosen for every window. */
export interface MenuSettings {
  menus: Menu[];
  buildContextMenu(target: ContextTarget): MenuItem[];
  theme: ThemeSource;
}

const CONTEXT_MENU_ID = 'context';

/** The host's half of a window's menus: has the page draw them, and acts on what is picked. */
export class WindowMenus {
  readonly #window: DesktopWindow;
  readonly #settings: MenuSettings;
  /**
   * Kept because the page sends back only an id; the next context menu replaces them.
   */
  #contextItems: MenuItem[] = [];

  constructor(window: DesktopWindow, settings: MenuSettings) {
    this.#window = window;
    this.#settings = settings;
  }

  draw(page: LockedPage): void {
    const { menus, theme } = this.#settings;
    page.ownWorld?.post({
      type: 'look',
      menus: menus.map(({ label, items }, index) => ({ label, items: drawn(items, `${index}`) })),
      isBarShown: this.#window.isMenuBarShown,
      theme,
    });
  }

  showContextMenu(page: LockedPage, target: ContextTarget, at: Point): void {
    this.#contextItems = this.#settings.buildContextMenu(target);
    const items = drawn(this.#contextItems, CONTEXT_MENU_ID);
    if (items.length > 0) page.ownWorld?.post({ type: 'contextMenu', items, at });
  }

  async pick(page: LockedPage, itemId: string): Promise<void> {
    const item = this.#itemOf(itemId);
    // The id comes from the page and may match nothing, or an item that cannot be picked.
    if (!item || item === 'separator' || item.isDisabled) return;
    if ('role' in item) {
      await STANDARD_ITEMS[item.role].act(page);
      return;
    }
    // Flipped before the click, so the handler sees the new value. The menus are drawn again even
    // if the handler throws, as the mark has changed by then.
    if (item.isChecked !== undefined) item.isChecked = !item.isChecked;
    try {
      await item.click?.(item, this.#window);
    } finally {
      if (item.isChecked !== undefined) this.draw(page);
    }
  }

  #itemOf(itemId: string): MenuItem | undefined {
    // "1/3" is the fourth item of the second menu. An id that leads nowhere gives undefined.
    const [menuId, position] = itemId.split('/');
    const items =
      menuId === CONTEXT_MENU_ID ? this.#contextItems : this.#settings.menus[Number(menuId)]?.items;
    return items?.[Number(position)];
  }
}

function drawn(items: MenuItem[], menuId: string): DrawnItem[] {
  return items.map((item, position) => {
    // Separators get no id but still count as positions, which keeps the ids in step with the
    // array.
    if (item === 'separator') return item;
    const id = `${menuId}/${position}`;
    if (!('role' in item)) {
      // A function cannot be sent to the page, so click stays behind.
      const { click, ...look } = item;
      return { id, ...look };
    }
    const { act, ...look } = STANDARD_ITEMS[item.role];
    return { id, ...look, isDisabled: item.isDisabled };
  });
}
