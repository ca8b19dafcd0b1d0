// The host as users start it: its code in one file, V8's compiled form of that code beside it,
// and a small launcher that puts the two together.
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Script } from 'node:vm';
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
  // It holds what V8 compiles before a first run. One with every function takes longer to load.
  // Stack traces take the name from the cache, so a whole path would show the builder's to users.
  const script = new Script(readFileSync(codePath, 'utf8'), { filename: codePath });
  writeFileSync(`${codePath}.cache`, script.createCachedData());
  return launcherPath;
}
