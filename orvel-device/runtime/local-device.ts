import { hostname } from 'node:os';
import type { UserContext } from '../../sdk/context/user-context';
import type { KeySet } from '../../sdk/crypto/keys';
import { Devices } from '../../sdk/data/devices/devices';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { Users } from '../../sdk/data/users/users';
import { Device } from '../../sdk/device-links/device';
import { UNASKED } from '../../sdk/orm/unasked';
import { isid, newDeviceId } from '../../sdk/util/ids';

/** This device as others will see it. The first start gives it its id. */
export async function openLocalDevice(userContext: UserContext, keys: KeySet): Promise<Device> {
  const device = new Device(userContext.userId, await ensureDeviceId(userContext), keys);
  await readNames(userContext, device);
  return device;
}

/**
 * For when another machine goes by the same id. What others have read under the earlier one is no
 * measure for this device's log: under the new one they read it from the start.
 */
export async function takeDeviceId(
  userContext: UserContext,
  device: Device,
  deviceId: string,
): Promise<void> {
  const devices = Devices(userContext.userDataContext);
  const earlierId = device.deviceId;
  // First of all: after a crash from here on, the device goes by the new id, and nothing is missing.
  await storeDeviceId(userContext, deviceId);
  device.changeDeviceId(deviceId);
  const earlier = await devices.get(earlierId);
  if (!earlier) return;
  const { ownerSignature, reachability, ...described } = earlier;
  await devices.save({ ...described, deviceId }, UNASKED);
  await devices.delete(earlierId, UNASKED);
}

/** Keeps the names that it announces up to date. Answers the function that stops this. */
export function followNames(userContext: UserContext, device: Device): () => void {
  const personal = userContext.userDataContext;
  const refresh = () => readNames(userContext, device);
  const subscriptions = [
    Users(personal).dataChanged.subscribe(async ({ dataObject }) => {
      if (dataObject.userId === device.userId) await refresh();
    }),
    Devices(personal).dataChanged.subscribe(async ({ op, source, dataObject: row }) => {
      if (row.deviceId !== device.deviceId) return;
      const { deviceName: name } = device;
      // Nobody else names this device, but whichever forgets it takes the name along.
      const isNameTaken = source === 'remote' && (op === 'delete' || !row.name);
      if (isNameTaken && name && name !== hostname()) {
        await Devices(personal).save({ ...row, name }, { restoreIfDeleted: true, ...UNASKED });
      }
      await refresh();
    }),
  ];
  return () => {
    for (const subscription of subscriptions) subscription.unsubscribe();
  };
}

async function ensureDeviceId(userContext: UserContext): Promise<string> {
  const { userId, deviceId } = userContext;
  const known = deviceId();
  if (known) return known;
  const configured = process.env.DEVICE_ID;
  const id = configured && isid(configured) ? configured : newDeviceId(userId);
  await storeDeviceId(userContext, id);
  return id;
}

async function storeDeviceId({ deviceId, userDataContext }: UserContext, id: string) {
  deviceId(id);
  await waitForVariableWrites();
  // A variable never stores its default, and `DEVICE_ID` is this one's: the id must outlive it.
  const variables = PersistentVars(userDataContext);
  if ((await variables.getPersistentVarValue('thisDeviceId')) !== id) {
    const value = { value: id };
    await variables.save(
      { persistentVarId: '', name: 'thisDeviceId', scope: 'device', value },
      UNASKED,
    );
  }
}

async function readNames({ userDataContext }: UserContext, device: Device): Promise<void> {
  const [user, row] = await Promise.all([
    Users(userDataContext).get(device.userId),
    Devices(userDataContext).get(device.deviceId),
  ]);
  device.setDisplayInfo({ userName: user?.name, deviceName: row?.name || hostname() });
}
