/**
 * Recognises arrays made of strings only; an empty array passes.
 */
export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((element) => typeof element === 'string');
}
