// Every access to a granted folder passes here. Checking a path and then using it would leave a
// moment in which a folder on the way can be swapped for a link. So a folder is opened first, the
// system is asked where the open folder really lies, and its entries are then addressed through
// the descriptor. Where descriptors have no path (all but Linux), real paths are used instead, and
// are checked again after opening.
import { type BigIntStats, constants, existsSync } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, readdir, readlink, realpath } from 'node:fs/promises';
import { isAbsolute, join, relative, sep } from 'node:path';
import type { FolderEntry } from '../../sdk/contracts/system/local-folders-shape';
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { isMissing, isReservedName, MissingDisk, PathRefusal } from './relative-path';

export type GrantedRoot = Pick<LocalFolderGrant, 'absolutePath' | 'isMountPoint'>;

export interface Descent {
  /** Missing folders are made. */
  create?: boolean;
  /** Takes the name as it is, since it is our own or was listed: no link is followed, and the reserved folder is open. */
  exact?: boolean;
}

const DESCRIPTORS = '/proc/self/fd';
const HAS_DESCRIPTOR_PATHS = process.platform === 'linux' && existsSync(DESCRIPTORS);
// `O_NONBLOCK` is for pipes: opening one would otherwise wait for a writer.
const READ_FLAGS = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Runs `use` on the folder that these names lead to from the root. */
export async function inFolder<Result>(
  root: GrantedRoot,
  names: readonly string[],
  use: (folder: OpenFolder) => Promise<Result>,
  descent: Descent = {},
): Promise<Result> {
  let folder = await OpenFolder.openRoot(root);
  try {
    for (const name of names) {
      const parent = folder;
      folder = await parent.enter(name, descent);
      await parent.close();
    }
    return await use(folder);
  } finally {
    await folder.close();
  }
}

export class OpenFolder {
  /** Where it really lies in the grant; empty for the root. */
  readonly relPath: string;
  readonly #root: string;
  readonly #realPath: string;
  readonly #handle: FileHandle | undefined;

  private constructor(root: string, realPath: string, handle: FileHandle | undefined) {
    this.#root = root;
    this.#realPath = realPath;
    this.#handle = handle;
    this.relPath = relative(root, realPath).split(sep).join('/');
  }

  /** Opens a granted folder. Its path must still be a real one, with a disk if it had one. */
  static async openRoot({ absolutePath, isMountPoint }: GrantedRoot): Promise<OpenFolder> {
    const root = await OpenFolder.#open(absolutePath, absolutePath, (realPath) => {
      if (realPath === absolutePath) return;
      throw new PathRefusal('Permission denied: the granted folder has been replaced by a link');
    });
    try {
      if (!isMountPoint || (await root.isMountPoint())) return root;
      throw new MissingDisk(
        'The disk of the granted folder is not there. If the folder needs none now, grant it again',
      );
    } catch (error) {
      await root.close();
      throw error;
    }
  }

  static async #open(root: string, path: string, check: PlaceCheck): Promise<OpenFolder> {
    const { handle, realPath } = await openChecked(path, READ_FLAGS | constants.O_DIRECTORY, check);
    if (HAS_DESCRIPTOR_PATHS) return new OpenFolder(root, realPath, handle);
    await handle.close();
    return new OpenFolder(root, realPath, undefined);
  }

  /** The path of an entry, for calls that follow no link in the last place: `lstat`, `rename`, `mkdir`, `unlink`. */
  pathOf(name: string): string {
    return this.#handle ? `${DESCRIPTORS}/${this.#handle.fd}/${name}` : join(this.#realPath, name);
  }

  relPathOf(name: string): string {
    return this.relPath ? `${this.relPath}/${name}` : name;
  }

  /** The names of its entries in order, without the reserved folder. */
  async names(): Promise<string[]> {
    const names = await readdir(this.pathOf('.'));
    return names.filter((name) => this.relPath !== '' || !isReservedName(name)).sort();
  }

  /** A caller's name as this disk has it, which may compose its accents in the other way. */
  async spell(name: string): Promise<string> {
    // A link back to the root would otherwise lead into the reserved folder.
    this.#assertInside(join(this.#realPath, name), name);
    const spellings = new Set([name, name.normalize('NFC'), name.normalize('NFD')]);
    for (const spelling of spellings.size > 1 ? spellings : []) {
      if (await this.stat(spelling)) return spelling;
    }
    return name;
  }

  /** What the entry is, also when it is a link. Nothing when there is none. */
  async stat(name: string): Promise<BigIntStats | undefined> {
    try {
      return await lstat(this.pathOf(name), { bigint: true });
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  /** Whether a disk is mounted at this folder: its number then differs from that of the folder above. */
  async isMountPoint(): Promise<boolean> {
    const [own, above] = [await this.stat('.'), await this.stat('..')];
    return own?.dev !== above?.dev;
  }

  /** Describes an entry. Answers nothing for what is missing, and for pipes, sockets and devices. */
  async describe(name: string): Promise<FolderEntry | undefined> {
    const stats = await this.stat(name);
    const kind = stats && kindOf(stats);
    return kind && { relPath: this.relPathOf(name), name, kind, ...stampOf(stats) };
  }

  async enter(givenName: string, { create, exact }: Descent = {}): Promise<OpenFolder> {
    const name = exact ? givenName : await this.spell(givenName);
    if (create && !(await this.stat(name))) await mkdir(this.pathOf(name)).catch(unlessExisting);
    return OpenFolder.#open(this.#root, this.pathOf(name), (realPath) => {
      if (!exact) return this.#assertInside(realPath, name);
      if (realPath === join(this.#realPath, name)) return;
      throw new PathRefusal(`Permission denied: "${this.relPathOf(name)}" is a link`);
    });
  }

  /** Opens a file to read it. A link counts as the file it leads to, if that lies in the grant. */
  async openFile(name: string): Promise<{ handle: FileHandle; stamp: FileStamp }> {
    const { handle } = await openChecked(this.pathOf(name), READ_FLAGS, (realPath) =>
      this.#assertInside(realPath, name),
    );
    try {
      const stats = await handle.stat({ bigint: true });
      if (!stats.isFile()) throw new Error(`"${this.relPathOf(name)}": not a file`);
      return { handle, stamp: stampOf(stats) };
    } catch (error) {
      await handle.close();
      throw error;
    }
  }

  /** Makes the latest changes of its entries survive a power cut. */
  async sync(): Promise<void> {
    await this.#handle?.sync();
  }

  async close(): Promise<void> {
    await this.#handle?.close();
  }

  #assertInside(realPath: string, name: string): void {
    const fromRoot = relative(this.#root, realPath);
    const [first = ''] = fromRoot.split(sep);
    if (first !== '..' && !isAbsolute(fromRoot) && !isReservedName(first)) return;
    throw new PathRefusal(`Permission denied: "${this.relPathOf(name)}" leaves the granted folder`);
  }
}

/** What tells that a file has changed without reading it. */
export type FileStamp = Pick<FolderEntry, 'size' | 'mtimeMs' | 'inode'>;

export function stampOf({ size, mtimeNs, ino }: BigIntStats): FileStamp {
  // The time is rounded to the microsecond, so that one which `assemble` has set reads back as it was given.
  const mtimeMs = Number((mtimeNs + 500n) / 1000n) / 1000;
  return { size: Number(size), mtimeMs, inode: String(ino) };
}

export function isSameStamp(one: FileStamp, other: FileStamp): boolean {
  return one.size === other.size && one.mtimeMs === other.mtimeMs && one.inode === other.inode;
}

/** Fails for a real path that may not be opened. */
type PlaceCheck = (realPath: string) => void;

async function openChecked(path: string, flags: number, check: PlaceCheck) {
  const expected = await realpath(path);
  check(expected);
  const handle = await open(expected, flags);
  try {
    const realPath = HAS_DESCRIPTOR_PATHS
      ? await readlink(`${DESCRIPTORS}/${handle.fd}`)
      : await realpath(expected);
    check(realPath);
    return { handle, realPath };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

function kindOf(stats: BigIntStats): FolderEntry['kind'] | undefined {
  if (stats.isFile()) return 'file';
  if (stats.isDirectory()) return 'dir';
  return stats.isSymbolicLink() ? 'symlink' : undefined;
}

function unlessExisting(error: NodeJS.ErrnoException): void {
  if (error.code !== 'EEXIST') throw error;
}
