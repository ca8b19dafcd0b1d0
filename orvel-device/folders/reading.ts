import type { FileHandle } from 'node:fs/promises';
import { basename } from 'node:path';
import type { FolderEntry } from '../../sdk/contracts/system/local-folders-shape';
import { batchesOf } from '../../sdk/util/batches';
import { type GrantedRoot, inFolder, type OpenFolder } from './open-folder';
import { failureAt, isMissing, pathToNames, splitPath } from './relative-path';

export interface WalkOptions {
  isRecursive: boolean;
  /** Told of each entry that cannot be read. Without it, such an entry fails the walk. */
  onUnreadable?(relPath: string, error: unknown): void;
}

/** A folder with its entries. It is open until the walk goes on. */
export interface WalkStep {
  folder: OpenFolder;
  entries: FolderEntry[];
}

/** The entries that are looked at together. So many keep the disk busy, and leave other reads their turn. */
const STATS_AT_ONCE = 64;

export function listEntries(root: GrantedRoot, relPath: string, isRecursive: boolean) {
  return inFolder(root, pathToNames(relPath), async (folder) => {
    const listed: FolderEntry[][] = [];
    for await (const { entries } of walk(folder, { isRecursive })) listed.push(entries);
    return listed.flat();
  });
}

/** Never follows a link, so it neither leaves the grant nor runs in a circle. */
export async function* walk(folder: OpenFolder, options: WalkOptions): AsyncGenerator<WalkStep> {
  const names = await folder.names();
  const entries = await describeAll(folder, names, (name, error) => {
    if (!options.onUnreadable) throw failureAt(folder.relPathOf(name), error);
    options.onUnreadable(folder.relPathOf(name), error);
  });
  for (const name of names.filter(isMisread)) {
    if (entries.some((entry) => entry.name === name)) continue;
    options.onUnreadable?.(folder.relPathOf(name), new Error(`"${name}": its name is not UTF-8`));
  }
  yield { folder, entries };
  for (const { kind, name, relPath } of options.isRecursive ? entries : []) {
    if (kind !== 'dir') continue;
    let child: OpenFolder | undefined;
    try {
      child = await folder.enter(name, { exact: true });
      yield* walk(child, options);
    } catch (error) {
      if (isMissing(error)) continue;
      if (!options.onUnreadable) throw failureAt(relPath, error);
      options.onUnreadable(relPath, error);
    } finally {
      await child?.close();
    }
  }
}

export function statEntry(root: GrantedRoot, relPath: string): Promise<FolderEntry> {
  const names = pathToNames(relPath);
  const name = names.pop();
  return inFolder(root, names, async (folder) => {
    const entry = await folder.describe(name === undefined ? '.' : await folder.spell(name));
    if (!entry) throw new Error(`"${relPath}": no such file or folder`);
    return name === undefined
      ? { ...entry, relPath: '', name: basename(root.absolutePath) }
      : entry;
  });
}

/** Fewer bytes where the file ends earlier. */
export async function readFileRange(
  root: GrantedRoot,
  relPath: string,
  offset: number,
  length: number,
): Promise<Buffer> {
  const { parentNames, name } = splitPath(relPath);
  const { handle } = await inFolder(root, parentNames, async (folder) =>
    folder.openFile(await folder.spell(name)),
  );
  return readAt(handle, offset, length).finally(() => handle.close());
}

export async function readAt(handle: FileHandle, offset: number, length: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafeSlow(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await handle.read(bytes, filled, length - filled, offset + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return bytes.subarray(0, filled);
}

/** Bytes that are no text were replaced, so that no call can reach the entry by this name. */
function isMisread(name: string): boolean {
  return name.includes('\uFFFD');
}

/** Leaves out those of the names that are not there, or cannot be read: a bad disk may fail for a single one. */
export async function describeAll(
  folder: OpenFolder,
  names: readonly string[],
  onUnreadable: (name: string, error: unknown) => void,
): Promise<FolderEntry[]> {
  const entries: FolderEntry[] = [];
  for (const batch of batchesOf(names, STATS_AT_ONCE)) {
    // All are waited for, since none may still use the folder when a failure closes it.
    const described = await Promise.allSettled(batch.map((name) => folder.describe(name)));
    for (const [index, result] of described.entries()) {
      if (result.status === 'rejected') onUnreadable(batch[index]!, result.reason);
      else if (result.value) entries.push(result.value);
    }
  }
  return entries;
}
