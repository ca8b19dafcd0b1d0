import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Service } from '../service';
import { answerNotFound } from '../web-server';

const TYPES_BY_EXTENSION: Record<string, string> = {
  '.json': 'application/json',
  '.gz': 'application/gzip',
};

/** The files of a folder, such as the pointers and tarballs of package feeds. It lists nothing. */
export function serveFeed({ web, settings }: Service): void {
  web.get('/packages/', async (response, path) => {
    const file = await findFile(settings.feedFolder, path).catch(() => undefined);
    if (!file) return answerNotFound(response);
    response.writeHead(200, {
      'Content-Type': TYPES_BY_EXTENSION[extname(file.path)] ?? 'application/octet-stream',
      'Content-Length': file.size,
      'Cache-Control': 'no-cache', // a pointer keeps its name when it changes
    });
    if (response.req.method === 'HEAD') return response.end();
    await pipeline(createReadStream(file.path), response);
  });
}

/** Finds a file that is neither hidden nor outside the folder, wherever a link in it leads. */
async function findFile(folder: string, encodedPath: string) {
  const names = decodeURIComponent(encodedPath).split(/[/\\]/);
  if (names.some((name) => name.startsWith('.'))) return undefined;
  const root = await realpath(folder);
  const path = await realpath(join(root, ...names));
  const stats = await stat(path);
  return path.startsWith(root + sep) && stats.isFile() ? { path, size: stats.size } : undefined;
}
