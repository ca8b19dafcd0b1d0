import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BuildOptions, Plugin } from 'esbuild';
import { errorMessage } from '../../sdk/util/errors';
import { bundle } from './bundle';
import { PackageFault } from './package-fault';

export type ScreenBundleKind = 'routes' | 'uis';

const CALLBACKS = { routes: 'exportRoutes', uis: 'exportUIs' };

/** The window has one instance of each of these, and a screen must use that one. */
const WINDOW_MODULES: Readonly<Record<string, string>> = {
  react: 'module.exports = window.React',
  'react-dom': 'module.exports = window.ReactDOM',
  zod: 'module.exports = window.zod',
  '@orvel-app/orvel-sdk': 'module.exports = window.OrvelSDK',
  '@orvel-app/orvel-sdk/ui': 'module.exports = window.OrvelUI',
  'react/jsx-runtime': `
    const { createElement, Fragment } = window.React;
    const jsx = (type, props, key, ...children) =>
      createElement(type, key === undefined ? props : { ...props, key }, ...children);
    // Handed over one by one: React asks the items of a list for keys.
    const jsxs = (type, props, key) => jsx(type, props, key, ...props.children);
    module.exports = { Fragment, jsx, jsxs }`,
};

const windowModules: Plugin = {
  name: 'window-modules',
  setup(build) {
    build.onResolve({ filter: /^[^./]/ }, ({ path }) =>
      Object.hasOwn(WINDOW_MODULES, path) ? { path, namespace: 'window' } : undefined,
    );
    build.onLoad({ filter: /./, namespace: 'window' }, ({ path }) => ({
      contents: WINDOW_MODULES[path],
    }));
  },
};

/** Bundles `src/routes.ts` or `src/uis.ts` as the body of a function that the window calls, if there is one. */
export async function bundleScreens(
  folder: string,
  kind: ScreenBundleKind,
): Promise<string | undefined> {
  const entry = [`src/${kind}.ts`, `src/${kind}.tsx`].find((file) =>
    existsSync(join(folder, file)),
  );
  if (!entry) return undefined;
  const own = await ownOptions(folder, `${kind}.build.mjs`);
  const { text } = await bundle(folder, {
    minifyWhitespace: true,
    minifySyntax: true,
    ...own,
    stdin: {
      contents: `import { ${kind} } from './${entry}'; ${CALLBACKS[kind]}({ ${kind} });`,
      resolveDir: folder,
      sourcefile: 'the generated entry',
    },
    platform: 'browser',
    format: 'iife',
    define: { 'process.env.NODE_ENV': '"production"', ...own.define },
    plugins: [windowModules, ...(own.plugins ?? [])],
  });
  return text;
}

/** The author's further options for the bundler: the default export of that file, if there is one. */
async function ownOptions(folder: string, file: string): Promise<BuildOptions> {
  const path = join(folder, file);
  if (!existsSync(path)) return {};
  try {
    // The time in the address gets a watching build past Node's cache of modules.
    return (await import(`${pathToFileURL(path)}?${statSync(path).mtimeMs}`)).default ?? {};
  } catch (error) {
    throw new PackageFault(file, errorMessage(error));
  }
}
