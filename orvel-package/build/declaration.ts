/*
 * Bundles the package's declaration, runs it in this process and gives back its default export
 * once that proves to be a package definition. An error thrown while it runs is traced through the
 * source map to a line of the author, so that the fault names a source file and not the bundled
 * script.
 */
import { existsSync } from 'node:fs';
import { createRequire, SourceMap } from 'node:module';
import { join } from 'node:path';
import { compileFunction } from 'node:vm';
import type { PackageDefinition } from '../../sdk/define/declare/package';
import { hasKind } from '../../sdk/define/state/members';
import { errorMessage } from '../../sdk/util/errors';
import { type Bundle, bundle } from './bundle';
import { PackageFault } from './package-fault';

export const DECLARATION_FILE = 'src/package.ts';

const SCRIPT_NAME = 'package-declaration.js';
const STACK_FRAME = /package-declaration\.js:(\d+):(\d+)/g;

/** Runs the package's declaration, and none of its handlers, in this process. */
export async function loadDeclaration(folder: string): Promise<PackageDefinition> {
  if (!existsSync(join(folder, DECLARATION_FILE))) {
    throw new PackageFault(folder, `not a package folder: it has no ${DECLARATION_FILE}`);
  }
  const script = await bundle(folder, {
    entryPoints: [DECLARATION_FILE],
    platform: 'node',
    format: 'cjs',
    sourcemap: 'external',
    sourcesContent: false,
  });
  const module: { exports: { default?: unknown } } = { exports: {} };
  try {
    const run = compileFunction(script.text, ['module', 'require'], { filename: SCRIPT_NAME });
    // `require` resolves from the declaration's own path, so modules left out of the bundle are
    // looked up from the package's folder and not from this tool.
    run(module, createRequire(join(folder, DECLARATION_FILE)));
  } catch (error) {
    throw new PackageFault(placeOfThrow(error, script), errorMessage(error));
  }
  if (!hasKind(module.exports.default, 'package')) {
    throw new PackageFault(
      DECLARATION_FILE,
      'its default export must be the result of definePackage(...)',
    );
  }
  return module.exports.default as PackageDefinition;
}

/** The innermost frame that lies in the author's own sources. */
function placeOfThrow(error: unknown, { map }: Bundle): string {
  if (!(error instanceof Error) || !map) return DECLARATION_FILE;
  const sourceMap = new SourceMap(JSON.parse(map));
  // Frames come innermost first. Those from other sources, such as a library that threw on the
  // author's behalf, are passed over until one lies in `src/`.
  for (const [, line, column] of error.stack?.matchAll(STACK_FRAME) ?? []) {
    const entry = sourceMap.findEntry(Number(line) - 1, Number(column) - 1);
    if ('originalSource' in entry && entry.originalSource.startsWith('src/')) {
      return `${entry.originalSource}:${entry.originalLine + 1}`;
    }
  }
  return DECLARATION_FILE;
}
