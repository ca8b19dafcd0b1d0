/**
 * Types the window build, whose promise carries no path; without `entry` it starts from
 * `ui/main.tsx`.
 */
export function buildWindow(outdir: string, entry?: string): Promise<void>;
