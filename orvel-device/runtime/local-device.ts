import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { UserContext } from '../../sdk/context/user-context';
import type { KeySet } from '../../sdk/crypto/keys';
import { Devices } from '../../sdk/data/devices/devices';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { Users } from '../../sdk/data/users/users';
import { Device } from '../../sdk/device-links/device';
import { UNASKED } from '../../sdk/orm/unasked';
import { idFromKey, isid, newDeviceId } from '../../sdk/util/ids';

const MACHINE_ID_PATH = '/etc/machine-id';
const PLACE_VARIABLE = 'thisDevicePlace';

/** This device as others will see it. The first start gives it its id. */
export async function openLocalDevice(userContext: UserContext, keys: KeySet): Promise<Device> {
  const device = new Device(userContext.userId, await ensureDeviceId(userContext), keys);
  await readNames(userContext, device);
  return device;
}

/** Keeps the names that it announces up to date. Answers the function that stops this. */
export function followNames(userContext: UserContext, device: Device): () => void {
  const personal = userContext.userDataContext;
  const refresh = () => readNames(userContext, device);
  const subscriptions = [
    Users(personal).dataChanged.subscribe(async ({ dataObject }) => {
      if (dataObject.userId === device.userId) await refresh();
    }),
    Devices(personal).dataChanged.subscribe(async ({ dataObject }) => {
      if (dataObject.deviceId === device.deviceId) await refresh();
    }),
  ];
  return () => {
    for (const subscription of subscriptions) subscription.unsubscribe();
  };
}

/**
 * Gives this device its id, and a copy of its home folder another one. People who move to a new machine may go on using the
 * old one too: under one id, the two would refuse each other, and others would take the one for the other.
 */
async function ensureDeviceId(userContext: UserContext): Promise<string> {
  const { userId, deviceId, userDataContext } = userContext;
  const place = installationPlace();
  const earlierPlace = await PersistentVars(userDataContext).getPersistentVarValue(PLACE_VARIABLE);
  const isCopy = earlierPlace !== undefined && earlierPlace !== place;
  const configured = process.env.DEVICE_ID;
  const firstId = configured && isid(configured) ? configured : newDeviceId(userId);
  const id = isCopy ? newDeviceId(userId) : deviceId() || firstId;
  deviceId(id);
  await waitForVariableWrites();
  // A variable never stores its default, and `DEVICE_ID` is this one's: the id must outlive it.
  await storeForDevice(userContext, 'thisDeviceId', id);
  await storeForDevice(userContext, PLACE_VARIABLE, place);
  return id;
}

/** Tells a copy from the original: another machine, or another home folder on this one. */
function installationPlace(): string {
  const machineId = existsSync(MACHINE_ID_PATH) ? readFileSync(MACHINE_ID_PATH, 'utf8') : '';
  return idFromKey(`${machineId} ${resolve(homedir())}`);
}

async function storeForDevice({ userDataContext }: UserContext, name: string, value: string) {
  const variables = PersistentVars(userDataContext);
  if ((await variables.getPersistentVarValue(name)) === value) return;
  const row = { persistentVarId: '', name, scope: 'device', value: { value } } as const;
  await variables.save(row, UNASKED);
}

async function readNames({ userDataContext }: UserContext, device: Device): Promise<void> {
  const [user, row] = await Promise.all([
    Users(userDataContext).get(device.userId),
    Devices(userDataContext).get(device.deviceId),
  ]);
  device.setDisplayInfo({ userName: user?.name, deviceName: row?.name });
}
