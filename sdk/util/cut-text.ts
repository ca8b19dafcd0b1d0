/** At most `maxLength` characters, and never half of a surrogate pair, which a store would alter. */
export function cutText(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replace(/\p{Surrogate}$/u, '');
}
