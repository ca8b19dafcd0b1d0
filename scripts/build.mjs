import { rmSync } from 'node:fs';
import { build } from 'esbuild';
import { buildWindow } from './build-window.mjs';
import { hostBundleOptions } from './bundle.mjs';
import './layers.mjs';

rmSync('dist', { recursive: true, force: true });
await Promise.all([
  build({ ...hostBundleOptions, entryPoints: ['server/main.ts'], outdir: 'dist/server' }),
  buildWindow('dist/public'),
]);
