import { build } from 'esbuild';

/**
 * `import text from './file.ts?script'` gives that module, bundled for a page, as one text: what
 * the host runs in the window or a worker is checked TypeScript like the rest.
 */
export const pageScripts = {
  name: 'page-scripts',
  setup(host) {
    host.onLoad({ filter: /\.ts$/ }, async ({ path, suffix }) => {
      if (suffix !== '?script') return undefined;
      const { outputFiles } = await build({
        entryPoints: [path],
        bundle: true,
        format: 'iife',
        loader: { '.css': 'text' },
        plugins: [pageScripts],
        write: false,
      });
      return { contents: outputFiles[0].text, loader: 'text' };
    });
  },
};
