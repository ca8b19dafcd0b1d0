/*
 * Carries out what a person asks of the network: refresh, connect, disconnect, forget a device,
 * synchronise, reset sync state and deal with recovery entries. Expected refusals come back as a
 * result with `success: false` and a message to show, while unexpected failures, such as a store
 * that cannot be opened, reject the promise. The functions keep no state and act on the managers
 * and the sync engine in `RunningNetwork`. Both resets share `resetStores`, which also starts a
 * new synchronisation.
 */
import type {
  NetworkControlResult,
  NetworkControlTools,
} from '../../sdk/contracts/system/network-shape';
import { Devices } from '../../sdk/data/devices/devices';
import { ASKED } from '../../sdk/orm/unasked';
import { countOf } from '../../sdk/util/text';
import type { DeviceLink } from '../net/device-link';
import type { StoreSync } from '../sync/store-sync';
import { type RunningNetwork, storeIdsOf } from './network';

/**
 * Takes the input type from the tool's own signature, so a changed contract shows up here as a
 * type error.
 */
type InputOf<Name extends keyof NetworkControlTools> = Parameters<NetworkControlTools[Name]>[0];
type Result = Promise<NetworkControlResult>;

const succeeded = (message: string) => ({ success: true, message });
const failed = (message: string) => ({ success: false, message });

export async function refreshNetworkInfo(network: RunningNetwork): Result {
  const { connectionManager, networkManager, mesh } = network;
  // The review and the election start after the probes have finished, so they can work with what
  // the probes found. A probe that rejects ends the refresh before either starts.
  await Promise.all(connectionManager.getLinks().map((link) => link.probe()));
  await Promise.all([networkManager.review(), mesh.elections.elect()]);
  return succeeded('Network information refreshed');
}

export async function connectToDevice(network: RunningNetwork, deviceId: string): Result {
  const { connectionManager, networkManager } = network;
  if (isThisDevice(network, deviceId)) return failed('This is the device you are using');
  if (await networkManager.connectToDevice(deviceId)) return succeeded('Connected to the device');
  // The directory is asked only after a failed attempt, and only to choose the wording: a device
  // it can find is not reachable, any other is not known.
  const isKnown = await connectionManager.directory.findDevice(deviceId);
  return failed(`Device ${deviceId} is ${isKnown ? 'not reachable' : 'not known'}`);
}

export async function disconnectDevice(network: RunningNetwork, deviceId: string): Result {
  const { connectionManager } = network;
  if (!connectionManager.getLink(deviceId)) return failed(`Device ${deviceId} is not connected`);
  await connectionManager.disconnectDevice(deviceId);
  return succeeded('Disconnected from the device');
}

export async function deleteDevice(network: RunningNetwork, deviceId: string): Result {
  if (isThisDevice(network, deviceId))
    return failed('The device you are using cannot be forgotten');
  const link = network.connectionManager.getLink(deviceId);
  // A connected device is refused before its row is looked up.
  if (link) return failed(whyNotForgotten(network, link));
  const devices = Devices(network.userContext.userDataContext);
  // Looked up first so that an unknown id is answered with a failure instead of a success that
  // deleted nothing.
  if (!(await devices.get(deviceId))) return failed(`Device ${deviceId} is not known`);
  await devices.delete(deviceId, ASKED);
  return succeeded('Forgot the device');
}

export async function syncGroupNow({ mesh }: RunningNetwork, storeId: string): Result {
  const { syncEngine } = mesh;
  await syncEngine.store(storeId); // fails for a store that is not here
  await syncEngine.syncNow(storeId);
  // Counted after the synchronisation, so the number covers the links that share the store by
  // then.
  const links = syncEngine.links.filter((link) => link.sharedStoreIds.includes(storeId));
  if (links.length === 0) return failed('No device that shares this context is connected');
  // `?? []` makes `flatMap` drop links without an error, and the destructuring keeps the first
  // that is left. With three links of which the second and third failed, the message counts three
  // devices and quotes the second one's error.
  const [error] = links.flatMap((link) => link.statusOf(storeId).error ?? []);
  const notified = `Notified ${countOf(links.length, 'connected device')}`;
  return error ? failed(`${notified}, but could not fetch: ${error}`) : succeeded(notified);
}

export async function resetChangeTracking(network: RunningNetwork, storeId?: string): Result {
  const stores = await resetStores(network, storeId, (store) => store.resetChangeTracking());
  return succeeded(`Reset change tracking of ${stores}`);
}

export async function resetDeviceSyncInfo(network: RunningNetwork, storeId?: string): Result {
  const stores = await resetStores(network, storeId, (store) => store.resetDeviceSyncInfo());
  return succeeded(`Cleared the sync checkpoints of ${stores}`);
}

export async function retrySyncRecovery(
  { mesh: { syncEngine } }: RunningNetwork,
  { dataContextId, tableName, recordId, syncRecoveryId }: InputOf<'retrySyncRecovery'>,
): Result {
  const { recovery } = await syncEngine.store(dataContextId);
  const peers = syncEngine.peersSharing(dataContextId);
  // With both names a single entry is retried, and `syncRecoveryId` goes along if given.
  if (tableName && recordId) return recovery.retry(peers, { tableName, recordId, syncRecoveryId });
  // Half an address is refused. Falling through to the last line would retry without naming an
  // entry, which is far more than the caller meant.
  if (tableName || recordId || syncRecoveryId) {
    return failed('One entry is named by both its tableName and its recordId');
  }
  return recovery.retry(peers);
}

export async function resolveSyncRecovery(
  { mesh }: RunningNetwork,
  { dataContextId, resolution, ...address }: InputOf<'resolveSyncRecovery'>,
): Result {
  // `address` is whatever the input holds besides the store's id and the resolution.
  return (await mesh.syncEngine.store(dataContextId)).recovery.resolve(address, resolution);
}

/** Answers how many stores were reset, in words. What the other devices have is then read again. */
async function resetStores(
  network: RunningNetwork,
  storeId: string | undefined,
  reset: (store: StoreSync) => unknown,
): Promise<string> {
  const { syncEngine } = network.mesh;
  const storeIds = storeId ? [storeId] : storeIdsOf(network);
  // The stores are reset one after another. If one cannot be opened, the loop ends there: those
  // before it stay reset, and no synchronisation is started.
  for (const id of storeIds) await reset(await syncEngine.store(id));
  syncEngine.noteRecoveryChange();
  // Not awaited, so the reset is answered without waiting for other devices. A failure is
  // therefore only logged. Without a `storeId` the call names no store, just as the reset covered
  // them all.
  syncEngine.syncNow(storeId).catch((error) => {
    console.error('Could not synchronise after a reset:', error);
  });
  return countOf(storeIds.length, 'context');
}

/** A device of the user's own connects again by itself, and is noted anew. */
function whyNotForgotten({ userContext }: RunningNetwork, { device }: DeviceLink): string {
  return device.userId === userContext.userId
    ? 'This device is signed in and online, so it would be back at once. Log out on that device first.'
    : 'The device is connected. Disconnect it first.';
}

function isThisDevice({ connectionManager }: RunningNetwork, deviceId: string): boolean {
  return deviceId === connectionManager.localDevice.deviceId;
}
