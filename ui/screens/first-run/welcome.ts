import { getUserContext } from '../../../sdk/context/current';
import { Devices, thisDeviceId } from '../../../sdk/data/devices/devices';
import {
  hasShownWelcomeModal,
  persistOrvelServicesRegistration,
} from '../../../sdk/data/settings/app-settings';
import { cutDisplayName, getMe, Users } from '../../../sdk/data/users/users';
import { NO_SERVICE_MESSAGE } from '../../../sdk/services/origin';
import { TrustLevel } from '../../../sdk/system/levels';
import { errorMessage } from '../../../sdk/util/errors';
import { identityContract } from '../../clients/identity';

export interface Names {
  displayName: string;
  deviceName: string;
}

export async function readDeviceName(deviceId: string): Promise<string | undefined> {
  const { userDataContext } = await getUserContext();
  const name = (await Devices(userDataContext).get(deviceId))?.name;
  return name && cutDisplayName(name);
}

/** Stores the user's name and the device's. An empty one leaves what is stored as it is. */
export async function saveNames({ displayName, deviceName }: Names): Promise<void> {
  if (displayName.trim()) await saveDisplayName(displayName.trim());
  const deviceId = thisDeviceId();
  if (deviceId && deviceName.trim()) await saveDeviceName(deviceId, deviceName.trim());
}

/** Ends the welcome for good on this device, whether or not the cloud service answers. */
export async function finishWelcome(): Promise<void> {
  try {
    const { token } = await identityContract.tools.registerWithOrvelServices();
    await persistOrvelServicesRegistration(token);
  } catch (error) {
    const isWithoutService = errorMessage(error).includes(NO_SERVICE_MESSAGE); // a choice, no failure
    if (!isWithoutService) {
      console.warn('Orvel services registration after welcome modal:', error);
    }
  }
  hasShownWelcomeModal(true);
}

async function saveDisplayName(name: string): Promise<void> {
  const { userDataContext } = await getUserContext();
  // Read anew: while the dialog stood open, another device's row may have arrived.
  await Users(userDataContext).signAndSave({ ...(await getMe()), name }, { saveAsSnapshot: true });
}

async function saveDeviceName(deviceId: string, name: string): Promise<void> {
  const { userId, userDataContext } = await getUserContext();
  const devices = Devices(userDataContext);
  const now = new Date();
  const device = (await devices.get(deviceId)) ?? {
    deviceId,
    userId,
    firstSeen: now,
    lastSeen: now,
    trustLevel: TrustLevel.NewDevice,
  };
  await devices.save({ ...device, name });
}
