/*
 * Publishes how this device can be reached, as a row in a store's device table that its owner has
 * signed. The reach is gathered from the protocol managers first, then compared with the stored
 * row, and signing and saving follow only if the claim is missing or out of date.
 */
import type { DataContext } from '../../sdk/context/data-context';
import {
  DEVICE_REACHABILITY_MAX_ADDRESSES,
  DEVICE_REACHABILITY_MAX_PROTOCOLS,
  type DeviceReachability,
  type DeviceRow,
  Devices,
  deviceOwnerStatement,
  deviceReachabilityStatement,
  isDeviceOwnerSigned,
  isDeviceReachabilitySigned,
} from '../../sdk/data/devices/devices';
import type { Device } from '../../sdk/device-links/device';
import { UNASKED } from '../../sdk/orm/unasked';
import { TrustLevel } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';
import { computerName } from './computer-name';
import type { ProtocolManager } from './protocol-manager';

export type Reach = Pick<DeviceReachability, 'addresses' | 'protocols'>;

export function reachOf(managers: readonly ProtocolManager[]): Reach {
  const addresses = managers.flatMap((manager) => manager.getAdvertisedAddresses?.() ?? []);
  const protocols = managers.map((manager) => manager.protocolName);
  // Duplicates go before the cut, so they use up none of the limit. Beyond it, the earlier
  // managers' entries stay.
  return {
    addresses: [...new Set(addresses)].slice(0, DEVICE_REACHABILITY_MAX_ADDRESSES),
    protocols: [...new Set(protocols)].slice(0, DEVICE_REACHABILITY_MAX_PROTOCOLS),
  };
}

/** Claims this device in a store and says how to dial it: provisionally only where the claim is missing. */
export async function publishReachability(
  store: DataContext,
  device: Device,
  reach: Reach,
  { isProvisional = false } = {},
) {
  const { deviceId, userId, publicKey } = device;
  const stored = await Devices(store).get(deviceId);
  const isClaimed = stored && isDeviceOwnerSigned(stored, publicKey);
  // A group reads no name that the user has not chosen: a computer's own often has theirs in it.
  const isGroup = store.dataContextId !== userId;
  const reportedName = device.deviceName ?? (isGroup ? undefined : computerName());
  const isRenamed = isGroup && stored?.reportedName !== reportedName;
  // A provisional call leaves any row alone that this key has signed, even if its reach differs.
  // In the user's own store a new name alone causes no write.
  if (isClaimed && (isProvisional || (!isRenamed && saysTheSame(stored, reach, publicKey)))) return;

  // With 5000 stored and a clock at 4000, `updatedAt` becomes 5001, while `lastSeen` takes the
  // clock's 4000.
  const now = new Date();
  // The newest wins everywhere, even when the clock has been set back since.
  const updatedAt = Math.max(now.getTime(), (stored?.reachability?.updatedAt ?? 0) + 1);
  const sign = (statement: object) => device.signObjectWithSecretKey(statement).signature;
  const signature = sign(deviceReachabilityStatement(deviceId, { ...reach, updatedAt }));
  // The order matters: `firstSeen` and `trustLevel` are defaults that a stored row overrides,
  // while the fields after the spread replace what was stored.
  const row: DeviceRow = {
    firstSeen: now,
    trustLevel: TrustLevel.NewDevice,
    ...stored,
    deviceId,
    userId,
    lastSeen: now,
    reportedName,
    ownerSignature: sign(deviceOwnerStatement(device)),
    reachability: { ...reach, updatedAt, signature },
  };
  await Devices(store).save(row, { ...UNASKED, restoreIfDeleted: true });
}

function saysTheSame(stored: DeviceRow, reach: Reach, publicKey: string): boolean {
  // Without a stored reachability both are undefined, which equals no reach, so the row is
  // written.
  const { addresses, protocols } = stored.reachability ?? {};
  return (
    deepEqual({ addresses, protocols }, reach) && isDeviceReachabilitySigned(stored, publicKey)
  );
}
