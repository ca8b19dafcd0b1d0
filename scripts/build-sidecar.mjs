import { join } from 'node:path';
import { build } from 'esbuild';

/** The sidecar as one script, and returns its path. It finds its native libraries above it. */
export async function buildSidecar(outdir) {
  const outfile = join(outdir, 'orvel-webrtc.cjs');
  await build({
    entryPoints: ['orvel-webrtc/main.ts'],
    outfile,
    bundle: true,
    format: 'cjs',
    platform: 'node',
    target: 'node20',
    external: ['node-datachannel'],
    logLevel: 'warning',
  });
  return outfile;
}

// Builds when run by itself, as by `make local`.
if (process.argv[1]?.endsWith('build-sidecar.mjs')) {
  console.log(await buildSidecar(`orvel-webrtc/bin/${process.platform}-${process.arch}`));
}
