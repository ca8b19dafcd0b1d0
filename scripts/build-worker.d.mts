/**
 * Types the worker build for TypeScript callers; the promise gives the bundle's path.
 */
export function buildWorker(outdir: string): Promise<string>;
