// The host as users start it: its code in one file, V8's compiled form of that code beside it,
// and a small launcher that puts the two together.
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Script } from 'node:vm';
import { build } from 'esbuild';
import { hostBundleOptions } from './bundle.mjs';

/** Answers the path of the file to start. */
export async function buildHost(entry, outdir, { minify = false } = {}) {
  const [codePath, launcherPath] = ['host.cjs', 'main.js'].map((name) => join(outdir, name));
  await build({
    ...hostBundleOptions,
    minify,
    entryPoints: [entry],
    outfile: codePath,
    // Node 20 takes a code cache for scripts only, and gives them neither `import()` nor its meta.
    format: 'cjs',
    supported: { 'dynamic-import': false },
    define: { 'import.meta.url': 'launcherUrl' },
    banner: { js: "(function (require, module, launcherUrl) { 'use strict';" },
    footer: { js: '})' },
  });
  copyFileSync('scripts/host-launcher.cjs', launcherPath);
  writeFileSync(join(outdir, 'package.json'), '{ "type": "commonjs" }\n');
  // One character beyond ASCII, and V8 keeps all the millions in two bytes each. The bundler leaves
  // some, in the libraries' comments.
  const code = readFileSync(codePath, 'utf8').replace(/[^\0-\x7f]/g, escapeUnit);
  writeFileSync(codePath, code);
  // The code cache holds what V8 compiles before a first run. One with every function takes longer to load.
  // Stack traces take the name from the cache, so a whole path would show the builder's to users.
  const script = new Script(code, { filename: codePath });
  writeFileSync(`${codePath}.cache`, script.createCachedData());
  return launcherPath;
}

function escapeUnit(unit) {
  return `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`;
}
