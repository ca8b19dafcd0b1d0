import assert from 'node:assert/strict';
import { cpSync, readFileSync } from 'node:fs';
import { build } from 'esbuild';
import { buildWorker } from './build-worker.mjs';
import { leaveOutLibraries, librariesSource } from './window-libraries.mjs';

/** Puts the page and all that it loads into one folder, where `index.html` opens as a local file. */
export async function buildWindow(outdir, entry = 'ui/main.tsx') {
  const mode = process.env.NODE_ENV === 'development' ? 'development' : 'production';
  const { version } = JSON.parse(readFileSync('package.json', 'utf8'));
  const options = {
    outdir,
    bundle: true,
    platform: 'browser',
    format: 'iife', // browsers refuse module scripts in a local file
    target: 'es2022',
    jsx: 'automatic',
    loader: { '.woff': 'file', '.woff2': 'file' },
    define: {
      'process.env.NODE_ENV': JSON.stringify(mode),
      ORVEL_VERSION: JSON.stringify(version),
    },
    // Names stay: people read the window's stack traces in the console logs.
    minifySyntax: true,
    minifyWhitespace: true,
    sourcemap: 'linked',
    logLevel: 'warning',
  };
  const names = new Set();
  await build({ ...options, entryPoints: { app: entry }, plugins: [leaveOutLibraries(names)] });
  const stdin = { contents: librariesSource(names), resolveDir: '.' };
  await build({ ...options, stdin, entryNames: 'libraries', plugins: [mendMarkdownReader] });
  await buildWorker(outdir); // the host looks for it beside the page
  cpSync('public', outdir, { recursive: true });
}

/**
 * The editor's library reads a line's first code before the formats that lead up to it, and so cuts in
 * two a later format that holds the code: "**a** and **b `c`**". What begins first must be read first.
 */
const mendMarkdownReader = {
  name: 'mend-markdown-reader',
  setup(build) {
    build.onLoad({ filter: /LexicalMarkdown\.(dev|prod)\.js$/ }, ({ path }) => {
      const source = readFileSync(path, 'utf8');
      const condition =
        /(\w+\.startIndex\s*<=\s*\w+\.startIndex)\s*&&\s*\w+\.endIndex\s*>=\s*\w+\.endIndex/;
      assert.match(source, condition);
      return { contents: source.replace(condition, '$1') };
    });
  },
};
