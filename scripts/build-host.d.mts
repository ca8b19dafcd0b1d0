/**
 * Types the host build for TypeScript callers; the promise gives the launcher's path, not the
 * bundle's.
 */
export function buildHost(
  entry: string,
  outdir: string,
  options?: { minify?: boolean },
): Promise<string>;
