/*
 * Types the host's bundler options and the helpers that bundle programs into a folder removed at
 * exit.
 */
import type { BuildOptions } from 'esbuild';

export const hostBundleOptions: BuildOptions;
export function bundlePrograms(files: string[], options?: BuildOptions): Promise<string[]>;
export function makeRunFolder(): string;
