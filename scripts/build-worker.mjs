import { join } from 'node:path';
import { build } from 'esbuild';
import { pageScripts } from './page-scripts.mjs';

/** Writes the script of a sandboxed package's worker into the folder, and answers its path. */
export async function buildWorker(outdir) {
  const outfile = join(outdir, 'isolate-provider-worker.bundle.js');
  await build({
    entryPoints: ['worker/provider-worker.ts'],
    outfile,
    bundle: true,
    format: 'iife',
    target: 'es2022',
    plugins: [pageScripts],
    // Every worker parses it as it starts. Names stay, for stack traces.
    minifySyntax: true,
    minifyWhitespace: true,
    logLevel: 'warning',
  });
  return outfile;
}
