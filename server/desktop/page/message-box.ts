/*
 * Shows a modal dialog and answers with the index of the chosen button. A button only records its
 * index and closes the dialog; the close event then removes it and answers, however it was closed.
 */
import type { MessageBox } from '../types';
import { element, onUserEvent, type Surface } from './surface';

const SIGNS_BY_TYPE = { info: 'i', warning: '!', error: '×' };

export function showMessageBox(
  surface: Surface,
  { type, title, message, detail, buttons = ['OK'] }: MessageBox,
  answer: (button: number) => void,
): void {
  // Closing without a button, as with Escape, answers 0: the first button.
  let chosen = 0;
  const text = element('div', {}, element('h1', {}, message), element('p', {}, detail));
  const footer = element('footer', {});
  const dialog = element(
    'dialog',
    { className: type, role: 'alertdialog', ariaLabel: title },
    element('header', {}, title),
    element('div', { className: 'sign', ariaHidden: 'true' }, SIGNS_BY_TYPE[type]),
    text,
    footer,
  );
  dialog.ariaDescribedByElements = [text];
  for (const [index, label] of buttons.entries()) {
    const button = element('button', { autofocus: index === 0 }, label);
    onUserEvent(button, 'click', () => {
      chosen = index;
      dialog.close();
    });
    footer.append(button);
  }
  onUserEvent(dialog, 'close', () => {
    dialog.remove();
    answer(chosen);
  });
  // showModal() throws unless the dialog is in the document.
  surface.add(dialog);
  dialog.showModal();
}
