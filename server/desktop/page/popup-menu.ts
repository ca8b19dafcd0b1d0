/*
 * Draws a list of commands at a point, kept inside the window, and reports the id of the picked
 * one. Pointer and keyboard share one highlighted index, so arrows go on from the row last pointed
 * at. The owner removes the list, also after a pick.
 */
import type { DrawnCommand, DrawnItem, Point } from './messages';
import { element, onUserEvent, type Surface } from './surface';

/** An open list of items. By pointer it leaves the focus where it is, and by keyboard it borrows it. */
export class PopupMenu {
  readonly #list = element('div', { className: 'menu', role: 'menu', popover: 'manual' });
  /**
   * Only enabled commands: separators and disabled rows get no index, so the arrows skip them.
   */
  readonly #choices: { row: HTMLElement; id: string }[] = [];
  readonly #surface: Surface;
  readonly #pick: (itemId: string) => void;
  #current?: number;

  constructor(surface: Surface, items: DrawnItem[], at: Point, pick: (itemId: string) => void) {
    this.#surface = surface;
    this.#pick = pick;
    for (const item of items) {
      this.#list.append(item === 'separator' ? element('hr', {}) : this.#drawRow(item));
    }
    onUserEvent(this.#list, 'mousedown', (event) => event.preventDefault());
    onUserEvent(this.#list, 'mouseleave', () => this.#highlight(undefined));
    surface.add(this.#list);
    this.#list.showPopover();
    // Measured once shown, as a hidden popover has no size. A list 200px wide at x = 950 in a
    // window of 1000 moves to 800; one wider than the window starts at 0.
    const { offsetWidth, offsetHeight, style } = this.#list;
    style.left = `${Math.max(0, Math.min(at.x, innerWidth - offsetWidth))}px`;
    style.top = `${Math.max(0, Math.min(at.y, innerHeight - offsetHeight))}px`;
  }

  move(step: 1 | -1): void {
    const count = this.#choices.length;
    // With nothing highlighted, down starts at the first row and up at the last: of 3 rows, (3 - 1
    // + 3) % 3 = 2. With no rows the remainder is NaN and no choice is found.
    const from = this.#current ?? (step === 1 ? -1 : count);
    const next = (from + step + count) % count;
    const choice = this.#choices[next];
    if (!choice) return;
    this.#highlight(next);
    this.#surface.focus(choice.row);
  }

  pickHighlighted(): void {
    const choice = this.#choices[this.#current ?? -1];
    if (choice) this.#pick(choice.id);
  }

  remove(): void {
    this.#list.remove();
  }

  #drawRow({ id, label, shortcut = '', isDisabled = false, isChecked }: DrawnCommand): HTMLElement {
    const row = element(
      'div',
      { className: 'item', role: 'menuitem', ariaLabel: label, ariaDisabled: String(isDisabled) },
      element('span', {}, label),
      element('kbd', {}, shortcut),
    );
    if (isChecked !== undefined) {
      Object.assign(row, { role: 'menuitemcheckbox', ariaChecked: String(isChecked) });
    }
    if (isDisabled) return row;
    const index = this.#choices.push({ row, id }) - 1;
    onUserEvent(row, 'mousemove', () => this.#highlight(index));
    onUserEvent(row, 'click', () => this.#pick(id));
    return row;
  }

  #highlight(current: number | undefined): void {
    this.#current = current;
    for (const [index, { row }] of this.#choices.entries()) {
      row.classList.toggle('current', index === current);
    }
  }
}
