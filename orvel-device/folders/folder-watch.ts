import { relative, sep } from 'node:path';
import type { FSWatcher } from 'chokidar';
import type {
  FolderChange,
  LocalFoldersEvents,
} from '../../sdk/contracts/system/local-folders-shape';
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { coalesce } from '../../sdk/util/coalesce';
import { errorMessage } from '../../sdk/util/errors';
import { Listeners } from '../../sdk/util/listeners';
import type { FolderGrants } from './grants';
import { isReservedName } from './relative-path';

type ChangedEvent = LocalFoldersEvents['changed'];

/** Saving one document is several changes, and copying a folder is thousands. */
const GATHER_MS = 200;

const KINDS_BY_EVENT: Readonly<Record<string, FolderChange['kind']>> = {
  add: 'created',
  addDir: 'created',
  change: 'modified',
  unlink: 'deleted',
  unlinkDir: 'deleted',
};

/** Watches the active grants, but only while somebody listens: each folder costs the system a watch. */
export class FolderWatch {
  readonly #grants: FolderGrants;
  readonly #listeners = new Listeners<[ChangedEvent]>('Error in a folder change listener:');
  readonly #stopsByGrantId = new Map<string, () => Promise<void>>();
  readonly #follow = coalesce(() => this.#matchGrants());
  #listenerCount = 0;
  #isDisposed = false;

  constructor(grants: FolderGrants) {
    this.#grants = grants;
  }

  /** Answers the function that removes the listener again. */
  listen(listener: (event: ChangedEvent) => void): () => void {
    const remove = this.#listeners.add(listener);
    let isListening = true;
    this.#listenerCount++;
    void this.followGrants();
    return () => {
      if (!isListening) return;
      isListening = false;
      remove();
      this.#listenerCount--;
      void this.followGrants();
    };
  }

  /** For when a grant has come or gone. Never fails. */
  followGrants(): Promise<void> {
    return this.#follow().catch((error) => console.error('Could not watch the folders:', error));
  }

  dispose(): Promise<void> {
    this.#isDisposed = true;
    return this.followGrants();
  }

  async #matchGrants(): Promise<void> {
    const wanted = this.#listenerCount > 0 && !this.#isDisposed ? await this.#grants.active() : [];
    for (const [grantId, stop] of this.#stopsByGrantId) {
      if (wanted.some((grant) => grant.grantId === grantId)) continue;
      this.#stopsByGrantId.delete(grantId);
      await stop();
    }
    for (const grant of wanted.filter(({ grantId }) => !this.#stopsByGrantId.has(grantId))) {
      this.#stopsByGrantId.set(grant.grantId, await this.#watch(grant));
    }
  }

  async #watch({ grantId, absolutePath: root }: LocalFolderGrant): Promise<() => Promise<void>> {
    const kindsByPath = new Map<string, FolderChange['kind']>();
    let timer: NodeJS.Timeout | undefined;
    const report = () => {
      const changes = [...kindsByPath].map(([relPath, kind]) => ({ relPath, kind }));
      kindsByPath.clear();
      timer = undefined;
      if (changes.length > 0) this.#listeners.notify({ grantId, changes });
    };
    const watcher = await watchFolder(root);
    watcher.on('all', (eventName, path) => {
      const relPath = relative(root, path).split(sep).join('/');
      const kind = KINDS_BY_EVENT[eventName];
      if (!kind || !relPath) return;
      const merged = mergeKinds(kindsByPath.get(relPath), kind);
      if (merged) kindsByPath.set(relPath, merged);
      else kindsByPath.delete(relPath);
      timer ??= setTimeout(report, GATHER_MS);
    });
    // Once only: when the system is out of watches, every further folder fails alike.
    watcher.on('error', () => {});
    watcher.once('error', (error) => {
      console.warn(`Changes in the folder of grant ${grantId} may be missed:`, errorMessage(error));
    });
    return () => {
      clearTimeout(timer);
      return watcher.close();
    };
  }
}

async function watchFolder(root: string): Promise<FSWatcher> {
  const { watch } = await import('chokidar'); // most hosts never watch a folder
  return watch(root, {
    ignoreInitial: true,
    followSymlinks: false,
    atomic: false, // it would hide every file whose name looks like an editor's backup
    ignored: (path) => isReservedName(relative(root, path).split(sep)[0] ?? ''),
  });
}

/** What two changes of one path come to. Nothing for a file that came and went. */
function mergeKinds(earlier: FolderChange['kind'] | undefined, later: FolderChange['kind']) {
  if (earlier === 'created') return later === 'deleted' ? undefined : 'created';
  return earlier === 'deleted' && later === 'created' ? 'modified' : later;
}
