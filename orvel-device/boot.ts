/*
 * Brings a signed-in user's device to life in a fixed order. It reads the key, locks the stores
 * and installs the process-wide hooks for signing, encryption and packages. Next it settles
 * unfinished key changes, opens the local device and builds the runtime, undoing its work if one
 * of these steps throws. Only then does the user context go to the host, followed by the
 * background services and finally the network. The stores are opened through one `OpenDatabases`,
 * shared by the user context and the runtime.
 */
import { createRequire } from 'node:module';
import { UserContext } from '../sdk/context/user-context';
import { hydrateKeys, type KeySet } from '../sdk/crypto/keys';
import {
  setPackageAuthorVersionSigner,
  trySignPackageAuthorVersion,
} from '../sdk/data/packages/author-signing';
import { waitForVariableWrites } from '../sdk/data/settings/pending-writes';
import { rpcServerCalls } from '../sdk/events/rpc';
import { setDefaultRequire } from '../sdk/package-loading/local-bundle';
import { registerOnceReached } from './cloud-client/registration';
import { installSystemProviders } from './contracts/providers';
import type { HostChunkStorage } from './files/host-chunk-storage';
import { installAnchorHooks } from './identity/anchor-fetcher';
import { watchOwnAnchors } from './identity/anchor-watch';
import { finishInterruptedRotation } from './identity/finish-rotation';
import { finishRecovery } from './identity/recover-key';
import { refuseForeignKey } from './identity/refuse-foreign-key';
import { inheritFromRetiredKeys, watchForOldSecrets } from './identity/retired-key';
import type { ConnectionManager } from './net/connection-manager';
import { announceNetwork } from './net/managers';
import type { NetworkManager } from './net/network-manager';
import { followEnteredSecrets } from './packages/entered-secrets';
import { followPackageChanges } from './packages/follow-changes';
import { DeviceRuntime } from './runtime/device-runtime';
import { openLocalDevice } from './runtime/local-device';
import { OpenDatabases } from './runtime/open-databases';
import { installSigners } from './runtime/signers';
import type { DatabaseFactory, DatabaseFiles, RuntimeCredentialStore } from './runtime/types';
import { createDataSourceFactory } from './store/data-source-factory';
import { installEncryptData, type SecretKeyProvider } from './store/secrets';
import { localGroupAccess } from './sync/group-access';

export interface PeerDeviceOptions {
  databaseFiles: DatabaseFiles;
  /** The moment to add protocol managers: dialling begins when it returns. */
  onNetworkReady?(connectionManager: ConnectionManager, networkManager: NetworkManager): unknown;
  /**
   * Without it, the boot skips finishing an interrupted rotation or recovery; the steps for
   * retired keys still run.
   */
  credentialStore?: RuntimeCredentialStore;
  /** Called at a sign-in, once the key has proved to be the account's. Else the boot fails. */
  onKeyProven?(): Promise<void>;
}

/** Boots the device runtime. All that can fail comes before `setUserContext`, so that another boot may follow. */
export async function initializePeerDevice(
  userId: string,
  createDatabase: DatabaseFactory,
  setUserContext: (userContext: UserContext) => void,
  chunkStorage: HostChunkStorage,
  getSecretKey: SecretKeyProvider,
  { databaseFiles, onNetworkReady, credentialStore, onKeyProven }: PeerDeviceOptions,
): Promise<UserContext> {
  // Read before the lock is taken, so that a keychain that refuses leaves no lock behind.
  const keys = hydrateKeys(await getSecretKey());
  const lock = await databaseFiles.lock();
  // Signing cannot wait for the keychain. A rotation restarts the host, so this key stays the user's.
  installSigners(() => keys.secretKey);
  // Unlike the signers above, this one and the encryption below can wait, so they are given the
  // provider instead of the key.
  setPackageAuthorVersionSigner((fields) => trySignPackageAuthorVersion(fields, getSecretKey));
  installEncryptData(getSecretKey);
  installAnchorHooks();
  installSystemProviders();
  // An ES module has no `require` of its own; this one resolves modules from where this module
  // lies.
  setDefaultRequire(createRequire(import.meta.url));

  const databases = new OpenDatabases(createDatabase);
  const userContext = createUserContext(userId, databases);
  let runtime: DeviceRuntime | undefined;
  try {
    await userContext.loadingPromise;
    // Comes before the steps that work with the current key, so that they meet secrets already
    // moved over to it.
    if (credentialStore) await finishInterruptedRotation(userContext, credentialStore);
    await spreadOwnProfile(userContext, keys);
    if (onKeyProven) {
      // Must come before `onKeyProven`: a throw here ends the boot before the host is told that
      // the key is good.
      await refuseForeignKey({ userContext, keys }, credentialStore);
      await onKeyProven(); // before the recovery's copy of the key goes
    }
    if (credentialStore) await finishRecovery({ userContext, keys }, credentialStore);
    await inheritFromRetiredKeys({ userContext, keys }, credentialStore);
    const localDevice = await openLocalDevice(userContext, keys);
    runtime = new DeviceRuntime({
      userContext,
      localDevice,
      databases,
      databaseFiles,
      chunkStorage,
    });
    setUserContext(userContext);
  } catch (error) {
    // `runtime` is still undefined if an earlier step failed. The lock goes last, once the
    // databases are closed, so that whoever waits for it does not meet stores still in use.
    await runtime?.dispose();
    userContext.dispose();
    databases.dispose();
    lock.release();
    throw error;
  }
  startServices(runtime);
  const stopWatching = watchOwnAnchors(
    { userContext, keys },
    runtime.notifications,
    credentialStore?.getStagedKey,
  );
  // Ties the watcher to the life of the runtime, as with the one below; otherwise both would
  // outlive it.
  runtime.connectionManager.onDisposed.subscribe(stopWatching);
  const stopSealing = watchForOldSecrets({ userContext, keys }, credentialStore);
  runtime.connectionManager.onDisposed.subscribe(stopSealing);
  await startNetwork(runtime, onNetworkReady);
  return userContext;
}

function createUserContext(userId: string, databases: OpenDatabases): UserContext {
  // The arrow puts off reading `userContext`, which is declared two lines further down. A call
  // before that declaration has finished would throw.
  const localUser = localGroupAccess(userId, () => userContext);
  const factory = createDataSourceFactory((groupId) => databases.of(groupId), { localUser });
  const userContext: UserContext = new UserContext(userId, factory);
  return userContext;
}

/** One damaged group store must not lock the user out of all the others. */
async function spreadOwnProfile(userContext: UserContext, keys: KeySet): Promise<void> {
  try {
    await userContext.syncUserAndGroupObjects(userContext.userId, keys);
  } catch (error) {
    // With a profile at hand the user can go on, and the failure is only logged. Without one, the
    // error ends the boot.
    if (!(await userContext.getMe())) throw error;
    console.error('Could not bring the own profile up to date in every store:', error);
  }
}

/**
 * Starts the background work without waiting for it, so a slow or broken store does not hold up
 * the boot.
 */
function startServices(runtime: DeviceRuntime): void {
  const { userContext, files, storage, syncEngine } = runtime;
  registerOnceReached(userContext, runtime.connectionManager.cloudServer);
  rpcServerCalls.deleteLocalDatabase = () => runtime.deleteLocalDatabase();
  // Waits for variables only: every other write is committed before its caller goes on.
  rpcServerCalls.flushDatabases = waitForVariableWrites;
  files.install();
  void files.migrateIfNeeded();
  storage.secureGroups().catch((error) => {
    console.error("Could not look through the groups' stores:", error);
  });
  runtime.invites.start();
  runtime.notifications.start().catch((error) => {
    // Once the context is disposed, a start cut short is to be expected and not worth a line in
    // the log.
    if (!userContext.disposed) console.error('Could not start the notifications:', error);
  });
  for (const [storeId, load] of userContext.startPackageLoads().byContext) {
    load.catch((error) => console.error(`Could not load the packages of ${storeId}:`, error));
  }
  followPackageChanges(userContext, runtime);
  followEnteredSecrets(userContext);
  // Opening a store tries its held changes again, which this version may be able to take.
  for (const storeId of syncEngine.storeIds()) {
    // Caught store by store, so that one that cannot be opened does not keep the rest from
    // synchronising.
    syncEngine.store(storeId).catch((error) => {
      console.error(`Store ${storeId} cannot be synchronised:`, error);
    });
  }
}

async function startNetwork(
  { connectionManager, networkManager }: DeviceRuntime,
  onNetworkReady: PeerDeviceOptions['onNetworkReady'],
): Promise<void> {
  // A host that fails to add its protocol managers does not fail the boot: the network manager is
  // started all the same.
  try {
    await onNetworkReady?.(connectionManager, networkManager);
  } catch (error) {
    console.error('Could not set up the network; working offline:', error);
  }
  networkManager.start();
  await networkManager.review(); // also writes this device's own row into each store
  // Comes after the review, so that the managers are announced only once that first pass is
  // through.
  announceNetwork({ connectionManager, networkManager });
}
