/*
 * Runs a small HTTP server over one folder and records the name of each file requested, in order
 * of arrival.
 */
import { createReadStream } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import { after } from 'node:test';

/** Serves the files of a folder on loopback until the test ends. */
export async function serveFolder(folder: string): Promise<{ url: string; requests: string[] }> {
  const requests: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    requests.push(basename(url));
    // Only the last part of the path counts: `/a/b.js` reads `b.js` directly in the folder.
    createReadStream(join(folder, basename(url)))
      .on('error', () => response.writeHead(404).end())
      .pipe(response);
  });
  // Port 0 lets the system choose a free port, known only once listening.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  after(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}
