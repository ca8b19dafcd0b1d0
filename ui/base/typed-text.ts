const typedFields = new WeakSet<Element>();

export function listenForTyping(): void {
  const note = () => document.activeElement && typedFields.add(document.activeElement);
  // As the event comes in: the editor's library keeps it to itself.
  for (const type of ['input', 'paste']) window.addEventListener(type, note, true);
}

/**
 * Whether the page still holds what somebody has typed, be it in a tab that is not on show. It may have
 * been saved: only its screen knows.
 */
export function isTypedTextLeft(): boolean {
  const fields = document.querySelectorAll(':read-write:not([type=search])');
  return [...fields].some(
    (field) => typedFields.has(field) && ('value' in field ? field.value : field.textContent),
  );
}
