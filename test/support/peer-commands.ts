/*
 * Runs a peer device in its own process and offers what a test can ask of it as commands. `start`
 * comes first: it fills the module's user context and keys, boots the device and opens its
 * listener. The other commands then reach stores through that context and the network through
 * `runtime()`. Notes serve as the sample data, with digests to compare two devices and several
 * commands that kill the process at a chosen moment.
 */
import { installLocalFoldersBlockExchange } from '../../orvel-device/contracts/local-folders';
import '../../sdk/index';
import { createHash, randomBytes } from 'node:crypto';
import { initializePeerDevice } from '../../orvel-device/boot';
import { registerOrAuthenticate } from '../../orvel-device/cloud-client/registration';
import { RelayProtocolManager } from '../../orvel-device/cloud-client/relay-protocol-manager';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { WebSocketConnectionClient } from '../../orvel-device/net/web-socket-client';
import { WebSocketProtocolManager } from '../../orvel-device/net/web-socket-protocol-manager';
import { getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { SidecarChannel } from '../../orvel-device/sidecar/sidecar-channel';
import { WebRTCSidecar } from '../../orvel-device/sidecar/web-rtc-sidecar';
import { setUserContext } from '../../sdk/context/current';
import type { UserContext } from '../../sdk/context/user-context';
import type { KeySet } from '../../sdk/crypto/keys';
import { Devices } from '../../sdk/data/devices/devices';
import { Files } from '../../sdk/data/files/files-table';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { createGroup } from '../../sdk/data/groups/lifecycle';
import {
  GroupMembers,
  type MembershipSaveOptions,
  membershipFilter,
} from '../../sdk/data/groups/members';
import type { Package } from '../../sdk/data/packages/packages';
import { type PeerType, PeerTypes } from '../../sdk/data/peer-types';
import { Users } from '../../sdk/data/users/users';
import { rpcServerCalls } from '../../sdk/events/rpc';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import type { Table } from '../../sdk/orm/table/table';
import { ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { GroupMemberRole } from '../../sdk/system/levels';
import { MAX_ID, newid } from '../../sdk/util/ids';
import { setupWebsocketConnectionsServer } from '../../server/connections/device-listener';
import { getAdvertisedPeerAddresses } from '../../server/connections/local-addresses';
import { buildChunkStorage } from '../../server/database/chunk-storage';
import { DBServer } from '../../server/database/db-server';
import { userDatabaseFiles } from '../../server/database/user-files';
import { approveJoiner } from './approve-joiner';
import { TEST_DB_SECRET } from './database';
import { inviteCommands } from './invite-commands';
import { type Note, notesMetaData } from './notes-table';
import { callWhoCalls } from './peer-contract';
import { holdMinuteIntervals, passMinute, shiftClock } from './process-clock';
import { serviceCommands } from './service-commands';
import { storePackage, type TestBuild } from './stored-packages';

/**
 * Plain data apart from the keys' own contents, and read once by `start`. An offset of zero leaves
 * the clock as it is.
 */
export interface PeerSetup {
  userId: string;
  keys: KeySet;
  clockOffsetMs?: number;
  /** It tells nobody its address, so two such devices never find each other. */
  isUnlisted?: boolean;
  /** What runs every minute waits for `passMinute`, so the poll cannot cover up a lost notice. */
  isMinuteManual?: boolean;
  /** The origin of a cloud service: see `cloud-service.ts`. */
  servicesUrl?: string;
}

/**
 * Taken from the parameter of `approveJoiner`, so the command's type follows that function.
 */
type Joiner = Parameters<typeof approveJoiner>[1]['joiner'];

/**
 * One client for the whole process: `start` sets it up, `connect` dials through it, and the
 * sidecar gets its ICE servers from it.
 */
const client = new WebSocketConnectionClient({
  getServerAddresses: async () => getAdvertisedPeerAddresses(),
  cloudServerAddresses: ORVEL_SERVICES_URL ? [ORVEL_SERVICES_URL] : [],
});
/**
 * Both are unset until `start` assigns them, and the compiler does not check that. A command that
 * needs them fails if it is called earlier.
 */
let userContext: UserContext;
let keys: KeySet;

/** Where a command takes a store id, none means the personal store. */
export const peerCommands = {
  ...serviceCommands,
  ...inviteCommands,

  /** Boots as the host does, and listens on `SOCKET_SERVER_PORT`. Answers the device id. */
  async start(setup: PeerSetup): Promise<string> {
    const { userId, clockOffsetMs, isUnlisted, isMinuteManual } = setup;
    keys = setup.keys;
    // The clock and the minute intervals are changed before the boot, so that the boot already
    // runs under them.
    if (clockOffsetMs) shiftClock(clockOffsetMs);
    if (isMinuteManual) holdMinuteIntervals();
    installHostCodecs();
    const getDbSecret = () => TEST_DB_SECRET;
    userContext = await initializePeerDevice(
      userId,
      (groupId) => new DBServer(getDbSecret, userId, groupId),
      setUserContext,
      buildChunkStorage(userId, getDbSecret),
      () => keys.secretKey,
      {
        databaseFiles: userDatabaseFiles(userId, getDbSecret),
        // Protocols are added during the boot, when the connection manager exists but
        // `userContext` is still unassigned here. The callback therefore uses its own arguments
        // and not `runtime()`.
        onNetworkReady(connectionManager, { protocolManagers }) {
          // Evaluated on each call, so a change of local addresses is picked up. An unlisted
          // device answers an empty list but can still dial others.
          const getAddresses = () => (isUnlisted ? [] : getAdvertisedPeerAddresses());
          protocolManagers.push(
            new WebSocketProtocolManager(connectionManager, client, getAddresses),
          );
          if (ORVEL_SERVICES_URL)
            protocolManagers.push(new RelayProtocolManager(connectionManager));
        },
      },
    );
    // From here on `runtime()` works, as the boot has returned the context that it looks up.
    installLocalFoldersBlockExchange(runtime().connectionManager, userContext);
    await setupWebsocketConnectionsServer();
    await client.setup(runtime().connectionManager);
    // The id is answered only after the listener's and the client's setup have both completed.
    return runtime().connectionManager.localDevice.deviceId;
  },

  async introduce(name: string): Promise<void> {
    // Spreading the present row keeps its other fields. The `!` checks nothing at run time:
    // without a row, only the name would be passed on.
    const me = (await userContext.getMe())!;
    await Users(userContext.userDataContext).signAndSave({ ...me, name });
  },

  async nameDevice(name: string): Promise<void> {
    const devices = Devices(userContext.userDataContext);
    const { deviceId } = runtime().connectionManager.localDevice;
    // The device's own row must already exist, for the same reason as in `introduce`.
    await devices.save({ ...(await devices.get(deviceId))!, name });
  },

  save: (note: Note, storeId?: string) => notesOf(storeId).save(note),
  get: (noteId: string, storeId?: string) => notesOf(storeId).get(noteId),
  delete: (noteId: string, storeId?: string) => notesOf(storeId).delete(noteId),
  // Sorted by id, so two devices with the same notes list them in the same order however they
  // arrived. `digest` depends on this.
  rows: (storeId?: string) => notesOf(storeId).list({}, { sortBy: ['noteId'] }),
  count: (storeId?: string) => notesOf(storeId).count(),

  saveValueType: (row: PeerType, storeId: string) =>
    PeerTypes(userContext.getDataContext(storeId)).save(row),

  /** New notes of about 200 bytes, in one bulk. Answers their ids. */
  async saveMany(count: number, storeId?: string): Promise<string[]> {
    // `Array.from` calls `newNote` once for each index, so a count of 0 gives an empty bulk and an
    // empty answer.
    const notes = Array.from({ length: count }, newNote);
    await notesOf(storeId).bulkSave(notes);
    return notes.map(({ noteId }) => noteId);
  },

  /** Equal on two devices when they have the same active changes in every table, and the same notes. */
  async digest(storeId?: string) {
    const store = await runtime().syncEngine.store(storeId || userContext.userId);
    const { counts } = await store.countChanges({ before: MAX_ID });
    // The hash covers the JSON text of the sorted rows. A difference in any value, or in the order
    // of a row's properties, therefore gives another digest.
    const rows = await peerCommands.rows(storeId);
    return { counts, noteCount: rows.length, notes: sha256(JSON.stringify(rows)) };
  },

  /** Answers the id of the device that listens there. */
  async connect(address: string): Promise<string> {
    const link = await client.connect(runtime().connectionManager, address, {
      reason: 'requested',
    });
    return link.deviceId;
  },
  // Unlike `connect`, this names only the device and leaves finding a way to it to the network
  // manager.
  dial: (deviceId: string) => runtime().networkManager.connectToDevice(deviceId),

  /** With `isTurnOnly` it tells others of no address but the one that the TURN server lends it. */
  async attachSidecar(binaryPath: string, { isTurnOnly = false } = {}): Promise<void> {
    const { connectionManager, networkManager } = runtime();
    const sidecar = new WebRTCSidecar({
      binaryPath,
      getIceServers: () => client.getServerIceServers(),
      onIceServersChanged: (callback) => client.onIceServersChanged(callback),
    });
    // Must precede the attachment, so that reports taken from then on pass through the filter.
    if (isTurnOnly) hideDirectCandidates();
    sidecar.attachConnectionManager(connectionManager, connectionManager.localDevice);
    await sidecar.whenReady();
    // Inserted only once the sidecar is ready, as the second entry: a list of WebSocket and relay
    // becomes WebSocket, sidecar, relay.
    networkManager.protocolManagers.splice(1, 0, sidecar);
  },

  disconnect: (deviceId: string) => runtime().connectionManager.disconnectDevice(deviceId),
  /** Any call of the protocol between devices. */
  ask: (deviceId: string, name: string, request: unknown) =>
    runtime().connectionManager.getDeviceConnection(deviceId)!.emit(name, request),
  resume: () => runtime().connectionManager.requestResumeCheck(),
  register: () => registerOrAuthenticate(runtime().connectionManager.cloudServer),
  passMinute,
  elect: () => runtime().mesh.elections.elect(),

  status() {
    const { connectionManager, mesh } = runtime();
    // `partnerStoreIds` is a subset of `sharedStoreIds`: the shared stores for which the elections
    // count that device as a partner.
    const links = connectionManager.getLinks().map(({ deviceId, connection, sharedStoreIds }) => ({
      deviceId,
      connectionId: connection.connectionId,
      address: connection.connectionAddress,
      sharedStoreIds,
      partnerStoreIds: sharedStoreIds.filter((id) => mesh.elections.isPartner(id, deviceId)),
    }));
    // The election's properties are spread last, so one named `links` or `groupIds` would replace
    // the value before it.
    return { links, groupIds: userContext.groupIds(), ...connectionManager.election };
  },

  /** What the personal store has noted of a device and its user. */
  async noted(deviceId: string) {
    // The user is found through the device's row, so an unknown device leaves both values without
    // a row.
    const device = await Devices(userContext.userDataContext).get(deviceId);
    return {
      device,
      user: device && (await Users(userContext.userDataContext).get(device.userId)),
    };
  },

  /** The process is killed once this many notes have arrived from other devices. */
  dieAfter(count: number, storeId?: string): void {
    // Not awaited, so the command answers at once while the count goes on. The subscription is
    // made before it returns. SIGKILL cannot be caught, so no exit handler or pending write gets
    // to finish.
    void remoteNotes(count, storeId).then(() => process.kill(process.pid, 'SIGKILL'));
  },

  async createGroup(name: string): Promise<string> {
    return (await createGroup(userContext, { name })).groupId;
  },
  approve(groupId: string, joiner: Joiner, role: GroupMemberRole): Promise<GroupApproval> {
    // The approval names this device and uses the keys given to `start`, so the caller supplies
    // only the group, the joiner and the role.
    const approverDeviceId = runtime().connectionManager.localDevice.deviceId;
    const request = { groupId, role, joiner, approverKeys: keys, approverDeviceId };
    return approveJoiner(userContext, request);
  },
  join: (approval: GroupApproval) => importGroupApproval(userContext, approval, keys),
  /** Without a role, the member is removed. `options` are those of the table. */
  async setRole(
    groupId: string,
    userId: string,
    role?: GroupMemberRole,
    options?: MembershipSaveOptions,
  ): Promise<void> {
    const members = GroupMembers(userContext.getDataContext(groupId));
    const member = await members.findOne(membershipFilter({ groupId, userId }));
    // Removal is itself a signed save, of a row marked deleted with the role None, and not a call
    // of `delete`. The member's row must exist in either case, since the change is laid over it.
    const change = role ? { role } : { role: GroupMemberRole.None, deleted: true };
    await members.signAndSave({ ...member!, ...change }, options);
  },

  storePackage: (build: TestBuild, changes: Partial<Package>, storeId: string) =>
    storePackage(userContext.getDataContext(storeId), build, changes),
  async saveFile(byteCount: number, storeId?: string) {
    const bytes = randomBytes(byteCount);
    const files = Files(userContext.getDataContext(storeId));
    const { fileId, chunkHashes } = await files.saveFile({ name: 'random.bin' }, bytes);
    // The hash is of the bytes as generated, so it can be compared with what `readFile` answers on
    // another device.
    return { fileId, chunkHashes, contents: sha256(bytes) };
  },
  /** Begins a longer file with the contents of that one, and dies before it is saved. */
  async dieSavingMoreThan(fileId: string): Promise<void> {
    const files = Files(userContext.getDataContext());
    const stream = files.createWriteStream({ name: 'longer.bin' });
    // The copied contents come first, so both files begin with the same bytes. Three chunks' worth
    // of random bytes follow: a source of 1.5 chunks gives 4.5 chunks written. The stream is never
    // closed, and the kill comes after both writes have been awaited.
    await stream.write((await files.getFileContents(fileId))!);
    await stream.write(randomBytes(3 * FILE_CHUNK_SIZE));
    process.kill(process.pid, 'SIGKILL');
  },
  /** The hash of the contents; nothing while they cannot be had. */
  async readFile(fileId: string, storeId?: string): Promise<string | undefined> {
    const bytes = await Files(userContext.getDataContext(storeId)).getFileContents(fileId);
    // Only missing contents are passed through as undefined. An empty byte array is truthy, so an
    // empty file still gets a hash.
    return bytes && sha256(bytes);
  },

  whoCalls: (deviceId: string, storeId?: string) =>
    callWhoCalls(userContext, { deviceId, dataContextId: storeId || userContext.userId }),
  /** Of the active store, which is the personal one unless another is named. */
  deleteLocalDatabase(storeId?: string): Promise<void> {
    // The call below takes no store id, so the store has to be made the default first. It is not
    // set back afterwards.
    userContext.getDataContext(storeId).setAsDefault();
    return rpcServerCalls.deleteLocalDatabase();
  },
  dispose: () => runtime().dispose(),
};

export function newNote(): Note {
  // 120 random bytes become 160 base64 characters, which with the id and the stars gives the size
  // that `saveMany` speaks of.
  return { noteId: newid(), title: randomBytes(120).toString('base64'), stars: 3 };
}

export function notesOf(storeId?: string): Table<Note> {
  // The metadata is built anew on each call, but its fixed ids name the same table each time.
  return userContext.getDataContext(storeId).tableContainer.getTable<Note>(notesMetaData());
}

/** Completes when this many more changes of notes have come from other devices. */
export function remoteNotes(count: number, storeId?: string): Promise<void> {
  let remaining = count;
  // The function given to a promise runs at once, so counting starts with the call and not when
  // the result is awaited. Call this before causing the changes, or early ones are missed.
  return new Promise((resolve) => {
    const subscription = notesOf(storeId).dataChanged.subscribe(({ source }) => {
      // Local changes return before the decrement and so do not count. With a count of 2, the
      // first remote change leaves 1 and returns, and the second leaves 0 and completes. A count
      // of 0 still waits for one remote change. Two changes of the same note count twice.
      if (source !== 'remote' || --remaining > 0) return;
      subscription.unsubscribe();
      resolve();
    });
  });
}

/**
 * Replaces the method on the prototype, so it affects every channel in this process, including
 * those made later, until the process ends.
 */
function hideDirectCandidates(): void {
  const { takeReport } = SidecarChannel.prototype;
  SidecarChannel.prototype.takeReport = function (report) {
    // ICE candidates state their type as `typ host`, `typ srflx` or `typ relay`. A report that
    // mentions either of the first two is dropped whole, while one with only relay candidates goes
    // on to the original method. `call` keeps the channel as `this`.
    if (!/ typ (host|srflx)/.test(JSON.stringify(report))) takeReport.call(this, report);
  };
}

function runtime() {
  // Looked up on each call and not stored, so it follows the current `userContext`.
  return getDeviceRuntime(userContext);
}

function sha256(data: string | Uint8Array): string {
  // Strings are hashed as UTF-8, and the result is 64 hexadecimal digits, short enough to compare
  // and print in a test.
  return createHash('sha256').update(data).digest('hex');
}
