import type { DataContext } from '../../context/data-context';
import type { UserAddress } from '../../services/addresses';
import { authorityOf } from '../authority/authority';
import { Devices, isDeviceOwnerSigned } from './devices';

/** The member who has signed for a device in that group. Others may show its id, or note it under theirs. */
export async function findDeviceOwner(
  group: DataContext,
  deviceId: string,
): Promise<UserAddress | undefined> {
  const row = await Devices(group).get(deviceId);
  if (!row) return undefined;
  const { userId } = row;
  const publicKey = (await authorityOf(group)).keys.get(userId);
  return publicKey && isDeviceOwnerSigned(row, publicKey) ? { userId, publicKey } : undefined;
}
