// Questions and messages, drawn in the page. In the browser's own boxes Ctrl+W would close the
// window, and so end the application with all that is typed in it.

let latest = Promise.resolve(false);

/** Like `window.confirm`: whether the person has chosen OK. Each box waits for the one before it. */
export function ask(question: string): Promise<boolean> {
  return showInTurn(question, ['Cancel', 'OK']);
}

/** Like `window.alert`: it ends when the person has closed the box. */
export async function tell(message: string): Promise<void> {
  await showInTurn(message, ['OK']);
}

function showInTurn(text: string, buttons: string[]): Promise<boolean> {
  latest = latest.then(() => show(text, buttons));
  return latest;
}

/** Answers whether the last button was chosen. Escape chooses none. */
function show(text: string, buttons: string[]): Promise<boolean> {
  const dialog = document.createElement('dialog');
  dialog.className = 'orvel-apps-dialog text-break';
  dialog.setAttribute('role', 'alertdialog');
  dialog.setAttribute('aria-label', text);
  const paragraph = document.createElement('p');
  paragraph.textContent = text;
  const footer = document.createElement('div');
  footer.className = 'orvel-apps-dialog-actions';
  dialog.append(paragraph, footer);

  return new Promise((resolve) => {
    const open = new AbortController();
    function end(isLastChosen: boolean): void {
      open.abort(); // not by the event of the closing, before which keys could still come in
      dialog.close();
      dialog.remove();
      resolve(isLastChosen);
    }
    for (const label of buttons) {
      const isLast = label === buttons.at(-1);
      const button = document.createElement('button');
      button.className = isLast ? 'btn btn-primary' : 'btn orvel-apps-ghost';
      button.autofocus = isLast;
      button.textContent = label;
      button.addEventListener('click', () => end(isLast));
      footer.append(button);
    }
    dialog.addEventListener('close', () => end(false));
    for (const type of ['keydown', 'keyup'] as const) {
      window.addEventListener(type, keepInBox, { capture: true, signal: open.signal });
    }
    document.body.append(dialog);
    dialog.showModal();
  });
}

/** The shortcuts of the window and of the browser rest, but for those that copy the text. */
function keepInBox(event: KeyboardEvent): void {
  event.stopImmediatePropagation();
  const { key, ctrlKey, metaKey, altKey, repeat } = event;
  const isShortcut = ctrlKey || metaKey || altKey || /^F\d/.test(key);
  // The Enter that has brought up a question must not answer it, however long it is held.
  const isHeldEnter = repeat && key === 'Enter';
  if (isHeldEnter || (isShortcut && !/^[ac]$/i.test(key))) event.preventDefault();
}
