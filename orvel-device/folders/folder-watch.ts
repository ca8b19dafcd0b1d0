/*
 * Keeps one TreeWatch for each active grant while there are listeners, and passes its changes on
 * with the grant's id. Listening, ceasing to listen, disposal and outside calls to followGrants
 * all lead to the same matching step, which compares the running watches with the grants wanted at
 * that moment.
 */
import type { LocalFoldersEvents } from '../../sdk/contracts/system/local-folders-shape';
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { coalesce } from '../../sdk/util/coalesce';
import { errorMessage } from '../../sdk/util/errors';
import { Listeners } from '../../sdk/util/listeners';
import type { FolderGrants } from './grants';
import { TreeWatch } from './tree-watch';

type ChangedEvent = LocalFoldersEvents['changed'];

/** Watches the active grants, but only while somebody listens: each folder costs the system a watch. */
export class FolderWatch {
  readonly #grants: FolderGrants;
  readonly #listeners = new Listeners<[ChangedEvent]>('Error in a folder change listener:');
  readonly #watchesByGrantId = new Map<string, TreeWatch>();
  readonly #follow = coalesce(() => this.#matchGrants());
  #listenerCount = 0;
  #isDisposed = false;

  constructor(grants: FolderGrants) {
    this.#grants = grants;
  }

  listen(listener: (event: ChangedEvent) => void): () => void {
    const remove = this.#listeners.add(listener);
    // Makes a second call of the returned function harmless. With two listeners, one of them
    // leaving twice would otherwise bring the count to 0 and stop the watches for the other.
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

  /** Watches the folders of the present grants. Call it when one has come or gone. Never fails. */
  followGrants(): Promise<void> {
    return this.#follow().catch((error) => console.error('Could not watch the folders:', error));
  }

  dispose(): Promise<void> {
    // Set before matching, so that no grant is wanted and each watch is stopped. A later listen
    // starts none either.
    this.#isDisposed = true;
    return this.followGrants();
  }

  async #matchGrants(): Promise<void> {
    const wanted = this.#listenerCount > 0 && !this.#isDisposed ? await this.#grants.active() : [];
    for (const [grantId, watch] of this.#watchesByGrantId) {
      if (wanted.some((grant) => grant.grantId === grantId)) continue;
      this.#watchesByGrantId.delete(grantId);
      watch.stop();
    }
    for (const grant of wanted) {
      const watch = this.#watchesByGrantId.get(grant.grantId);
      // A watch that stays gets the newly read grant, since its record can change under the same
      // id, as when the folder is granted again.
      if (watch) watch.root = grant;
      else this.#watchesByGrantId.set(grant.grantId, this.#watch(grant));
    }
  }

  #watch(grant: LocalFolderGrant): TreeWatch {
    const { grantId } = grant;
    let hasWarned = false; // when the system is out of watches, every further folder fails alike
    const watch = new TreeWatch(grant, {
      onChanges: (changes) => this.#listeners.notify({ grantId, changes }),
      onError: (error) => {
        if (hasWarned) return;
        hasWarned = true;
        console.warn(
          `Changes in the folder of grant ${grantId} may be noticed late or not at all:`,
          errorMessage(error),
        );
      },
    });
    // Not awaited, so the watch is in the map at once, where a later match can find and stop it,
    // and the other folders need not wait.
    void watch.start();
    return watch;
  }
}
