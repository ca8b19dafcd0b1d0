/** An error's name and message, for where its kind matters too. */
export function failureToText(error: unknown): string {
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}
