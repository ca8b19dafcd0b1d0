import { type FSWatcher, watch } from 'node:fs';
import type { FolderChange, FolderEntry } from '../../sdk/contracts/system/local-folders-shape';
import { batchesOf } from '../../sdk/util/batches';
import { coalesce } from '../../sdk/util/coalesce';
import { nextTurn } from '../../sdk/util/timers';
import { type GrantedRoot, inFolder, type OpenFolder } from './open-folder';
import { describeAll } from './reading';
import { isMissing, isReservedName, PathRefusal } from './relative-path';

/** Saving one document is several events, and copying a folder is thousands. */
const GATHER_MS = 200;

/** The entries that are handled in one go. A folder may hold a hundred thousand, and others want their turn. */
const ENTRIES_AT_ONCE = 1000;

/** When to look again for a granted folder that is missing. Its disk may come back, and it may be made anew. */
const ROOT_RETRY_MS = 2000;

/** Folders that the system has no watch left for: there may be many, and each is read whole. */
const UNWATCHED_RETRY_MS = 5 * 60_000;

/** The events in one turn from which some may be missing: the system keeps 16,384 for us, and drops the others. */
const EVENTS_IN_DOUBT = 8192;

/** How the system names a watched folder itself, since it is watched as `<folder>/.`. */
const ITSELF = '.';

interface WatchedFolder {
  /** Missing once the system has given the watch up, as it does for a deleted folder. */
  watcher?: FSWatcher;
  /** What tells that an entry has changed, by its name. */
  readonly marksByName: Map<string, string>;
}

export interface TreeWatchOptions {
  onChanges(changes: FolderChange[]): void;
  onError(error: unknown): void;
}

/** Tells what changes in a folder and all below it. A folder is watched before it is read, to miss nothing. */
export class TreeWatch {
  /** The watches that are running. All share one queue of events, so a busy folder can cost another its own. */
  static readonly #running = new Set<TreeWatch>();
  static #eventsInTurn = 0;

  /** May be replaced when its folder is granted again. */
  root: GrantedRoot;
  readonly #options: TreeWatchOptions;
  readonly #foldersByPath = new Map<string, WatchedFolder>();
  /** The names to look at by folder; nothing for all that a folder holds. */
  #unseenByPath = new Map<string, Set<string> | undefined>([['', undefined]]);
  #changes: FolderChange[] = [];
  #hasSeenAll = false;
  #timer: NodeJS.Timeout | undefined;
  #rootTimer: NodeJS.Timeout | undefined;
  readonly #unwatchedPaths = new Set<string>();
  #unwatchedTimer: NodeJS.Timeout | undefined;
  #isStopped = false;
  readonly #look = coalesce(() => this.#lookAtUnseen());

  constructor(root: GrantedRoot, options: TreeWatchOptions) {
    this.root = root;
    this.#options = options;
  }

  /** Ends once everything below the root is watched. Never fails. */
  start(): Promise<void> {
    TreeWatch.#running.add(this);
    return this.#look();
  }

  stop(): void {
    this.#isStopped = true;
    TreeWatch.#running.delete(this);
    clearTimeout(this.#timer);
    clearTimeout(this.#rootTimer);
    clearTimeout(this.#unwatchedTimer);
    this.#forgetFolder('');
  }

  static #countEvent(): void {
    if (TreeWatch.#eventsInTurn === 0) setImmediate(() => (TreeWatch.#eventsInTurn = 0));
    if (++TreeWatch.#eventsInTurn !== EVENTS_IN_DOUBT) return;
    for (const watch of TreeWatch.#running) {
      for (const path of watch.#foldersByPath.keys()) watch.#note(path, null);
    }
  }

  #note(folderPath: string, name: string | null): void {
    if (folderPath === '' && isReservedName(name ?? '')) return;
    const names = this.#unseenByPath.get(folderPath);
    if (name === null) this.#unseenByPath.set(folderPath, undefined);
    else if (names) names.add(name);
    else if (!this.#unseenByPath.has(folderPath)) {
      this.#unseenByPath.set(folderPath, new Set([name]));
    }
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.#look();
    }, GATHER_MS);
  }

  async #lookAtUnseen(): Promise<void> {
    const unseen = this.#unseenByPath;
    this.#unseenByPath = new Map();
    for (const [path, names] of unseen) {
      if (this.#isStopped) return;
      const look = (folder: OpenFolder) => this.#lookAt(folder, names && [...names]);
      try {
        await inFolder(this.root, path ? path.split('/') : [], look, { exact: true });
      } catch (error) {
        this.#fail(error);
        if (path === '') this.#retryRoot();
      }
    }
    this.#retryUnwatched();
    const changes = this.#hasSeenAll ? this.#changes : []; // what was there before is no change
    this.#hasSeenAll = true;
    this.#changes = [];
    for (const batch of batchesOf(changes, ENTRIES_AT_ONCE)) {
      if (this.#isStopped) return;
      this.#options.onChanges(batch);
      await nextTurn();
    }
  }

  #retryRoot(): void {
    clearTimeout(this.#rootTimer);
    if (this.#isStopped) return;
    this.#rootTimer = setTimeout(() => this.#note('', null), ROOT_RETRY_MS).unref();
  }

  /** Looks again, after a while, at the topmost folders without a watch, and so at all below them. */
  #retryUnwatched(): void {
    if (this.#unwatchedPaths.size === 0 || this.#isStopped) return;
    this.#unwatchedTimer ??= setTimeout(() => {
      this.#unwatchedTimer = undefined;
      const paths = new Set(this.#unwatchedPaths);
      this.#unwatchedPaths.clear();
      for (const path of paths) if (!path || !paths.has(parentOf(path))) this.#note(path, null);
    }, UNWATCHED_RETRY_MS).unref();
  }

  async #lookAt(folder: OpenFolder, givenNames?: readonly string[]): Promise<void> {
    const isWatched = this.#foldersByPath.get(folder.relPath)?.watcher !== undefined;
    const { marksByName } = this.#watched(folder);
    const names =
      isWatched && givenNames
        ? givenNames
        : [...new Set([...(await folder.names()), ...marksByName.keys()])];
    const missing = new Set(names);
    const passBy = (name: string, error: unknown) => {
      missing.delete(name);
      this.#fail(error);
    };
    for (const batch of batchesOf(names, ENTRIES_AT_ONCE)) {
      for (const entry of await describeAll(folder, batch, passBy)) {
        missing.delete(entry.name);
        await this.#compare(folder, entry, marksByName);
      }
    }
    for (const name of missing) {
      const relPath = folder.relPathOf(name);
      if (!marksByName.delete(name)) continue;
      this.#forgetFolder(relPath);
      this.#changes.push({ relPath, kind: 'deleted' });
    }
  }

  async #compare(
    folder: OpenFolder,
    { name, relPath, kind, ...stamp }: FolderEntry,
    marksByName: Map<string, string>,
  ): Promise<void> {
    const isFolder = kind === 'dir';
    const mark = isFolder ? kind : `${kind} ${stamp.size} ${stamp.mtimeMs} ${stamp.inode}`;
    const earlier = marksByName.get(name);
    marksByName.set(name, mark);
    if (mark !== earlier) {
      this.#changes.push({ relPath, kind: earlier === undefined ? 'created' : 'modified' });
    }
    if (!isFolder) return this.#forgetFolder(relPath);
    if (this.#isStopped || this.#foldersByPath.get(relPath)?.watcher) return;
    try {
      const child = await folder.enter(name, { exact: true });
      await this.#lookAt(child).finally(() => child.close());
    } catch (error) {
      this.#fail(error);
    }
  }

  #watched(folder: OpenFolder): WatchedFolder {
    const path = folder.relPath;
    const known: WatchedFolder = this.#foldersByPath.get(path) ?? { marksByName: new Map() };
    this.#foldersByPath.set(path, known);
    if (known.watcher || this.#isStopped) return known;
    try {
      const watcher = watch(folder.pathOf(ITSELF), { persistent: false });
      known.watcher = watcher;
      watcher.on('error', (error) => this.#fail(error));
      watcher.on('change', (eventName, name) => {
        TreeWatch.#countEvent();
        if (name !== ITSELF) return this.#note(path, name as string | null);
        if (eventName !== 'rename' || known.watcher !== watcher) return;
        // Deleted or moved. Another may already stand in its place.
        watcher.close();
        known.watcher = undefined;
        this.#note(parentOf(path), path.slice(path.lastIndexOf('/') + 1) || null);
      });
    } catch (error) {
      this.#unwatchedPaths.add(path);
      this.#fail(error);
    }
    return known;
  }

  /** All that was below it has gone with it. */
  #forgetFolder(path: string): void {
    const folder = this.#foldersByPath.get(path);
    if (!folder) return;
    this.#foldersByPath.delete(path);
    folder.watcher?.close();
    for (const name of folder.marksByName.keys()) {
      const relPath = path ? `${path}/${name}` : name;
      this.#forgetFolder(relPath);
      this.#changes.push({ relPath, kind: 'deleted' });
    }
  }

  /** Reports a failure. That an entry has gone, or become a link, is none: the folder above tells it. */
  #fail(error: unknown): void {
    if (isMissing(error) || error instanceof PathRefusal || this.#isStopped) return;
    this.#options.onError(error);
  }
}

function parentOf(path: string): string {
  return path.slice(0, Math.max(path.lastIndexOf('/'), 0));
}
