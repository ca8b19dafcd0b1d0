import { join } from 'node:path';
import { buildAuthorKit } from './build-author-kit.mjs';
import { buildCli } from './build-cli.mjs';
import { buildHost } from './build-host.mjs';
import { buildSidecar } from './build-sidecar.mjs';
import { buildWindow } from './build-window.mjs';

/** All that the application consists of, but for Node.js and the native libraries. */
export async function buildApplication(folder) {
  await Promise.all([
    buildHost('server/main.ts', join(folder, 'server')),
    buildWindow(join(folder, 'public')),
    buildAuthorKit(folder),
    buildCli(join(folder, 'cli')),
    buildSidecar(folder),
  ]);
}
