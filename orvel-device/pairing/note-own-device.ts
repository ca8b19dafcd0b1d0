/*
 * Saves a row for another of the user's devices, so that it is known before its own record
 * arrives.
 */
import type { DataContext } from '../../sdk/context/data-context';
import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import {
  type DeviceReachability,
  Devices,
  isDeviceReachabilitySigned,
} from '../../sdk/data/devices/devices';
import { AS_FIRST_NOTE } from '../../sdk/orm/unasked';
import { TrustLevel } from '../../sdk/system/levels';

/** Notes another device of the user, which the network then dials. Its own row replaces this weak one. */
export async function noteOwnDevice(
  personal: DataContext,
  { deviceId, userId, publicKey, deviceName }: Omit<DeviceInfo, 'publicBoxKey'>,
  reachability?: DeviceReachability,
): Promise<void> {
  const devices = Devices(personal);
  const now = new Date();
  // A row that exists already keeps its name, dates and trust level; the defaults serve only a
  // device not yet noted.
  const row = (await devices.get(deviceId)) ?? {
    deviceId,
    userId,
    firstSeen: now,
    lastSeen: now,
    reportedName: deviceName,
    trustLevel: TrustLevel.NewDevice,
  };
  // Reachability that is missing or not signed with this key is left out, and an existing row then
  // keeps what it had.
  const isSigned = isDeviceReachabilitySigned({ deviceId, reachability }, publicKey);
  await devices.save(isSigned ? { ...row, reachability } : row, AS_FIRST_NOTE);
}
