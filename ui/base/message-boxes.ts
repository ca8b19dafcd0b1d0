// Questions and messages, drawn in the page. The browser's own would stop all of it until they are
// answered: what it hears from the host, and what agents do in it.

import { isRepeatedClick } from './repeated-click';

let latest: Promise<unknown> = Promise.resolve();

/** Asks the person, and answers whether they have chosen OK, like `window.confirm`. */
export function ask(question: string): Promise<boolean> {
  return showInTurn('Question', question);
}

/** Tells the person something, and ends when they have closed the box, like `window.alert`. */
export async function tell(message: string): Promise<void> {
  await showInTurn('Message', message);
}

type Kind = 'Question' | 'Message';

/** Shows a box once the one before it has closed. */
function showInTurn(kind: Kind, text: string): Promise<boolean> {
  const answer = latest.then(() => show(kind, text));
  latest = answer.catch(() => {});
  return answer;
}

function show(kind: Kind, text: string): Promise<boolean> {
  const dialog = document.createElement('dialog');
  dialog.className = 'orvel-apps-dialog orvel-message-box';
  dialog.role = 'alertdialog';
  dialog.ariaLabel = kind;
  const paragraph = document.createElement('p');
  paragraph.textContent = text;
  const footer = document.createElement('div');
  footer.className = 'orvel-apps-dialog-actions';
  dialog.append(paragraph, footer);
  dialog.ariaDescribedByElements = [paragraph];

  return new Promise((resolve) => {
    const open = new AbortController();
    function end(isOk: boolean): void {
      open.abort(); // not by the event of the closing, before which keys could still come in
      dialog.close();
      dialog.remove();
      resolve(isOk);
    }
    for (const label of kind === 'Question' ? ['Cancel', 'OK'] : ['OK']) {
      const button = document.createElement('button');
      button.autofocus = label === 'OK';
      button.className = button.autofocus ? 'btn btn-primary' : 'btn orvel-apps-ghost';
      button.textContent = label;
      button.addEventListener('click', (event) => {
        if (!isRepeatedClick(event)) end(label === 'OK');
      });
      footer.append(button);
    }
    dialog.addEventListener('close', () => end(false));
    ignoreEarlierEnter(open.signal);
    for (const type of ['keydown', 'keyup'] as const) {
      window.addEventListener(type, keepInBox, { capture: true, signal: open.signal });
    }
    document.body.append(dialog);
    dialog.showModal();
  });
}

/** Ignores the `keypress` of a key whose `keydown` has brought up the box: it would click a button. */
function ignoreEarlierEnter(signal: AbortSignal): void {
  const options = { capture: true, signal };
  let isPressedHere = false;
  const onDown = () => {
    isPressedHere = true;
  };
  window.addEventListener('keydown', onDown, options);
  window.addEventListener('keypress', (event) => isPressedHere || event.preventDefault(), options);
}

/** Keeps keys from the window and the browser while a box is open, but for those that copy its text or zoom. */
function keepInBox(event: KeyboardEvent): void {
  event.stopImmediatePropagation();
  const { key, ctrlKey, metaKey, altKey, repeat } = event;
  const isShortcut = ctrlKey || metaKey || altKey || /^F\d/.test(key);
  // The Enter that has brought up a question must not answer it, however long it is held.
  const isHeldEnter = repeat && key === 'Enter';
  if (isHeldEnter || (isShortcut && !/^[ac0=+-]$/i.test(key))) event.preventDefault();
}
