import type { UserContext } from '../../sdk/context/user-context';
import type {
  DatabaseUsage,
  PurgeResult,
  VacuumedDatabase,
} from '../../sdk/contracts/system/database-storage';
import { Groups } from '../../sdk/data/groups/groups';
import { backUpGroupKey } from '../../sdk/data/groups/secret-key';
import { errorMessage } from '../../sdk/util/errors';
import { nextTurn } from '../../sdk/util/timers';
import type { FileService } from '../files/file-service';
import { releaseFreeSpace } from '../store/compaction';
import type { OpenDatabases } from './open-databases';
import {
  bringBackOwnProfile,
  listOrphanGroup,
  type OwnProfile,
  removedByUser,
} from './orphan-group';
import type { DatabaseFiles, StoreDatabase } from './types';

/** The files of the user's stores on this device: how to make them smaller, and what one keeps for another. */
export class DatabaseStorage {
  readonly #userContext: UserContext;
  readonly #databases: OpenDatabases;
  readonly #files: DatabaseFiles;
  readonly #contents: Pick<FileService, 'deleteStore'>;
  #securing: Promise<void> | undefined;
  #isDisposed = false;

  constructor(
    userContext: UserContext,
    databases: OpenDatabases,
    files: DatabaseFiles,
    contents: Pick<FileService, 'deleteStore'>,
  ) {
    this.#userContext = userContext;
    this.#databases = databases;
    this.#files = files;
    this.#contents = contents;
  }

  async list(): Promise<DatabaseUsage[]> {
    const usages = await this.#survey();
    for (const usage of usages.filter(({ dataContextId }) => this.#isOpen(dataContextId))) {
      const free = await this.#databaseOf(usage.dataContextId)
        .get<{ bytes: number }>(
          'SELECT freelist_count * page_size AS bytes FROM pragma_freelist_count, pragma_page_size',
        )
        .catch(() => undefined); // a damaged one says so elsewhere, and has its size all the same
      usage.freeBytes = free?.bytes;
    }
    return usages;
  }

  /** The named stores, or all that are open. If one fails, this fails too, but only once the others are done. */
  async vacuum(dataContextIds?: readonly string[]): Promise<VacuumedDatabase[]> {
    const { userId, groupIds } = this.#userContext;
    const wanted = new Set(dataContextIds ?? [userId, ...groupIds()]);
    const closed = [...wanted].find((id) => !this.#isOpen(id));
    if (closed !== undefined) throw new Error(`Database ${closed} is not available locally`);
    const vacuumed: VacuumedDatabase[] = [];
    const failures: unknown[] = [];
    for (const dataContextId of wanted) {
      if (!this.#isOpen(dataContextId)) continue;
      const bytesBefore = this.#bytesOf(dataContextId);
      try {
        await releaseFreeSpace({ db: this.#databaseOf(dataContextId) });
        vacuumed.push({ dataContextId, bytesBefore, bytesAfter: this.#bytesOf(dataContextId) });
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
    return vacuumed;
  }

  /** Deletes the named stores, or those of all groups that the user has removed. One in use is refused. */
  async purge(groupIds: readonly string[] | undefined, withOrphans: boolean): Promise<PurgeResult> {
    // An orphan may be a group that is about to be listed again. If that fails, nothing is deleted.
    await this.secureGroups();
    const usages = await this.#survey();
    const idsOf = (wanted: DatabaseUsage['kind']) =>
      usages.filter(({ kind }) => kind === wanted).map(({ dataContextId }) => dataContextId);
    const wanted = new Set([
      ...(groupIds ?? (await removedByUser(this.#userContext, idsOf('removed')))),
      ...(withOrphans ? idsOf('orphan') : []),
    ]);
    const result: PurgeResult = { deleted: [], refused: [] };
    for (const dataContextId of wanted) {
      const usage = usages.find((one) => one.dataContextId === dataContextId);
      try {
        if (!usage) throw new Error('this device has no such database');
        if (usage.kind === 'personal') throw new Error('it is the personal database');
        if (usage.kind === 'group') throw new Error('the group has not been removed');
        await this.#contents.deleteStore(dataContextId, () => {
          this.#databases.close(dataContextId);
          this.#files.delete(dataContextId);
        });
        result.deleted.push(usage);
      } catch (error) {
        result.refused.push({ dataContextId, reason: errorMessage(error) });
      }
    }
    return result;
  }

  /**
   * Prepares for the loss of the personal store, and mends it: what that knows of a group is copied into the
   * group's own store, and a group that only has its file left becomes one that the user can restore.
   */
  secureGroups(): Promise<void> {
    this.#securing ??= this.#secureGroups();
    return this.#securing;
  }

  /** Completes when no store is being opened any more. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.#securing?.catch(() => {});
  }

  async #secureGroups(): Promise<void> {
    const ownProfiles: OwnProfile[] = [];
    for (const { kind, dataContextId: groupId, bytes } of await this.#survey()) {
      await nextTurn(); // a user may have any number of stores
      if (this.#isDisposed) return;
      const group = this.#userContext.groupDataContexts.get(groupId);
      try {
        if (group) await backUpGroupKey(group);
        else if (kind === 'orphan' && bytes > 0) {
          ownProfiles.push(...(await this.#listOrphan(groupId)));
        }
      } catch (error) {
        console.warn(`Could not look through the store of group ${groupId}:`, errorMessage(error));
      }
    }
    await bringBackOwnProfile(this.#userContext, ownProfiles);
  }

  async #listOrphan(groupId: string): Promise<OwnProfile[]> {
    try {
      const ownProfile = await listOrphanGroup(this.#userContext, groupId);
      return ownProfile ? [ownProfile] : [];
    } finally {
      // Another device may have brought the group meanwhile.
      if (!this.#isOpen(groupId)) this.#databases.close(groupId);
    }
  }

  async #survey(): Promise<DatabaseUsage[]> {
    const copies = await Groups(this.#userContext.userDataContext).list();
    return this.#files.list().map(({ groupId, bytes: fileBytes, journalBytes = 0 }) => {
      const bytes = fileBytes + journalBytes;
      if (!groupId) return { dataContextId: this.#userContext.userId, kind: 'personal', bytes };
      const copy = copies.find((group) => group.groupId === groupId);
      // A group that is being founded or joined is open before it has its row.
      const isInUse = this.#isOpen(groupId) || (copy && !copy.disabled);
      const kind = isInUse ? 'group' : copy ? 'removed' : 'orphan';
      return { dataContextId: groupId, kind, ...(copy && { name: copy.name }), bytes };
    });
  }

  #isOpen(dataContextId: string): boolean {
    const { userId, groupIds } = this.#userContext;
    return dataContextId === userId || groupIds().includes(dataContextId);
  }

  #databaseOf(dataContextId: string): StoreDatabase {
    return this.#databases.of(
      dataContextId === this.#userContext.userId ? undefined : dataContextId,
    );
  }

  #bytesOf(dataContextId: string): number {
    const { userId } = this.#userContext;
    const file = this.#files.list().find(({ groupId = userId }) => groupId === dataContextId);
    return (file?.bytes ?? 0) + (file?.journalBytes ?? 0);
  }
}
