import { type BuildFailure, type BuildOptions, build, type Message } from 'esbuild';
import { PackageFault } from './package-fault';

export interface Bundle {
  text: string;
  /** The source map, if `sourcemap` asks for one. */
  map?: string;
}

/** Runs the bundler in the package's folder, without writing anything. */
export async function bundle(folder: string, options: BuildOptions): Promise<Bundle> {
  try {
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
    const textOf = (name: string) => outputFiles.find(({ path }) => path.endsWith(name))?.text;
    return { text: textOf('bundle.js') ?? '', map: textOf('bundle.js.map') };
  } catch (error) {
    const [first, ...others] = (error as Partial<BuildFailure>).errors ?? [];
    if (!first) throw error;
    const rest = others.map((message) => `\n${placeOf(message)}: ${message.text}`).join('');
    throw new PackageFault(placeOf(first), first.text + rest);
  }
}

function placeOf({ location }: Message): string {
  return location ? `${location.file}:${location.line}:${location.column + 1}` : 'the bundler';
}
