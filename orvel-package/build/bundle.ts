/*
 * Runs esbuild in memory for the declaration, the provider script and the screens, and turns its
 * errors into a PackageFault that names file, line and column.
 */
import { type BuildFailure, type BuildOptions, build, type Message } from 'esbuild';
import { PackageFault } from './package-fault';

export interface Bundle {
  text: string;
  /** The source map, if `sourcemap` asks for one. */
  map?: string;
}

const STYLES_ARE_LEFT_OUT =
  'Left out: the CSS that a screen imports. packages/README.md in the workspace says how to show it.';

/** Runs the bundler in the package's folder, without writing anything. */
export async function bundle(folder: string, options: BuildOptions): Promise<Bundle> {
  try {
    // The order matters: callers may override what stands before `...options`, but not what
    // follows, since the code below looks for outputs named after `bundle.js`.
    const { outputFiles } = await build({
      target: 'es2022',
      jsx: 'automatic',
      legalComments: 'none',
      ...options,
      absWorkingDir: folder,
      bundle: true,
      outfile: 'bundle.js',
      write: false,
      logLevel: 'silent',
    });
    // esbuild puts imported CSS into an output of its own beside the script, and that output is
    // not returned.
    if (outputFiles.some(({ path }) => path.endsWith('.css'))) console.warn(STYLES_ARE_LEFT_OUT);
    const textOf = (name: string) => outputFiles.find(({ path }) => path.endsWith(name))?.text;
    return { text: textOf('bundle.js') ?? '', map: textOf('bundle.js.map') };
  } catch (error) {
    const [first, ...others] = (error as Partial<BuildFailure>).errors ?? [];
    // Without a list of errors it is no failed build, so it goes on unchanged.
    if (!first) throw error;
    const rest = others.map((message) => `\n${placeOf(message)}: ${message.text}`).join('');
    throw new PackageFault(placeOf(first), first.text + rest);
  }
}

function placeOf({ location }: Message): string {
  // esbuild counts lines from 1 but columns from 0: a stray character at column 18 is told as 19.
  return location ? `${location.file}:${location.line}:${location.column + 1}` : 'the bundler';
}
