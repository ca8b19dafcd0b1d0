/*
 * Shows the signed-in user's devices as a list, as the detail of one device, or as the pairing
 * screen. The stored devices come from a live query that reloads when the table reports a change,
 * while the connections are polled from the network contract. The two are joined by device id into
 * entries, which both the list and the detail take. Pairing uses no entries, yet it too waits
 * until the devices have loaded.
 */
import type { UserContext } from '../../../sdk/context/user-context';
import { type DeviceRow as Device, Devices, thisDeviceId } from '../../../sdk/data/devices/devices';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { useObservable } from '../../base/hooks/use-observable';
import { networkDiagnosticsContract } from '../../clients/network';
import { BackLink } from '../../components/back-link';
import { ErrorAlert } from '../../components/error-alert';
import { LoadingIndicator } from '../../components/loading-indicator';
import { mainContentPath } from '../../navigation/main-content-path';
import { IDENTITY_DEVICES_PATH } from '../../navigation/routes/identity-routes';
import { POLL_MS, usePolled } from '../network/use-polled';
import { SourceDevicePairing } from '../pairing/source-pairing';
import { DeviceDetail } from './device-detail';
import { DeviceList } from './device-list';

export interface DevicesSectionProps {
  mode?: 'list' | 'detail' | 'pair';
  deviceId?: string;
}

/** The installations that are signed in to this account. */
export function DevicesSection({ mode = 'list', deviceId }: DevicesSectionProps) {
  const { value: devices, error } = useLiveQuery({
    read: readOwnDevices,
    watch: ({ userDataContext }, reload) => [
      Devices(userDataContext).dataChanged.subscribe(reload),
    ],
  });
  const [ownId] = useObservable(thisDeviceId);
  const { value: connections, isMissing } = usePolled(
    async () => (await networkDiagnosticsContract.tools.getConnections()).connections,
    'Error loading connections:',
    POLL_MS,
  );
  // An empty array is truthy and goes on to the list, so only devices that have not loaded stop
  // here. Once there are devices, an error of the query is no longer shown.
  if (!devices) return error ? <ErrorAlert text={error.message} /> : <LoadingIndicator />;

  // A device without a matching connection stays in the list with an undefined one, so the devices
  // can show before the first poll has answered.
  const entries = devices.map((device) => ({
    device,
    connection: isMissing
      ? undefined
      : connections?.find((each) => each.deviceId === device.deviceId),
    isThisDevice: device.deviceId === ownId,
  }));
  if (mode === 'list') return <DeviceList entries={entries} />;

  const backLink = <BackLink route={IDENTITY_DEVICES_PATH} label="Back to devices" />;
  if (mode === 'pair') {
    return (
      <div className="mx-auto" style={{ maxWidth: 720 }}>
        {backLink}
        <SourceDevicePairing onClose={() => mainContentPath(IDENTITY_DEVICES_PATH)} />
      </div>
    );
  }
  // Only the detail is left by now. An id that is absent or not among the user's own devices finds
  // no entry and leads to the notice below.
  const entry = entries.find(({ device }) => device.deviceId === deviceId);
  return (
    <>
      {backLink}
      {entry ? (
        <DeviceDetail key={deviceId} {...entry} />
      ) : (
        <p className="text-body-secondary">That device is not on this account.</p>
      )}
    </>
  );
}

/** One person's devices. The table also holds every device of other people that this one has met. */
export function devicesForUser(devices: readonly Device[], userId: string): Device[] {
  return devices.filter((device) => device.userId === userId);
}

async function readOwnDevices({ userDataContext, userId }: UserContext): Promise<Device[]> {
  return devicesForUser(await Devices(userDataContext).list(), userId);
}
