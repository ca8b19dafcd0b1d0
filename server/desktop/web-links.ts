/** Whether a link is safe to open. By any other scheme, the system would start whatever program has claimed it. */
export function isWebOrMailLink(url: string): boolean {
  return /^(https?|mailto):/i.test(url);
}
