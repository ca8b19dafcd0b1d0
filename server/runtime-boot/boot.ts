import { hostname } from 'node:os';
import { initializePeerDevice } from '../../orvel-device/boot';
import {
  installLocalFoldersBlockExchange,
  registerLocalFoldersHost,
} from '../../orvel-device/contracts/local-folders';
import { ForeignKeyError, refuseForeignKey } from '../../orvel-device/identity/refuse-foreign-key';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { schedulerOf, startScheduler } from '../../orvel-device/scheduler/scheduler';
import { peekUserContext, setUserContext } from '../../sdk/context/current';
import type { NotifyInput } from '../../sdk/contracts/system/notifications-shape';
import { hydrateKeys } from '../../sdk/crypto/keys';
import type { CredentialRecord } from '../../sdk/identity/credential-record';
import { setupConsoleLogsProxy } from '../../sdk/logging/console-proxy';
import { Logger } from '../../sdk/logging/logger';
import { errorMessage } from '../../sdk/util/errors';
import { explainMachineFault, MachineFault } from '../base/machine-faults';
import { credentialStore } from '../credentials/credential-store';
import { buildChunkStorage } from '../database/chunk-storage';
import { isDatabaseDamaged } from '../database/damage-check';
import { DBServer } from '../database/db-server';
import { assertWritable } from '../database/encrypted-file';
import {
  fileDamaged,
  isDamageError,
  isKnownAsDamaged,
  isWrongKeyError,
} from '../database/known-damage';
import { dbsFolder, storeFilePath } from '../database/paths';
import { probeUserDatabases } from '../database/probe';
import {
  hasLostPersonalStore,
  setAsideUserDatabases,
  userDatabaseFiles,
} from '../database/user-files';
import { getDesktop } from '../desktop/current';
import { showOnScreen, tellPerson } from '../lifecycle/tell-person';
import { configureDesktopPackagesHost } from '../packages/packages-host';
import { startPackageServices } from '../packages/start-up';
import { configureDesktopHostShell } from './host-shell';
import { registerDesktopIsolatedPackageRuntime } from './isolated-runtime';
import { onNetworkReady } from './network-ready';
import { presentNotifications } from './present-notifications';
import { bindRuntimeKeys, decryptDataForGroup } from './runtime-keys';

const logger = new Logger('orvel-init');

/** The one boot of this process, under way or done. A failed one makes room for another. */
let pendingBoot: Promise<void> | undefined;

/** Wires the host's hooks, and boots in the background when the keychain holds a user. */
export function startRuntimeHost(): void {
  credentialStore.setExistingDatabaseHooks({
    probe: probeUserDatabases,
    setAside: setAsideUserDatabases,
  });
  setupConsoleLogsProxy('host');
  registerDesktopIsolatedPackageRuntime();
  configureDesktopHostShell({ decryptDataForGroup });
  configureDesktopPackagesHost();
  registerLocalFoldersHost({ pickFolder: () => getDesktop().dialog.chooseFolder() });
  void bootStoredUser();
}

/** Stores an identity, and boots on it unless a runtime runs already: then it begins with the next start. */
export async function signInWithCredentials(userId: string, secretKey: string): Promise<void> {
  const store = () => credentialStore.setUserIdAndSecretKey(userId, secretKey);
  await pendingBoot; // another sign-in may be checking its key
  const userContext = peekUserContext();
  const keys = hydrateKeys(secretKey);
  if (userContext?.userId === userId) await refuseForeignKey({ userContext, keys });
  if (userContext) return store();
  await bootOnce(async () =>
    bootAfterSignIn(await credentialStore.prepareCredentialRecord({ userId, secretKey }), store),
  );
}

/** Boots on a record that is not stored yet. The pairing must go on to commit that same record. */
export async function initializeDesktopRuntimeForPairing(credentials: CredentialRecord) {
  await bootOnce(() => bootAfterSignIn(credentials, async () => {})).catch(async (error) => {
    // The restart that follows takes away the window, which would tell.
    await showOnScreen(`Could not sign in: ${errorMessage(error)}`);
    throw error;
  });
}

export function doInit(): Promise<void> {
  return bootOnce(() => initializeRuntime());
}

function bootOnce(boot: () => Promise<void>): Promise<void> {
  pendingBoot ??= boot().catch(async (error) => {
    pendingBoot = undefined;
    const isUnreadable = isWrongKeyError(error) || isDamageError(error);
    const advice = isUnreadable ? await adviceOnUnreadableStore() : explainMachineFault(error);
    throw advice ? new MachineFault(advice) : error;
  });
  return pendingBoot;
}

/** Boots after a sign-in, the only start that may replace a personal store: one that is damaged, or unused. */
async function bootAfterSignIn(record: CredentialRecord, onKeyProven: () => Promise<void>) {
  const { userId, dbSecret } = record;
  const files = userDatabaseFiles(userId, () => dbSecret);
  const isDamaged = await isDatabaseDamaged(storeFilePath(userId), dbSecret);
  // Without a profile, the other stores would open to anybody's key.
  const hasNoProfile = isDamaged || hasLostPersonalStore(userId);
  if (hasNoProfile && (await credentialStore.isOfAnother(record))) throw new ForeignKeyError(false);
  await credentialStore.rememberDbSecret(record);
  if (isDamaged) {
    logger.warn(`The personal store is damaged, and has been set aside as ${files.setAside({})}`);
  }
  await initializeRuntime(record, onKeyProven).catch(async (error) => {
    const isUnused = error instanceof ForeignKeyError && error.isStoreUnused;
    if (!isUnused || files.list().length > 1) throw error;
    setAsideUserDatabases(userId); // a wrong key has made them, and would keep out the right one for ever
    await initializeRuntime(record, onKeyProven, () => false); // nothing was in it
  });
}

async function bootStoredUser(): Promise<void> {
  const userId = await credentialStore.getUserId().catch((error) => {
    // The causes are left out: the library nests three, each with a stack, that all say the same.
    throw new MachineFault(`Could not read the keychain: ${errorMessage(error.cause ?? error)}`);
  });
  if (!userId) return logger.log('No User ID found on startup. PeerDevice not initialized.');
  logger.log('User ID found on startup:', userId);
  await doInit();
}

/** Advice on a personal store that does not open. No other stops a boot: a group's is opened when needed. */
async function adviceOnUnreadableStore(): Promise<string> {
  const fault = (await credentialStore.isCredentialStoreMutable())
    ? 'its file is damaged, or the keychain has another key for it'
    : 'its file is damaged, or DB_SECRET is not its key. First compare DB_SECRET with your copy of it';
  return adviceOnPersonalStore(`does not open: ${fault}`);
}

async function adviceOnPersonalStore(fault: string): Promise<string> {
  const advice = (await credentialStore.isCredentialStoreMutable())
    ? 'If not, or if that does not open either, keep your user ID and secret key, which the File menu copies. Then choose File → Logout and sign in again: this also tries the earlier keys in the keychain. A file that is damaged, or that none of them opens, is set aside, and your other devices fill a new one. Without any, it begins empty.'
    : `If not, stop Orvel and move ${storeFilePath((await credentialStore.getUserId()) ?? '')} away: your other devices fill a new one. Without any, it begins empty.`;
  return `Your personal store ${fault}. If you have a backup, put it back as the README says. ${advice}`;
}

/** Tells the user when a page of their personal store is damaged. Much fails then, mostly unseen. */
async function tellOfDamage(userId: string): Promise<void> {
  const storePath = storeFilePath(userId);
  const advice = await adviceOnPersonalStore('is damaged');
  fileDamaged.event.subscribe(async (path) => {
    if (path === storePath) await tellPerson(advice);
  });
  // The boot itself may have met the damage, and got past it.
  if (isKnownAsDamaged(storePath)) void fileDamaged.emit(storePath);
}

/** The notification for somebody whose keychain or database was lost, who sees an empty account without a reason. */
function newsOfLostStore(): NotifyInput {
  return {
    level: 'loud',
    title: `Orvel on ${hostname()} had to begin with an empty database`,
    body: `The one that it had is missing or damaged, or the keychain has no key for it. Your other devices send what they have. Groups whose databases still open are under Identity → Groups, among the removed ones: restore those that you want. If you have a backup, put it back together with its keychain, as the README says. Whatever did not open is kept in ${dbsFolder()}, under names with "stale".`,
    link: 'identity/groups',
  };
}

async function initializeRuntime(
  inMemoryCredentials?: CredentialRecord,
  onKeyProven?: () => Promise<void>,
  hasLostStore = hasLostPersonalStore,
): Promise<void> {
  installHostCodecs();
  const record = inMemoryCredentials ?? (await credentialStore.getCredentialRecord());
  if (!record) {
    pendingBoot = undefined; // or the next sign-in would take this for a runtime
    return logger.warn('Cannot initialize orvel device, userId has not been set');
  }
  const { userId } = record;
  assertWritable(storeFilePath(userId));
  const isPersonalStoreLost = hasLostStore(userId);
  const { getSecretKey, getDbSecret } = bindRuntimeKeys(record);
  const userContext = await initializePeerDevice(
    userId,
    (groupId) => new DBServer(getDbSecret, userId, groupId),
    setUserContext,
    buildChunkStorage(userId, getDbSecret),
    getSecretKey,
    {
      databaseFiles: userDatabaseFiles(userId, getDbSecret),
      onNetworkReady,
      onKeyProven,
      credentialStore: {
        unfinishedRotations: (profileKey) =>
          credentialStore.unfinishedRotations(record, profileKey),
        keepRotations: (rotations) => credentialStore.keepRotations(rotations),
        completeRewrap: () => credentialStore.completeStoredRewrap(),
        getStagedKey: () => credentialStore.getStagedKey(userId),
        setStagedKey: (staged) => credentialStore.setStagedKey(userId, staged),
      },
    },
  );
  logger.log('PeerDevice initialized');
  await tellOfDamage(userId);
  const connectionManager = await connectionManagerPromise;
  installLocalFoldersBlockExchange(connectionManager, userContext);
  const { notifications, reads } = getDeviceRuntime(userContext);
  await startScheduler(userContext, reads.firstCatchUp());
  connectionManager.onResume(() => schedulerOf(userContext).holdOverdue(reads.firstCatchUp()));
  presentNotifications(connectionManager).catch((error) => {
    logger.error('Notifications presenter not started:', error);
  });
  if (isPersonalStoreLost) {
    notifications.notify(newsOfLostStore(), { groupId: userId }).catch((error) => {
      logger.error('Could not tell that the personal store is a new one:', error);
    });
  }
  startPackageServices(userContext);
  logger.log('Orvel initialization complete');
}
