// The host as users start it: its code in one file, V8's compiled form of that code beside it,
// and a small launcher that puts the two together. Compiling is a third of a plain start.
import { execFile } from 'node:child_process';
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { hostBundleOptions } from './bundle.mjs';

/** Answers the path of the file to start. */
export async function buildHost(entry, outdir) {
  const [codePath, launcherPath] = ['host.cjs', 'main.js'].map((name) => join(outdir, name));
  await build({
    ...hostBundleOptions,
    entryPoints: [entry],
    outfile: codePath,
    // Node 20 takes a code cache for scripts only, and gives them neither `import()` nor its meta.
    format: 'cjs',
    supported: { 'dynamic-import': false },
    define: { 'import.meta.url': 'launcherUrl' },
    banner: { js: "(function (require, module, launcherUrl) { 'use strict';" },
    footer: { js: '})' },
  });
  copyFileSync('scripts/host-launcher.mjs', launcherPath);
  await promisify(execFile)(process.execPath, ['scripts/write-code-cache.mjs', codePath]);
  return launcherPath;
}
