/**
 * Types the kit's build function; its promise carries no value.
 */
export function buildAuthorKit(resourcesFolder: string): Promise<void>;
