import { rmSync } from 'node:fs';
import { buildAuthorKit } from './build-author-kit.mjs';
import { buildCli } from './build-cli.mjs';
import { buildHost } from './build-host.mjs';
import { buildWindow } from './build-window.mjs';
import './layers.mjs';

rmSync('dist', { recursive: true, force: true });
await Promise.all([
  buildHost('server/main.ts', 'dist/server'),
  buildWindow('dist/public'),
  buildAuthorKit('dist'),
  buildCli('dist/cli'),
]);
