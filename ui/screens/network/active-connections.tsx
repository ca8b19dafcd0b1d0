/*
 * Lists the connected devices in a table, one row per connection. The fixed columns are built once
 * at module level, while the actions column is built during rendering because its buttons call the
 * callbacks from the props. The component holds no state: a click passes the row's `deviceId` to
 * the parent, which decides what follows.
 */
import type { ConnectionSummary } from '../../../sdk/contracts/system/network-shape';
import { ActionButton } from '../../components/action-button';
import { Badge } from '../../components/badge';
import type { Column } from '../../components/column-table';
import { Muted } from '../../components/muted';
import { TableCard } from '../../components/table-card';
import { formatRate, formatTraffic } from './formats';
import { ErrorRateBadge, LatencyBadge, NamedId, Trust } from './parts';

export interface ActiveConnectionsProps {
  connections: readonly ConnectionSummary[];
  onSelect(deviceId: string): void;
  /**
   * The result is handed back to the button's click handler, so a promise returned here reaches
   * `ActionButton`.
   */
  onDisconnect(deviceId: string): unknown;
}

/**
 * These cells depend on the row alone, which is why they can live outside the component. A column
 * that needs props belongs beside `actions` instead.
 */
const COLUMNS: Column<ConnectionSummary>[] = [
  { title: 'User', cell: ({ userName, userId }) => <NamedId name={userName} id={userId} /> },
  { title: 'User Trust', cell: ({ userTrustLevel }) => <Trust level={userTrustLevel} /> },
  { title: 'Device Trust', cell: ({ deviceTrustLevel }) => <Trust level={deviceTrustLevel} /> },
  {
    title: 'Device',
    cell: ({ deviceName, deviceId }) => <NamedId name={deviceName} id={deviceId} />,
  },
  {
    title: 'Handshake',
    cell: ({ isServer }) => <Badge>{isServer ? 'Receiver' : 'Initiator'}</Badge>,
  },
  {
    title: 'Connection Address',
    cell: ({ connectionAddress }) => (
      <div className="small text-body-secondary text-break">{connectionAddress || '-'}</div>
    ),
  },
  { title: 'Shared Groups', cell: ({ sharedGroups }) => sharedGroups.length },
  { title: 'Latency', cell: ({ latencyMs }) => <LatencyBadge latencyMs={latencyMs} /> },
  { title: 'Error Rate', cell: ({ errorRate }) => <ErrorRateBadge errorRate={errorRate} /> },
  {
    title: 'Throughput',
    // Current rates stand above the running totals, sent before received in both lines. A send
    // rate of 0.05 reads `51.2 KB/s` (0.05 × 1024), and 1536 bytes sent read `1.5 KB`.
    cell: ({ sendRateMBps, receiveRateMBps, bytesSent, bytesReceived }) => (
      <div className="small text-nowrap">
        ↑{formatRate(sendRateMBps)} / ↓{formatRate(receiveRateMBps)}
        <Muted>
          {formatTraffic(bytesSent)} / {formatTraffic(bytesReceived)}
        </Muted>
      </div>
    ),
  },
];

/**
 * Rows are keyed by `deviceId`, so `connections` must not hold the same device twice.
 */
export function ActiveConnections({ connections, onSelect, onDisconnect }: ActiveConnectionsProps) {
  const actions: Column<ConnectionSummary> = {
    title: 'Actions',
    cell: ({ deviceId }) => (
      <div className="d-flex gap-1">
        <ActionButton
          label="View Details"
          icon="bi-info-circle"
          isIconOnly
          onClick={() => onSelect(deviceId)}
        />
        <ActionButton
          label="Disconnect"
          icon="bi-x-lg"
          look="btn-outline-danger"
          isIconOnly
          onClick={() => onDisconnect(deviceId)}
        />
      </div>
    ),
  };
  return (
    <TableCard
      title="Active Connections"
      emptyText="No active connections"
      columns={[...COLUMNS, actions]}
      rows={connections}
      keyOf={({ deviceId }) => deviceId}
    />
  );
}
