/**
 * Types the build function for TypeScript callers; its promise carries no value.
 */
export function buildApplication(folder: string): Promise<void>;
