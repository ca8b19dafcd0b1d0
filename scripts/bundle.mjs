import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { pageScripts } from './page-scripts.mjs';

/** The bundler's options by which Node can run our TypeScript: for the host, the tests and the benches alike. */
export const nodeBundleOptions = {
  bundle: true,
  format: 'esm',
  platform: 'node',
  target: 'node20',
  packages: 'external',
  jsx: 'automatic',
  sourcemap: 'linked',
  sourcesContent: false, // Node parses the whole map at each start, and finds the sources beside it
  loader: { '.css': 'empty', '.md': 'text' },
  plugins: [pageScripts],
  logLevel: 'warning',
};

/**
 * The host as users start it. With its libraries inside, Node reads one file instead of finding
 * hundreds. It is not minified, so that its stack traces can be read without a source map, which
 * Node would parse at every start.
 */
export const hostBundleOptions = {
  ...nodeBundleOptions,
  packages: 'bundle',
  external: ['better-sqlite3-multiple-ciphers', '@napi-rs/keyring'], // native code
  sourcemap: false,
  // The libraries written as CommonJS ask for Node's own modules with `require`.
  banner: {
    js: `const require = (await import('node:module')).createRequire(import.meta.url);`,
  },
};

/**
 * Bundles each file on its own, into a folder that goes when this process ends, and answers the
 * bundles' paths. Shared chunks would be smaller, but they change the order in which modules
 * load, and modules register their handlers as they load.
 */
export async function bundlePrograms(files, options = nodeBundleOptions) {
  const outdir = makeRunFolder();
  await build({ ...options, entryPoints: files, outdir, outbase: '.' });
  return files.map((file) => join(outdir, file.replace(/\.tsx?$/, '.js')));
}

/** Makes a folder inside the checkout, where `node_modules` is found. It goes when this process ends. */
export function makeRunFolder() {
  mkdirSync('.tests', { recursive: true });
  const folder = mkdtempSync(join('.tests', 'run-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
