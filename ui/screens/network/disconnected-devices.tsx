/*
 * Lists known devices that are not connected, the most recently seen first, with buttons to
 * connect to or forget each of them. The component keeps no state of its own: the parent supplies
 * the devices, says which are being connected and carries out both actions by `deviceId`.
 */
import type { DisconnectedDevice } from '../../../sdk/contracts/system/network-shape';
import { ActionButton } from '../../components/action-button';
import type { Column } from '../../components/column-table';
import { TableCard } from '../../components/table-card';
import { formatTime } from './formats';
import { Id, NamedId, Trust } from './parts';

export interface DisconnectedDevicesProps {
  devices: readonly DisconnectedDevice[];
  /**
   * Asked for each row during rendering, so the parent must render again when the answer changes,
   * or the button keeps its old label and busy state.
   */
  isConnecting(deviceId: string): boolean;
  onConnect(deviceId: string): unknown;
  onForget(deviceId: string): unknown;
}

const COLUMNS: Column<DisconnectedDevice>[] = [
  { title: 'User', cell: ({ userName, userId }) => <NamedId name={userName} id={userId} /> },
  { title: 'Trust Level', cell: ({ trustLevel }) => <Trust level={trustLevel} /> },
  { title: 'Device ID', cell: ({ deviceId }) => <Id id={deviceId} /> },
  { title: 'Device Name', cell: ({ name }) => name || '-' },
  { title: 'First Seen', cell: ({ firstSeen }) => formatTime(firstSeen) },
  { title: 'Last Seen', cell: ({ lastSeen }) => formatTime(lastSeen) },
];

export function DisconnectedDevices(props: DisconnectedDevicesProps) {
  const { devices, isConnecting, onConnect, onForget } = props;
  // Built inside the component because the cells need the callbacks and the connecting state from
  // the props, unlike the fixed columns above.
  const actions: Column<DisconnectedDevice> = {
    title: 'Actions',
    cell: ({ deviceId }) => (
      <div className="d-flex gap-1">
        <ActionButton
          label={isConnecting(deviceId) ? 'Connecting...' : 'Connect'}
          icon="bi-plug"
          title="Connect to device"
          isBusy={isConnecting(deviceId)}
          onClick={() => onConnect(deviceId)}
        />
        <ActionButton
          label="Forget this device"
          icon="bi-trash"
          look="btn-outline-danger"
          isIconOnly
          onClick={() => onForget(deviceId)}
        />
      </div>
    ),
  };
  // `sort` works in place, so the list is copied first to leave the parent's array untouched.
  // Subtracting a's time from b's puts the later date on top.
  return (
    <TableCard
      title="Disconnected Devices"
      emptyText="No known disconnected devices"
      columns={[...COLUMNS, actions]}
      rows={[...devices].sort((a, b) => b.lastSeen.getTime() - a.lastSeen.getTime())}
      keyOf={({ deviceId }) => deviceId}
    />
  );
}
