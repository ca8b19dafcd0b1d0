/*
 * Reads the picture from the browser's loaded resources, names it after its address and MIME type,
 * and tries numbered names in Downloads until one is free.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, posix } from 'node:path';
import type { Session } from '../browser/devtools-pipe';

/** Writes a picture as the page has loaded it, never over another file, and answers the path. */
export async function saveImage(session: Session, url: string): Promise<string> {
  const { frame, resources } = (await session.send('Page.getResourceTree')).frameTree;
  const resource = await session.send('Page.getResourceContent', { frameId: frame.id, url });
  const bytes = Buffer.from(resource.content, resource.base64Encoded ? 'base64' : 'utf8');
  const mimeType = resources.find((known) => known.url === url)?.mimeType ?? '';
  // "image/svg+xml" gives svg and "image/x-icon" gives icon; an unknown type falls back to png.
  const extension = /^image\/(?:x-)?([a-z0-9]+)/.exec(mimeType)?.[1] ?? 'png';

  const folder = join(homedir(), 'Downloads');
  await mkdir(folder, { recursive: true });
  for (let copy = 0; ; copy++) {
    const path = join(folder, `${nameOf(url)}${copy ? ` (${copy})` : ''}.${extension}`);
    try {
      // With "wx" the check and the creation are one step: if cat.png exists, the next try is "cat
      // (1).png".
      await writeFile(path, bytes, { flag: 'wx' });
      return path;
    } catch (error) {
      if (!(error instanceof Error && 'code' in error && error.code === 'EEXIST')) throw error;
    }
  }
}

function nameOf(url: string): string {
  const { protocol, pathname } = new URL(url);
  const name = /^(data|blob):/.test(protocol) ? '' : posix.parse(pathname).name;
  // "/pics/my%20cat.jpg" becomes "my-20cat"; an empty name becomes "image".
  return name.replace(/[^\w-]+/g, '-').slice(0, 100) || 'image';
}
