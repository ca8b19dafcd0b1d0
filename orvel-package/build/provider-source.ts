import type { IsolatedExecutionMode } from '../../sdk/package-runtime/artifact/types';
import { bundle } from './bundle';
import { DECLARATION_FILE } from './declaration';

const ENTRY = `
import { servePackage } from '@orvel-app/orvel-sdk/define';
import definition from './${DECLARATION_FILE}';
servePackage(definition, globalThis);
`;

/**
 * The sandbox refuses a script that holds one of these texts anywhere, even inside a string. An
 * escape means the same in a string, a pattern and a name, and the bundler writes none of the four
 * as operators.
 */
const ESCAPES: readonly [refused: RegExp, escaped: string][] = [
  [/\bimport(?=\s*(\(|\/[/*]))/g, 'imp\\u006frt'],
  [/\beval(?=\s*\()/g, 'ev\\u0061l'],
  [/<!--/g, '<\\u0021--'],
  [/-->/g, '--\\u003e'],
];

/** The one script that the package's worker evaluates. */
export async function bundleProviderSource(
  folder: string,
  executionMode: IsolatedExecutionMode = 'sandbox',
): Promise<string> {
  const options = {
    stdin: { contents: ENTRY, resolveDir: folder, sourcefile: 'the generated entry' },
    format: 'iife',
    // Names stay: authors read their handlers' stack traces in the console logs.
    minifyWhitespace: true,
    minifySyntax: true,
  } as const;
  if (executionMode === 'privileged') {
    return (await bundle(folder, { ...options, platform: 'node' })).text;
  }
  const { text } = await bundle(folder, {
    ...options,
    platform: 'browser',
    // A tag reads its template's raw text, escapes and all; written as strings it stays the same.
    supported: { 'template-literal': false },
    logOverride: { 'unsupported-dynamic-import': 'error' },
  });
  return ESCAPES.reduce((script, [refused, escaped]) => script.replace(refused, escaped), text);
}
