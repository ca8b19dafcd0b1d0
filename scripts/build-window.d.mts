export function buildWindow(outdir: string): Promise<void>;
