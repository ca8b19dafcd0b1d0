/*
 * Shows what is known about one connected device and polls for it while the dialog is open. The
 * polled value feeds the cards for connection, throughput, shared groups and the remote network,
 * and decides which of them appear. The panels for remote logs and app updates get the device's id
 * and are shown only if the device lets its logs be read. Disconnecting from here tells the parent
 * first and then closes the dialog.
 */
import type {
  DeviceDetails,
  RemoteNetworkInfo,
} from '../../../../sdk/contracts/system/network-shape';
import { networkDiagnosticsContract } from '../../../clients/network';
import { ActionButton } from '../../../components/action-button';
import { Badge } from '../../../components/badge';
import { Card } from '../../../components/card';
import { type Column, ColumnTable } from '../../../components/column-table';
import { StatusAlert } from '../../../components/status-alert';
import { TermList } from '../../../components/term-list';
import { RemoteAppUpdatePanel } from '../../app-updates/remote-app-update-panel';
import { formatRate, formatTime, formatTraffic } from '../formats';
import { disconnectDevice } from '../network-actions';
import { Id, IdList, Trust } from '../parts';
import { POLL_MS, usePolled } from '../use-polled';
import { DetailsModal } from './details-modal';
import { RemoteLogsPanel } from './remote-logs-panel';

export interface DeviceDetailsModalProps {
  deviceId: string;
  onClose(): void;
  /** Called after a disconnect, before `onClose`. */
  onDisconnect?(): unknown;
}

/**
 * The key makes React mount a new inner modal when `deviceId` changes. Without it, the details of
 * the former device, and any logs loaded in the panel below, could stay on screen under the new
 * id.
 */
export function DeviceDetailsModal(props: DeviceDetailsModalProps) {
  return <ModalOfOneDevice key={props.deviceId} {...props} />;
}

/**
 * Thanks to the key set above, one instance sees a single `deviceId` for its whole life, so the
 * polling function never has to switch devices.
 */
function ModalOfOneDevice({ deviceId, onClose, onDisconnect }: DeviceDetailsModalProps) {
  const {
    value: device,
    isLoading,
    isMissing,
  } = usePolled(
    async () => (await networkDiagnosticsContract.tools.getDeviceDetails({ deviceId })).device,
    'Error loading device details:',
    POLL_MS,
  );

  // A falsy answer from `disconnectDevice` leaves the dialog open and calls neither callback.
  // After a truthy one `onDisconnect` is called but not awaited, so the dialog closes without
  // waiting for whatever the parent starts there.
  async function disconnect(): Promise<void> {
    if (!(await disconnectDevice(deviceId))) return;
    onDisconnect?.();
    onClose();
  }

  // The user's id goes under the title only when the name is the title. With the name "Ann" the
  // heading is "Ann" with the id below it; with an empty name the id itself becomes the heading
  // and is not repeated. The Disconnect button needs a loaded device, so it is absent during the
  // first load and when nothing was found.
  return (
    <DetailsModal
      title={device?.userName || device?.userId || 'Device Details'}
      id={device?.userName && device.userId}
      actions={
        device && <ActionButton label="Disconnect" look="btn-outline-danger" onClick={disconnect} />
      }
      isLoading={isLoading}
      onClose={onClose}
    >
      {isMissing && (
        <StatusAlert tone="warning">Device not found or connection has been closed.</StatusAlert>
      )}
      {device && (
        <>
          <ConnectionInformation {...device} />
          <Throughput {...device} />
          {device.canReadRemoteLogs && (
            <>
              <RemoteLogsPanel deviceId={deviceId} />
              <RemoteAppUpdatePanel deviceId={deviceId} deviceName={device.deviceName} />
            </>
          )}
          {device.sharedGroups.length > 0 && <SharedGroups {...device} />}
          {device.networkInfo && <RemoteNetwork {...device.networkInfo} />}
        </>
      )}
    </DetailsModal>
  );
}

/**
 * `throughDeviceIds` may be absent and then counts as an empty list, which makes the path entry
 * `false`. With the ids `a` and `b` it reads `a → b`, in the order of the list. An empty device
 * name is turned into `undefined`, so it is treated like a missing one.
 */
function ConnectionInformation(device: DeviceDetails) {
  const { deviceName, pathType, throughDeviceIds = [] } = device;
  return (
    <Card title="Connection Information" bodyClassName="pb-0">
      <TermList
        valuesByTerm={{
          'Device Name:': deviceName || undefined,
          'Device ID:': <Id id={device.deviceId} />,
          'Connection State:': <Badge tone="success">{device.connectionState}</Badge>,
          'User Trust:': <Trust level={device.userTrustLevel} />,
          'Device Trust:': <Trust level={device.deviceTrustLevel} />,
          'Path Type:': <Badge tone={pathType === 'direct' ? 'success' : 'info'}>{pathType}</Badge>,
          'Path:': throughDeviceIds.length > 0 && <Id id={throughDeviceIds.join(' → ')} />,
        }}
      />
    </Card>
  );
}

/**
 * Rates are in megabytes per second and totals in bytes, so each pair needs its own formatter.
 */
function Throughput({ sendRateMBps, receiveRateMBps, bytesSent, bytesReceived }: DeviceDetails) {
  return (
    <Card title="Throughput" bodyClassName="pb-0">
      <TermList
        valuesByTerm={{
          'Send Rate:': `↑ ${formatRate(sendRateMBps)}`,
          'Receive Rate:': `↓ ${formatRate(receiveRateMBps)}`,
          'Total Sent:': formatTraffic(bytesSent),
          'Total Received:': formatTraffic(bytesReceived),
        }}
      />
    </Card>
  );
}

/**
 * The rows are the group ids themselves. Role and sync state are looked up by that id in two
 * separate maps, either of which may lack an entry. `String` returns the id unchanged as the row
 * key, so ids must not repeat.
 */
function SharedGroups({ sharedGroups, roles, syncStatsByGroup }: DeviceDetails) {
  const title = `Shared Groups (${sharedGroups.length})`;
  const columns: Column<string>[] = [
    { title: 'Group ID', cell: (groupId) => <Id id={groupId} /> },
    { title: 'Role', cell: (groupId) => roles[groupId] ?? 'N/A' },
    {
      title: 'Sync Status',
      cell(groupId) {
        // A group without stats shows a dash, which differs from one that has stats but a sync
        // time of 0: `formatTime` turns that into `Never`.
        const stats = syncStatsByGroup[groupId];
        if (!stats) return '-';
        return (
          <>
            {stats.isPreferred && <Badge>Preferred</Badge>} {formatTime(stats.lastSyncTime)}
          </>
        );
      },
    },
  ];
  return (
    <Card title={title} bodyClassName="py-2">
      <ColumnTable label={title} columns={columns} rows={sharedGroups} keyOf={String} />
    </Card>
  );
}

/**
 * The percentages are compared with `undefined` because 0 is a real reading: 0 shows as `0.0%` and
 * 12.34 as `12.3%`. A plain truthiness test would drop an idle CPU. The table of remote
 * connections appears only if there are some, though their total is listed even at 0.
 */
function RemoteNetwork(info: RemoteNetworkInfo) {
  const { cpuPercent, memPercent, connections, preferredDeviceIds } = info;
  return (
    <Card title="Remote Device Network Info">
      <TermList
        valuesByTerm={{
          'CPU Usage:': cpuPercent !== undefined && `${cpuPercent.toFixed(1)}%`,
          'Memory Usage:': memPercent !== undefined && `${memPercent.toFixed(1)}%`,
          'Connection Slots:': info.connectionSlotsAvailable,
          'Total Connections:': connections.length,
          'Preferred Devices:': preferredDeviceIds.length > 0 && (
            <IdList ids={preferredDeviceIds} />
          ),
        }}
      />
      {connections.length > 0 && (
        <div>
          <div className="small text-body-secondary">
            Remote Connections ({connections.length}):
          </div>
          <ColumnTable
            label="Remote Connections"
            columns={[{ title: 'Device ID', cell: ({ deviceId }) => <Id id={deviceId} /> }]}
            rows={connections}
            keyOf={({ deviceId }) => deviceId}
          />
        </div>
      )}
    </Card>
  );
}
