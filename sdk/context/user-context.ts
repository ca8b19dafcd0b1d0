// Gives the containers their class for owner-signed tables.
import '../data/signing/signed-package-table';
// No store is ever open without the checks of its built-in tables.
import '../write-checks/built-in-checks';
import type { KeySet } from '../crypto/keys';
import { disposeFollowersOf } from '../data/authority/followers';
import { groupsTableName } from '../data/authority/tables';
import { PersistentVars } from '../data/settings/persistent-vars-table';
import { type User, Users } from '../data/users/users';
import type { Subscription } from '../events/events';
import { type Observable, observable } from '../events/observable';
import type { Table } from '../orm/table/table';
import type { DataSourceFactory, Row } from '../orm/types';
import { hasIdForm } from '../util/ids';
import { KeyedQueue } from '../util/keyed-queue';
import { CrossStoreChanges, type CrossStoreHandler } from './cross-store-changes';
import { DataContext } from './data-context';
import { copyOwnProfileTo, signOwnProfile } from './own-profile';
import {
  followGroupKey,
  followGroupRow,
  refreshPersonalGroupRow,
  refreshPersonalUserRow,
} from './personal-copies';
import { StartUp } from './start-up';
import './table-method-call';
import type { LoadPackagesOptions } from './types';

export interface PackageLoads {
  /** Finishes when the personal and the active store have loaded their packages. */
  first: Promise<void>;
  byContext: Map<string, Promise<void>>;
}

/** The signed-in user's view of all stores: the personal one, and one for each group. */
export class UserContext {
  readonly userId: string;
  readonly dataSourceFactory: DataSourceFactory;
  /** The device id and the active group are not loaded from the store. */
  readonly ephemeral: boolean;
  /** Keeps apart the events of user contexts that share a process and a store id. The application gives none. */
  readonly eventNamePrefix: string;
  /** Has no value on a new device, until the device runtime gives it one. */
  readonly deviceId = observable<string | undefined>('');
  /** The user id, the empty text and absence all mean the personal store. */
  readonly currentlyActiveGroupId = observable<string | undefined>(undefined);
  readonly groupIds = observable<string[]>([]);
  readonly groupDataContexts = new Map<string, DataContext>();
  readonly userDataContext: DataContext;
  readonly defaultDataContext: Observable<DataContext>;
  readonly loadingPromise: Promise<UserContext>;
  readonly #crossStoreChanges = new CrossStoreChanges(this);
  readonly #startUp = new StartUp(this);
  /** Copies the profile to each group in turn: an earlier copy that ended last would leave an outdated one. */
  readonly #groupUserSyncs = new KeyedQueue<DataContext>();
  #personalUserSubscription?: Subscription;
  #ownUserSubscription?: Subscription;
  #groupRowSubscription?: Subscription;
  #groupKeySubscription?: Subscription;
  #disposed = false;

  constructor(
    userId: string,
    dataSourceFactory: DataSourceFactory,
    ephemeral = false,
    eventNamePrefix = '',
  ) {
    this.userId = userId;
    this.dataSourceFactory = dataSourceFactory;
    this.ephemeral = ephemeral;
    this.eventNamePrefix = eventNamePrefix;
    this.userDataContext = new DataContext(this);
    this.defaultDataContext = observable(this.userDataContext);
    this.loadingPromise = this.#init();
    this.loadingPromise.catch(() => {}); // whoever asks for the context gets the failure
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  loadUserContextObservablesFromDB(): Promise<void> {
    return this.#startUp.loadObservables();
  }

  loadGroupContexts(): Promise<void> {
    return this.#startUp.loadGroupContexts();
  }

  /** Finishes when the choice of the active group would survive a restart. */
  waitForActiveGroupPersistence(): Promise<void> {
    return this.#startUp.waitForActiveGroupPersistence();
  }

  /** Reads the profile anew each time: on a new device the real one may arrive after the first row. */
  getMe(): Promise<User | undefined> {
    return Users(this.userDataContext).get(this.userId);
  }

  /** The host's part of starting: signs the own profile, spreads it, and keeps the copies current. */
  async syncUserAndGroupObjects(userId: string, deviceKeys: KeySet, me?: User): Promise<void> {
    await this.loadingPromise;
    await signOwnProfile(this, userId, deviceKeys, me);
    // Begins before the copying, so that a profile which changes meanwhile is not missed.
    this.#followProfiles();
    try {
      await this.syncMyUserToAllGroups();
    } finally {
      for (const context of this.groupDataContexts.values()) await refreshPersonalGroupRow(context);
    }
  }

  async syncMyUserToAllGroups(): Promise<void> {
    const groupContexts = [...this.groupDataContexts.values()];
    await Promise.all(groupContexts.map((context) => this.syncMyUserToGroup(context)));
  }

  syncMyUserToGroup(dataContext: DataContext): Promise<void> {
    return this.#groupUserSyncs.run(dataContext, async () => {
      if (!this.#disposed) await copyOwnProfileTo(dataContext);
    });
  }

  getDataContext(groupId?: string): DataContext {
    if (!groupId || groupId === this.userId) return this.userDataContext;
    const existing = this.groupDataContexts.get(groupId);
    if (existing) return existing;
    if (!hasIdForm(groupId)) throw new Error(`groupId is not a valid id: ${groupId}`);
    const dataContext = new DataContext(this, groupId);
    // The context is stored before its id is told: whoever hears of that asks for it.
    this.groupDataContexts.set(groupId, dataContext);
    if (!this.groupIds().includes(groupId)) this.groupIds([...this.groupIds(), groupId]);
    return dataContext;
  }

  removeGroupDataContext(groupId: string): void {
    const removed = this.groupDataContexts.get(groupId);
    this.groupDataContexts.delete(groupId);
    if (this.groupIds().includes(groupId)) {
      this.groupIds(this.groupIds().filter((id) => id !== groupId));
    }
    if (this.defaultDataContext() === removed) this.userDataContext.setAsDefault();
    removed?.dispose().catch((error) => {
      console.error(`Error disposing removed group context ${groupId}:`, error);
    });
  }

  subscribeToDataChangedAcrossAllGroups<T extends Row = Row>(
    table: Table<T> | string,
    handler: CrossStoreHandler<T>,
  ): Subscription;
  subscribeToDataChangedAcrossAllGroups(
    table: Table | string,
    handler: CrossStoreHandler,
  ): Subscription {
    const tableName = typeof table === 'string' ? table : table.tableName;
    return this.#crossStoreChanges.subscribe(tableName, handler);
  }

  async loadAllPackages(options?: LoadPackagesOptions): Promise<void> {
    await Promise.all(this.#dataContexts().map((context) => loadPackages(context, options)));
  }

  /** The stores that the user sees first are not held up by the other groups. */
  startPackageLoads(): PackageLoads {
    const byContext = new Map<string, Promise<void>>();
    const start = (contexts: DataContext[], options?: LoadPackagesOptions) => {
      for (const context of contexts) {
        if (byContext.has(context.dataContextId)) continue;
        byContext.set(context.dataContextId, loadPackages(context, options));
      }
    };
    start([this.userDataContext, this.defaultDataContext()]);
    const first = Promise.all(byContext.values()).then(() => {});
    start(this.#dataContexts(), { after: first });
    // The caller chooses which of these to await; the others must not count as unhandled.
    for (const load of [first, ...byContext.values()]) load.catch(() => {});
    return { first, byContext };
  }

  async disposeIsolatedRuntimes(): Promise<void> {
    const disposals = this.#dataContexts().map((context) => context.dispose());
    await Promise.allSettled(disposals); // one failure must not let the process exit under the rest
    await Promise.all(disposals);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#startUp.dispose();
    this.#personalUserSubscription?.unsubscribe();
    this.#ownUserSubscription?.unsubscribe();
    this.#groupRowSubscription?.unsubscribe();
    this.#groupKeySubscription?.unsubscribe();
    this.#crossStoreChanges.dispose();
    disposeFollowersOf(this);
    this.disposeIsolatedRuntimes().catch((error) => {
      console.error('Error disposing data contexts:', error);
    });
  }

  async #init(): Promise<UserContext> {
    if (!this.ephemeral) await this.loadUserContextObservablesFromDB();
    if (!this.#disposed) await this.loadGroupContexts();
    return this;
  }

  #followProfiles(): void {
    if (this.#disposed) return;
    const personalUsers = Users(this.userDataContext);
    this.#personalUserSubscription ??= this.subscribeToDataChangedAcrossAllGroups<User>(
      personalUsers,
      refreshPersonalUserRow,
    );
    this.#groupRowSubscription ??= this.subscribeToDataChangedAcrossAllGroups(
      groupsTableName,
      followGroupRow,
    );
    this.#groupKeySubscription ??= this.subscribeToDataChangedAcrossAllGroups(
      PersistentVars(this.userDataContext),
      followGroupKey,
    );
    this.#ownUserSubscription ??= personalUsers.dataChanged.subscribe(({ op, dataObject }) => {
      if (op === 'delete' || dataObject.userId !== this.userId) return;
      this.syncMyUserToAllGroups().catch((error) => {
        console.error(`Error syncing current user ${this.userId} to groups:`, error);
      });
    });
  }

  #dataContexts(): DataContext[] {
    return [this.userDataContext, ...this.groupDataContexts.values()];
  }
}

async function loadPackages(context: DataContext, options?: LoadPackagesOptions): Promise<void> {
  await context.packageLoader?.loadAllPackages(options);
}
