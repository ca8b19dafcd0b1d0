/**
 * Types the CLI build; the promise yields the script's path.
 */
export function buildCli(outdir: string): Promise<string>;
