/*
 * Shows the synchronisation state of each group as a table row: its name, connected devices,
 * preferred devices, last sync and member count. The first four columns depend on the row alone
 * and are shared by all renders. The member column is built inside GroupSync because its button
 * needs onSelect, through which the group's id goes back to the parent.
 */
import { Fragment } from 'react';
import type { GroupSyncDevice, GroupSyncStatus } from '../../../sdk/contracts/system/network-shape';
import { countOf } from '../../../sdk/util/text';
import { ActionButton } from '../../components/action-button';
import { Badge } from '../../components/badge';
import type { Column } from '../../components/column-table';
import { Muted } from '../../components/muted';
import { TableCard } from '../../components/table-card';
import { formatTime } from './formats';
import { ErrorRateBadge, Id, IdList, LatencyBadge, NamedId } from './parts';

export interface GroupSyncProps {
  groups: readonly GroupSyncStatus[];
  onSelect(groupId: string): void;
}

/**
 * Kept outside the component since no cell here reads its props. GroupSync puts the member column
 * after these.
 */
const COLUMNS: Column<GroupSyncStatus>[] = [
  {
    title: 'Group Name',
    cell: ({ groupName, groupId }) => <NamedId name={<strong>{groupName}</strong>} id={groupId} />,
  },
  {
    title: 'Connected Devices',
    cell: ({ connectedDevices }) => <ConnectedDevices devices={connectedDevices} />,
  },
  {
    title: 'Preferred Devices',
    cell: ({ preferredDeviceIds }) => <PreferredDevices ids={preferredDeviceIds} />,
  },
  { title: 'Last Sync', cell: ({ lastSyncTimestamp }) => formatTime(lastSyncTimestamp) },
];

export function GroupSync({ groups, onSelect }: GroupSyncProps) {
  // The count doubles as the button that opens the group's details. It is made into a string for
  // the label, so a group with 0 members still shows a button reading 0.
  const members: Column<GroupSyncStatus> = {
    title: 'Total Members',
    cell: ({ groupId, totalMembers }) => (
      <ActionButton
        label={String(totalMembers)}
        icon="bi-people"
        title="View Group Details"
        onClick={() => onSelect(groupId)}
      />
    ),
  };
  return (
    <TableCard
      title="Group Sync Status"
      emptyText="No groups found"
      columns={[...COLUMNS, members]}
      rows={groups}
      keyOf={({ groupId }) => groupId}
    />
  );
}

/**
 * The badge counts all the devices given, closed ones included; those carry a red badge of their
 * own in the list. A rule stands between devices but not before the first. The error rate is a
 * fraction: 0.05 is shown as 5.0% errors.
 */
function ConnectedDevices({ devices }: { devices: readonly GroupSyncDevice[] }) {
  if (devices.length === 0) return <Muted>No connected devices</Muted>;
  return (
    <>
      <Badge tone="success">{countOf(devices.length, 'device')}</Badge>
      {devices.map(({ deviceId, closed, latencyMs, errorRate, timestampLastApplied }, index) => (
        <Fragment key={deviceId}>
          {index > 0 && <hr className="my-1" />}
          <div className="d-flex flex-wrap align-items-center gap-1 my-1">
            <Id id={deviceId} />
            {closed && <Badge tone="danger">Closed</Badge>}
            <LatencyBadge latencyMs={latencyMs} />
            <ErrorRateBadge errorRate={errorRate} suffix=" errors" />
            <Badge>Last: {formatTime(timestampLastApplied)}</Badge>
          </div>
        </Fragment>
      ))}
    </>
  );
}

/**
 * The ids are listed in the order given. IdList uses each id as its React key, so they must be
 * distinct within a group.
 */
function PreferredDevices({ ids }: { ids: readonly string[] }) {
  if (ids.length === 0) return <Muted>None</Muted>;
  return (
    <>
      <Badge>{ids.length} preferred</Badge>
      <IdList ids={ids} />
    </>
  );
}
