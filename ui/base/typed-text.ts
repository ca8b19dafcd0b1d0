import { nextTurn, sleep } from '../../sdk/util/timers';
import { ask } from './message-boxes';

const isAny = (_field: Element) => true;

/** For a save that is under way when somebody leaves. It takes several calls, each a few milliseconds. */
const SAVE_PATIENCE_MS = 2000;

/** Those whose text no call has yet taken to the host. */
const typedFields = new Set<Element>();
const callsUnderWay = new Set<Promise<void>>();

export function listenForTyping(): void {
  const note = ({ type }: Event) => {
    const field = document.activeElement;
    // The editor writes some of it by itself, as what is dictated over a selection, and no `input` follows. In a
    // plain field, Enter alone is announced too.
    const isWritten = type !== 'beforeinput' || field?.matches('[contenteditable]');
    if (field && isWritten) typedFields.add(field);
  };
  // As the event comes in: the editor's library keeps it to itself.
  for (const type of ['beforeinput', 'input', 'paste']) window.addEventListener(type, note, true);
  // The browser's own question, since no other can hold up the end of a page.
  window.addEventListener('beforeunload', (event) => {
    if (isTypedTextLeft()) event.preventDefault();
  });
}

/** Of a text that is stored nobody shall be asked: apps save while one types. */
export function noteCall(args: readonly unknown[], answer: Promise<unknown>): void {
  const call = answer
    .then(() => forgetSent(args))
    .catch(() => {}) // for the caller
    .finally(() => callsUnderWay.delete(call));
  callsUnderWay.add(call);
}

function forgetSent(args: readonly unknown[]): void {
  if (typedFields.size === 0) return;
  // By words, since editors send their text in a form of its own.
  const sentWords = new Set(textsIn(args).flatMap(wordsOf));
  for (const field of typedFields) {
    const isSent = wordsOf(textOf(field)).every((word) => sentWords.has(word));
    if (isSent || !field.isConnected) typedFields.delete(field);
  }
}

/** Asks before something takes away what somebody has typed, be it in a tab that is not on show. */
export async function mayLoseTypedText(doing: string, isTaken = isAny): Promise<boolean> {
  const question = `What you have typed and not saved will be lost. ${doing} all the same?`;
  const givesUpAt = performance.now() + SAVE_PATIENCE_MS;
  while (isTypedTextLeft(isTaken) && callsUnderWay.size > 0 && performance.now() < givesUpAt) {
    await Promise.race([...callsUnderWay, sleep(SAVE_PATIENCE_MS)]);
    await nextTurn(); // until then, the save's next call has begun
  }
  if (isTypedTextLeft(isTaken) && !(await ask(question))) return false;
  if (isTaken === isAny) forgetTypedText();
  return true;
}

/** Before the page ends by itself, which nobody shall be asked about again. */
export function forgetTypedText(): void {
  typedFields.clear();
}

export function isTypedTextLeft(isTaken = isAny): boolean {
  return [...typedFields].some(
    (field) =>
      field.isConnected &&
      isTaken(field) &&
      field.matches(':read-write:not([type=search], [role=combobox])') && // which hold what is looked for
      textOf(field).trim() !== '',
  );
}

function textOf(field: Element): string {
  if ('value' in field) return String(field.value);
  // biome-ignore lint/performance/useDomNodeTextContent: that runs the lines of an editor together
  return field instanceof HTMLElement ? field.innerText : '';
}

function wordsOf(text: string): string[] {
  return text.match(/[\p{L}\p{N}]+/gu) ?? [];
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return [];
  return Object.values(value).flatMap(textsIn);
}
