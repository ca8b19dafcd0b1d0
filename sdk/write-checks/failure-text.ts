/** An error's name and message, as the reason of a refusal quotes them. */
export function failureToText(error: unknown): string {
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}
