/*
 * Decides whether a pressed key leaves the current control, then looks through the marked cells
 * for the next enabled control and focuses it. The search relies on the `data-grid-row` and
 * `data-grid-col` attributes and on the cells' document order. A key that finds no target keeps
 * its usual effect.
 */
import type { KeyboardEvent } from 'react';

const CONTROLS = ':is(input, textarea, select, button:not([tabindex="-1"])):enabled';

export interface GridKeysOptions {
  isColumnEditable(columnIndex: number): boolean;
  addRowButton: HTMLButtonElement | null;
}

/** Moves the focus between cells as a spreadsheet does, for a key pressed in a table's body. */
export function moveBetweenCells(
  event: KeyboardEvent<HTMLTableSectionElement>,
  options: GridKeysOptions,
): void {
  const { target, key, altKey, ctrlKey, metaKey, shiftKey } = event;
  // A control that has already handled the key, such as an open choice list, keeps it.
  if (event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (altKey || ctrlKey || metaKey || shiftKey || !(target instanceof HTMLElement)) return;
  if (!leavesControl(key, target)) return;

  // Takes cells of this table's own rows, not those of a table nested in a cell.
  const cells = [
    ...event.currentTarget.querySelectorAll<HTMLElement>(':scope > * > [data-grid-row]'),
  ];
  const index = cells.findIndex((cell) => cell.contains(target));
  const control = index < 0 ? undefined : controlTowards(key, cells, index, options);
  if (!control) return;
  event.preventDefault();
  event.stopPropagation();
  focusAndSelect(control);
}

export function focusAndSelect(control: HTMLElement): void {
  control.focus();
  if (isTextControl(control)) control.select();
}

/** Whether a key leads out of a cell's control. Left and Right first move the caret to the edge of a text. */
function leavesControl(key: string, control: HTMLElement): boolean {
  if (key === 'Enter') return !(control instanceof HTMLButtonElement);
  if (key === 'ArrowUp' || key === 'ArrowDown') return true;
  if (key !== 'ArrowLeft' && key !== 'ArrowRight') return false;
  // Checkboxes and date inputs report null, having no caret to move.
  if (!isTextControl(control) || control.selectionStart === null) return true;
  const { selectionStart, selectionEnd, value } = control;
  // Fully selected text, as `focusAndSelect` leaves it, counts as both edges, so repeated arrows
  // go on from cell to cell.
  if (selectionStart === 0 && selectionEnd === value.length) return true;
  return key === 'ArrowLeft' ? selectionEnd === 0 : selectionStart === value.length;
}

function controlTowards(
  key: string,
  cells: HTMLElement[],
  index: number,
  { isColumnEditable, addRowButton }: GridKeysOptions,
): HTMLElement | undefined {
  const { gridRow, gridCol } = cells[index]!.dataset;
  const isBackwards = key === 'ArrowUp' || key === 'ArrowLeft';
  // Enter looks in later rows for an editable column, Left and Right in every cell, so they cross
  // row ends, and Up and Down in the same column.
  const isCandidate = ({ dataset }: HTMLElement) => {
    if (key === 'Enter')
      return dataset.gridRow !== gridRow && isColumnEditable(Number(dataset.gridCol));
    return key === 'ArrowLeft' || key === 'ArrowRight' || dataset.gridCol === gridCol;
  };
  for (const cell of isBackwards ? cells.slice(0, index).reverse() : cells.slice(index + 1)) {
    const control = isCandidate(cell) && cell.querySelector<HTMLElement>(CONTROLS);
    if (control) return control;
  }
  return key === 'Enter' && addRowButton?.disabled === false ? addRowButton : undefined;
}

function isTextControl(control: HTMLElement): control is HTMLInputElement | HTMLTextAreaElement {
  return control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement;
}
