import type { DataContext } from '../../sdk/context/data-context';
import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import {
  type DeviceReachability,
  Devices,
  isDeviceReachabilitySigned,
} from '../../sdk/data/devices/devices';
import { AS_FIRST_NOTE } from '../../sdk/orm/unasked';
import { TrustLevel } from '../../sdk/system/levels';

/**
 * Lets this device know another one of its user, which the network then dials like any other. The row
 * is weak, so that device's own takes its place with the first synchronisation.
 */
export async function noteOwnDevice(
  personal: DataContext,
  { deviceId, userId, publicKey, deviceName }: Omit<DeviceInfo, 'publicBoxKey'>,
  reachability?: DeviceReachability,
): Promise<void> {
  const devices = Devices(personal);
  const now = new Date();
  const row = (await devices.get(deviceId)) ?? {
    deviceId,
    userId,
    firstSeen: now,
    lastSeen: now,
    reportedName: deviceName,
    trustLevel: TrustLevel.NewDevice,
  };
  const isSigned = isDeviceReachabilitySigned({ deviceId, reachability }, publicKey);
  await devices.save(isSigned ? { ...row, reachability } : row, AS_FIRST_NOTE);
}
