/** The first match. A selector that is not valid matches nothing. */
export function findElement(selector: string): Element | undefined {
  // React mirrors what is typed into the `value` attribute, and whether `[value^="a"]` matches
  // would give a password away letter by letter.
  const mirrors = [...document.querySelectorAll('input[type="password" i][value]')].map(
    (field) => [field, field.getAttribute('value') ?? ''] as const,
  );
  for (const [field] of mirrors) field.removeAttribute('value');
  try {
    return document.querySelector(selector) ?? undefined;
  } catch {
    return undefined;
  } finally {
    for (const [field, value] of mirrors) field.setAttribute('value', value);
  }
}

/** Whether the element's own style hides it, whatever that of its ancestors is. */
export function isStyledHidden(element: Element): boolean {
  const { display, visibility } = getComputedStyle(element);
  return display === 'none' || visibility === 'hidden';
}

export function isDisabled(element: Element): boolean {
  return element.hasAttribute('disabled') || element.getAttribute('aria-disabled') === 'true';
}

export function isTextField(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}
