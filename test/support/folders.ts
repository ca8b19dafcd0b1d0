import assert from 'node:assert/strict';
import { createCipheriv } from 'node:crypto';
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { OpenFolder } from '../../orvel-device/folders/open-folder';
import type { FolderJob, LocalFoldersTools } from '../../sdk/contracts/system/local-folders-shape';
import { eventually } from './eventually';
import { scratchFolder } from './scratch';

/** A scratch folder that holds these files. */
export function folderWith(contentsByPath: Record<string, string | Uint8Array> = {}): string {
  const root = realpathSync(scratchFolder());
  for (const [relPath, contents] of Object.entries(contentsByPath)) {
    mkdirSync(dirname(join(root, relPath)), { recursive: true });
    writeFileSync(join(root, relPath), contents);
  }
  return root;
}

/** For one test, the disk fails for whatever has this name, as a damaged one may. */
export function makeUnreadable(t: TestContext, unreadable: string): void {
  const { stat } = OpenFolder.prototype;
  t.mock.method(OpenFolder.prototype, 'stat', function (this: OpenFolder, name: string) {
    if (name !== unreadable) return stat.call(this, name);
    return Promise.reject(Object.assign(new Error('i/o error'), { code: 'EIO', syscall: 'lstat' }));
  });
}

/** Noise that is the same on every run, and so is cut into the same blocks. */
export function noise(mebibytes: number, seed = 0): Buffer {
  const cipher = createCipheriv('aes-128-ctr', Buffer.alloc(16, seed), Buffer.alloc(16));
  return cipher.update(Buffer.alloc(mebibytes * 1024 * 1024));
}

export async function jobEnd(
  tools: Pick<LocalFoldersTools, 'getJob'>,
  started: { jobId: string } | Promise<{ jobId: string }>,
): Promise<FolderJob> {
  const { jobId } = await started;
  return eventually(async () => {
    const job = await tools.getJob({ jobId });
    assert.notEqual(job.status, 'running');
    return job;
  });
}
