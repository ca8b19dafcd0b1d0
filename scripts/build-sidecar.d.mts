/**
 * Types the sidecar build for TypeScript callers; the promise gives the bundled script's path.
 */
export function buildSidecar(outdir: string): Promise<string>;
