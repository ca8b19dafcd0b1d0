/*
 * Turns the live links, the sync engine's state and the noted device rows into plain objects for
 * the network diagnostics. Connected devices are described from their link through `summarize`,
 * which the short list and the detailed view share. Devices that are noted but have no link come
 * from the device table of the personal store instead. Nothing is cached here, so an answer shows
 * the moment of the call, and values read after an await may be slightly newer than those read
 * before it.
 */
import type {
  ConnectionSummary,
  DeviceDetails,
  DisconnectedDevice,
  NetworkOverview,
  RemoteNetworkInfo,
} from '../../sdk/contracts/system/network-shape';
import { getUserRole } from '../../sdk/data/authority/authority';
import { Devices } from '../../sdk/data/devices/devices';
import { getRoleLabel } from '../../sdk/system/levels';
import type { NetworkReport } from '../mesh/network-report';
import { readSystemLoad } from '../mesh/system-load';
import type { DeviceLink } from '../net/device-link';
import { describeUser, deviceNameOf } from './names';
import type { RunningNetwork } from './network';

export function getOverview({ userContext, connectionManager }: RunningNetwork): NetworkOverview {
  return {
    localDeviceId: connectionManager.localDevice.deviceId,
    localUserId: userContext.userId,
    totalConnections: connectionManager.getLinks().length,
    maxConnections: connectionManager.MAX_CONNECTIONS,
    totalGroups: userContext.groupIds().length,
    ...readSystemLoad(),
  };
}

export function getConnections(network: RunningNetwork): Promise<ConnectionSummary[]> {
  // Links are summarized in parallel and keep their order. One summary that fails rejects the
  // whole list.
  return Promise.all(network.connectionManager.getLinks().map((link) => summarize(network, link)));
}

export async function getDeviceDetails(
  network: RunningNetwork,
  deviceId: string,
): Promise<DeviceDetails | undefined> {
  const { userContext, connectionManager, mesh } = network;
  const link = connectionManager.getLink(deviceId);
  // Without a link there is nobody to ask for a report, so this check comes before the request.
  if (!link) return undefined;
  const report = await mesh.elections.askForReport(deviceId);
  const { userId, publicKey } = link.device;
  // The sync engine keeps its own links, so one may be missing for a connected device. The device
  // then still gets its roles, but no sync statistics.
  const syncLink = mesh.syncEngine.links.find(({ peer }) => peer.deviceId === deviceId);
  const details: DeviceDetails = {
    ...(await summarize(network, link)),
    throughDeviceIds: [],
    canReadRemoteLogs: link.sharedStoreIds.includes(userContext.userId),
    roles: {},
    syncStatsByGroup: {},
    networkInfo: report && reportToNetworkInfo(report),
  };
  // `sharedGroups` is a copy made in `summarize`, so the list stays the same during the awaits
  // below, while the stores on this device may change.
  for (const storeId of details.sharedGroups) {
    if (!mesh.syncEngine.storeIds().includes(storeId)) continue; // left a moment ago
    details.roles[storeId] = getRoleLabel(
      await getUserRole(storeId, userId, userContext, publicKey),
    );
    const lastSyncTime = syncLink?.statusOf(storeId).lastSyncedAt;
    const isPreferred = mesh.elections.isPartner(storeId, deviceId);
    // A store that has not been synchronised over this link gets no entry, and so its
    // `isPreferred` is not reported either.
    if (lastSyncTime) details.syncStatsByGroup[storeId] = { isPreferred, lastSyncTime };
  }
  return details;
}

/** The devices that the personal store has noted, and that are not connected. These can be forgotten. */
export async function getDisconnectedDevices(
  network: RunningNetwork,
): Promise<DisconnectedDevice[]> {
  const { userContext, connectionManager } = network;
  const devices: DisconnectedDevice[] = [];
  for await (const row of Devices(userContext.userDataContext).cursor()) {
    const { deviceId, userId, trustLevel, firstSeen, lastSeen } = row;
    const isThisDevice = deviceId === connectionManager.localDevice.deviceId;
    if (isThisDevice || connectionManager.getLink(deviceId)) continue;
    const { userName } = await describeUser(network, userId);
    // An empty name counts as none here, which `??` would not do.
    const name = row.name || row.reportedName;
    devices.push({ deviceId, userId, userName, trustLevel, name, firstSeen, lastSeen });
  }
  return devices;
}

async function summarize(network: RunningNetwork, link: DeviceLink): Promise<ConnectionSummary> {
  const { deviceId, device, connection, latencyMs, errorRate } = link;
  const { userName, trustLevel } = await describeUser(network, device.userId);
  // Without statistics the empty object leaves all four values undefined, rather than 0.
  const { sendRateMBps, receiveRateMBps, bytesSent, bytesReceived } = connection.getStats() ?? {};
  const { connectionAddress } = connection;
  return {
    deviceId,
    deviceName: await deviceNameOf(network, deviceId),
    userId: device.userId,
    userName: userName ?? device.userName,
    connectionState: link.isOpen ? 'connected' : 'closing',
    pathType: link.hasPathAsGoodAs('wrtc') ? 'direct' : 'indirect',
    userTrustLevel: trustLevel,
    deviceTrustLevel: connection.trustLevel,
    isServer: !link.isDialledByUs,
    // The listener goes by a socket's id in the handshake, which would tell a person nothing.
    connectionAddress: connectionAddress?.includes('://') ? connectionAddress : undefined,
    sharedGroups: [...link.sharedStoreIds],
    latencyMs,
    errorRate,
    sendRateMBps,
    receiveRateMBps,
    bytesSent,
    bytesReceived,
  };
}

function reportToNetworkInfo({
  stores,
  load,
  connectionSlotsAvailable,
}: NetworkReport): RemoteNetworkInfo {
  // Several stores can name the same device, so the ids are merged first: stores listing a, b and
  // b, c give three connections, not four.
  const connectedIds = new Set(stores.flatMap((store) => store.connectedDeviceIds));
  return {
    ...load,
    connectionSlotsAvailable,
    connections: [...connectedIds].map((deviceId) => ({ deviceId })),
    preferredDeviceIds: [...new Set(stores.flatMap((store) => store.preferredDeviceIds))],
  };
}
