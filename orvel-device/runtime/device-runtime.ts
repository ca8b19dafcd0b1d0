import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { getUserAccessLevel } from '../../sdk/data/authority/authority';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import type { Device } from '../../sdk/device-links/device';
import { AccessLevel } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { LetterForOtherDevice, Mailbox } from '../cloud-client/mailbox';
import { StatusMonitor } from '../diagnostics/status-monitor';
import { FileService } from '../files/file-service';
import type { HostChunkStorage } from '../files/host-chunk-storage';
import { LocalFolders } from '../folders/local-folders';
import { announceKeyNews } from '../identity/key-news';
import { InvitesService } from '../invites/invites-service';
import { announceMembershipNews } from '../invites/membership-news';
import { MentionWatch } from '../mentions/mention-watch';
import { Mesh } from '../mesh/mesh';
import type { StoreReads } from '../mesh/store-reads';
import type { ConnectionManager, PeerGroupDevice } from '../net/connection-manager';
import type { DeviceLink } from '../net/device-link';
import { createNetwork } from '../net/managers';
import type { NetworkManager } from '../net/network-manager';
import { NotificationsService } from '../notifications/notifications-service';
import { disposeScheduler } from '../scheduler/scheduler';
import { groupAccessRules } from '../sync/group-access';
import type { StoreSync } from '../sync/store-sync';
import type { SyncEngine } from '../sync/sync-engine';
import { DatabaseStorage } from './database-storage';
import { followNames } from './local-device';
import type { OpenDatabases } from './open-databases';
import type { DatabaseFiles } from './types';

export interface RuntimeParts {
  readonly userContext: UserContext;
  readonly localDevice: Device;
  readonly databases: OpenDatabases;
  readonly databaseFiles: DatabaseFiles;
  readonly chunkStorage: HostChunkStorage;
}

const runtimesByUserContext = new WeakMap<UserContext, DeviceRuntime>();

/** Finds the runtime for providers of system contracts, which are given only a data context. */
export function getDeviceRuntime(userContext: UserContext): DeviceRuntime {
  const runtime = runtimesByUserContext.get(userContext);
  if (!runtime) throw new Error('The device runtime is not running');
  return runtime;
}

/** Answers once the service knows the user's notifications. */
export async function getNotificationsService(
  userContext: UserContext,
): Promise<NotificationsService> {
  const { notifications } = getDeviceRuntime(userContext);
  await notifications.start();
  return notifications;
}

/** Everything that runs for the signed-in user over the open stores. */
export class DeviceRuntime {
  readonly userContext: UserContext;
  readonly databaseFiles: DatabaseFiles;
  readonly storage: DatabaseStorage;
  readonly connectionManager: ConnectionManager;
  readonly networkManager: NetworkManager;
  readonly files: FileService;
  readonly folders: LocalFolders;
  readonly invites: InvitesService;
  readonly mesh: Mesh;
  readonly mentionWatch: MentionWatch;
  readonly mailbox: Mailbox;
  readonly notifications: NotificationsService;
  readonly statusMonitor = new StatusMonitor(this);
  readonly #databases: OpenDatabases;
  readonly #chunkStorage: HostChunkStorage;
  readonly #stopFollowingNames: () => void;
  readonly #stopKeyNews: () => Promise<void>;
  readonly #stopMembershipNews: () => Promise<void>;
  readonly #deletions = new KeyedQueue<this>();
  #disposal: Promise<void> | undefined;

  constructor({ userContext, localDevice, databases, databaseFiles, chunkStorage }: RuntimeParts) {
    this.userContext = userContext;
    this.databaseFiles = databaseFiles;
    this.#databases = databases;
    this.#chunkStorage = chunkStorage;
    const { connectionManager, networkManager } = createNetwork({
      userContext,
      localDevice,
      getPeerGroupDevice: (dataContext) => this.#upkeepOf(dataContext),
    });
    this.connectionManager = connectionManager;
    this.networkManager = networkManager;
    const dialSharers = networkManager.dialSharers.bind(networkManager);
    this.folders = new LocalFolders({ userContext, db: databases.of(), dialSharers });
    this.files = new FileService({
      userContext,
      databaseOf: (groupId) => databases.of(groupId),
      storedGroupIds: () => databaseFiles.list().flatMap(({ groupId }) => groupId ?? []),
      storage: chunkStorage,
      wasRead: (storeId, since) => this.reads.wasRead(storeId, since),
      storeIdsReadableBy: (peer) => connectionManager.directory.storeIdsReadableBy(peer),
      dialSharers,
    });
    this.storage = new DatabaseStorage(userContext, databases, databaseFiles, this.files);
    const rules = groupAccessRules(() => localDevice.keys);
    this.mesh = new Mesh(this.connectionManager, this.files, rules);
    this.mentionWatch = new MentionWatch(userContext);
    this.mailbox = new Mailbox(connectionManager.cloudServer);
    this.invites = new InvitesService(this, this.mailbox);
    this.notifications = new NotificationsService(this);
    this.#joinNotificationsToMailbox();
    this.#stopKeyNews = announceKeyNews(userContext, localDevice.publicKey, this.notifications);
    this.#stopMembershipNews = announceMembershipNews(userContext, this.notifications);
    this.#stopFollowingNames = followNames(userContext, localDevice);
    runtimesByUserContext.set(userContext, this);
  }

  get syncEngine(): SyncEngine {
    return this.mesh.syncEngine;
  }

  get reads(): StoreReads {
    return this.mesh.reads;
  }

  /**
   * The active store is emptied and fetched again, unless that would lose a change. A damaged one is set
   * aside instead, since nobody can tell what it has. So are damaged file contents, but for those that can
   * still be read.
   */
  deleteLocalDatabase(): Promise<void> {
    // The search for damage can take minutes, in which the user may open another store.
    const active = this.userContext.defaultDataContext();
    // A second deletion at once would set aside what the first has begun anew.
    return this.#deletions.run(this, () => this.#deleteLocalDatabase(active));
  }

  async #deleteLocalDatabase({ dataContextId, groupId }: DataContext): Promise<void> {
    await waitForVariableWrites();
    // Damaged file contents come first: that needs no other device, and no file could be saved before.
    const hasRenewedFiles = await this.#renewDamagedFiles();
    try {
      await this.syncEngine.deleteLocalDatabase(dataContextId);
    } catch (error) {
      if (!(groupId && (await this.#renewDamagedGroup(groupId))) && !hasRenewedFiles) throw error;
    }
  }

  /** Replaces a group's damaged file by a new one for others to fill, but only while such a device is there. */
  async #renewDamagedGroup(groupId: string): Promise<boolean> {
    const { connectionManager, databaseFiles, syncEngine, userContext } = this;
    const offering = connectionManager
      .getLinks()
      .filter(({ peerStoreIds }) => peerStoreIds?.includes(groupId));
    const canFill = await Promise.all(offering.map((link) => this.#mayFill(groupId, link)));
    if (!canFill.includes(true) || !(await databaseFiles.isDamaged({ groupId }))) return false;
    // The grants are kept, or a removed member who comes first would be back.
    const grants = await syncEngine
      .store(groupId)
      .then((store) => store.readGrants())
      .catch(() => []);
    databaseFiles.setAside({ groupId });
    this.#reopenGroup(groupId);
    await (await syncEngine.store(groupId)).takeGrants(grants);
    await userContext.syncMyUserToGroup(userContext.getDataContext(groupId));
    await syncEngine.syncNow(groupId);
    return true;
  }

  /** Opens the group anew, and forgets all that knew the tables of its former file. */
  #reopenGroup(groupId: string): void {
    const { userContext } = this;
    const activeId = userContext.defaultDataContext().dataContextId;
    userContext.removeGroupDataContext(groupId);
    this.#databases.close(groupId);
    userContext.getDataContext(groupId);
    userContext.getDataContext(activeId).setAsDefault();
  }

  /** Whether the device is a Writer's, who can fill a new store. Assumed where the damaged one cannot tell. */
  async #mayFill(groupId: string, { device, isOwn }: DeviceLink): Promise<boolean> {
    if (isOwn) return true;
    const dataContext = this.userContext.getDataContext(groupId);
    return getUserAccessLevel(dataContext, device.userId, device.publicKey).then(
      (level) => level >= AccessLevel.Writer,
      () => true,
    );
  }

  /** The old file keeps its place until all that can be read has been copied, which takes minutes. */
  async #renewDamagedFiles(): Promise<boolean> {
    const { databaseFiles } = this;
    if (!(await databaseFiles.isDamaged('chunks'))) return false;
    const storage = this.#chunkStorage;
    // The log is taken in first. Where that fails, as for a file that was cut short, the file is read without it.
    await storage.database.takeInLog().catch(() => {});
    const end = await storage.salvageTo(databaseFiles.clearNewChunks()).catch((error) => {
      // The old file is worth more than a copy that has failed for another reason than damage.
      if (!/^SQLITE_(NOTADB|CORRUPT)/.test(Object(error).code)) {
        databaseFiles.clearNewChunks(); // on a full disk, it holds the last room
        throw error;
      }
      console.error("Nothing can be read any more of the files' contents:", error);
    });
    const damagedChunks = databaseFiles.replaceChunks();
    if (end) await storage.salvage(damagedChunks, end);
    return true;
  }

  /** Runs once. The lock stays until the process ends: a late write opens its store again. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  /** Ends the parts from the outside in, so that nothing still writes to what has been closed. */
  async #dispose(): Promise<void> {
    runtimesByUserContext.delete(this.userContext);
    this.#stopFollowingNames();
    this.statusMonitor.dispose();
    this.mailbox.dispose();
    this.notifications.dispose();
    this.mentionWatch.dispose();
    try {
      await this.invites.dispose();
      await this.#stopMembershipNews();
      await this.#stopKeyNews();
      await disposeScheduler(this.userContext);
      await this.storage.dispose();
      await this.connectionManager.dispose();
      await this.mesh.dispose();
      await this.userContext.disposeIsolatedRuntimes();
    } finally {
      await this.folders.dispose();
      await this.files.dispose();
      await waitForVariableWrites();
      this.userContext.dispose();
      this.#databases.dispose();
    }
  }

  #joinNotificationsToMailbox(): void {
    const { mailbox, notifications } = this;
    this.connectionManager.cloudServer.onConnected(() => notifications.setMailbox(mailbox));
    mailbox.receive('notification', async (envelope) => {
      await notifications.start();
      try {
        await notifications.receiveEnvelope(envelope);
      } catch (error) {
        // The letter may be about a group that another device of the user has joined.
        if (await this.reads.wasRead(this.userContext.userId)) throw error;
        throw new LetterForOtherDevice(errorMessage(error));
      }
    });
  }

  #upkeepOf({ dataContextId }: DataContext): PeerGroupDevice {
    const maintain = async (work: (store: StoreSync) => Promise<void>) => {
      await work(await this.syncEngine.store(dataContextId));
      this.syncEngine.noteRecoveryChange();
    };
    return {
      compactDatabase: (before) => maintain((store) => store.compactDatabase(before)),
      deleteTable: (tableName) => maintain((store) => store.deleteTable(tableName)),
      resetChangeTracking: () => maintain((store) => store.resetChangeTracking()),
    };
  }
}
