/** Any other scheme would have the system start whatever program has claimed it. */
export function isWebOrMailLink(url: string): boolean {
  return /^(https?|mailto):/i.test(url);
}
