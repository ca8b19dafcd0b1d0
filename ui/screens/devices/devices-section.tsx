import { useEffect, useState } from 'react';
import type { UserContext } from '../../../sdk/context/user-context';
import type { ConnectionSummary } from '../../../sdk/contracts/system/network-shape';
import { type DeviceRow as Device, Devices, thisDeviceId } from '../../../sdk/data/devices/devices';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { useObservable } from '../../base/hooks/use-observable';
import { networkDiagnosticsContract } from '../../clients/network';
import { BackLink } from '../../components/back-link';
import { ErrorAlert } from '../../components/error-alert';
import { LoadingIndicator } from '../../components/loading-indicator';
import { mainContentPath } from '../../navigation/main-content-path';
import { IDENTITY_DEVICES_PATH } from '../../navigation/routes/identity-routes';
import { SourceDevicePairing } from '../pairing/source-pairing';
import { DeviceDetail } from './device-detail';
import { DeviceList } from './device-list';

export interface DevicesSectionProps {
  mode?: 'list' | 'detail' | 'pair';
  deviceId?: string;
}

const POLL_MS = 5000;

/** The installations that are signed in to this account. */
export function DevicesSection({ mode = 'list', deviceId }: DevicesSectionProps) {
  const { value: devices, error } = useLiveQuery({
    read: readOwnDevices,
    watch: ({ userDataContext }, reload) => [
      Devices(userDataContext).dataChanged.subscribe(reload),
    ],
  });
  const [ownId] = useObservable(thisDeviceId);
  const connections = useConnections(devices?.length);
  if (!devices) return error ? <ErrorAlert text={error.message} /> : <LoadingIndicator />;

  const entries = devices.map((device) => ({
    device,
    connection: connections.find((each) => each.deviceId === device.deviceId),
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

/** The table also holds every device of other people that this one has met. */
export function devicesForUser(devices: readonly Device[], userId: string): Device[] {
  return devices.filter((device) => device.userId === userId);
}

async function readOwnDevices({ userDataContext, userId }: UserContext): Promise<Device[]> {
  return devicesForUser(await Devices(userDataContext).list(), userId);
}

/** Asks at once when a device is added, which would else read "Offline" until the next poll. */
function useConnections(deviceCount: number | undefined): ConnectionSummary[] {
  const [connections, setConnections] = useState<ConnectionSummary[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the count only restarts the poll
  useEffect(() => {
    async function poll(): Promise<void> {
      const answer = await networkDiagnosticsContract.tools.getConnections().catch(() => undefined);
      setConnections(answer?.connections ?? []);
    }
    void poll();
    const timer = setInterval(() => void poll(), POLL_MS);
    return () => clearInterval(timer);
  }, [deviceCount]);
  return connections;
}
