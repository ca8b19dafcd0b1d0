import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, dirname, resolve } from 'node:path';
import { promisify } from 'node:util';
import { scratchFolder } from './scratch';

export interface NpmRegistry {
  /** Makes npm ask this registry, and no other. */
  environment: Record<string, string>;
  requestedNames: ReadonlySet<string>;
  close(): void;
}

/** A registry on loopback that offers what this checkout has installed, for a real `npm install`. */
export async function startNpmRegistry(): Promise<NpmRegistry> {
  const requestedNames = new Set<string>();
  const server = createServer(({ url = '', headers }, response) => {
    const [name = '', tarball] = decodeURIComponent(url.slice(1)).split('/-/');
    const folder = resolve('node_modules', name);
    requestedNames.add(name);
    (tarball
      ? packed(folder)
      : described(folder, `http://${headers.host}/${name}/-/package.tgz`)
    ).then(
      (body) => response.end(body),
      () => response.writeHead(404).end('{}'),
    );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const settings = {
    registry: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    cache: scratchFolder(),
    noproxy: '127.0.0.1',
    audit: 'false',
    fund: 'false',
    update_notifier: 'false',
  };
  // npm reads both spellings, and the machine may have set either.
  const environment = Object.fromEntries(
    Object.entries(settings).flatMap(([name, value]) => [
      [`npm_config_${name}`, value],
      [`NPM_CONFIG_${name.toUpperCase()}`, value],
    ]),
  );
  return { environment, requestedNames, close: () => void server.close().closeAllConnections() };
}

async function described(folder: string, tarball: string): Promise<string> {
  const manifest = JSON.parse(await readFile(resolve(folder, 'package.json'), 'utf8'));
  const { name, version } = manifest;
  const versions = { [version]: { ...manifest, dist: { tarball } } };
  return JSON.stringify({ name, 'dist-tags': { latest: version }, versions });
}

/** npm drops the first folder of every path, whatever it is called. */
async function packed(folder: string): Promise<Buffer> {
  const options = { cwd: dirname(folder), encoding: 'buffer', maxBuffer: 2 ** 28 } as const;
  return (
    await promisify(execFile)('tar', ['--hard-dereference', '-cf', '-', basename(folder)], options)
  ).stdout;
}
