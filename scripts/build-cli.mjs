import { join } from 'node:path';
import { build } from 'esbuild';

/**
 * The command-line tool as one script that needs nothing beside it, and returns its path. Agents
 * start it many times a minute, and Node starts CommonJS faster than a module.
 */
export async function buildCli(outdir) {
  const outfile = join(outdir, 'orvel-cli.cjs');
  await build({
    entryPoints: ['orvel-cli/main.ts'],
    outfile,
    bundle: true,
    format: 'cjs',
    platform: 'node',
    target: 'node20',
    minify: true,
    logLevel: 'warning',
  });
  return outfile;
}
