/** An invite's expiry, in the user's locale. */
export function expiryToText(expiresAt: string): string {
  return new Date(expiresAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
}
