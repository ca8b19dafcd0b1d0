export function buildHost(entry: string, outdir: string): Promise<string>;
