import type { ThemeSource } from '../types';
import styles from './surface.css?text';

/** The place where menus and boxes are drawn: a closed shadow root, which the page can't read or reach into. */
export class Surface {
  readonly #host = document.createElement('desktop-surface');
  readonly #root = this.#host.attachShadow({ mode: 'closed' });
  readonly #content = element('div', { className: 'surface' });
  #focusedInPage?: Element | null;

  constructor() {
    this.#root.append(element('style', {}, styles), this.#content);
    // The page's shortcuts rest while a box is open. The keys keep their own effects in the box.
    for (const type of ['keydown', 'keyup'] as const) {
      onUserEvent(window, type, (event) => this.hasBox && event.stopImmediatePropagation(), true);
    }
  }

  get hasBox(): boolean {
    return this.#content.querySelector('dialog[open]') !== null;
  }

  add(child: HTMLElement): void {
    if (!this.#host.isConnected) document.documentElement.append(this.#host);
    this.#content.append(child);
  }

  isTargetOf(event: Event): boolean {
    return event.target === this.#host;
  }

  /** Borrows the focus for a menu item, so that a screen reader reads it out. */
  focus(item: HTMLElement): void {
    this.#focusedInPage ??= document.activeElement;
    item.tabIndex = -1;
    item.focus({ preventScroll: true });
  }

  returnFocus(): void {
    const element = this.#focusedInPage;
    this.#focusedInPage = undefined;
    if (element instanceof HTMLElement) element.focus({ preventScroll: true });
  }

  setTheme(theme: ThemeSource): void {
    this.#content.style.colorScheme = theme === 'system' ? 'light dark' : theme;
  }
}

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children);
  return made;
}

/** Listens to an event, but for those that a script has made up. */
export function onUserEvent<Type extends keyof WindowEventMap>(
  target: EventTarget,
  type: Type,
  listener: (event: WindowEventMap[Type]) => unknown,
  capture = false,
): void {
  const isGenuine = (event: Event): event is WindowEventMap[Type] => event.isTrusted;
  target.addEventListener(type, (event) => isGenuine(event) && listener(event), { capture });
}
