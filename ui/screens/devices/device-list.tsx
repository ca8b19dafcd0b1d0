/*
 * Lists the account's devices, each row a link to its own page, and offers pairing when there is
 * no device or only this one. An entry joins a stored device row to its live connection, if it has
 * one, and to a mark for the device in use. Presence and last sight are both derived from the
 * entry by small functions at the end, and the one for last sight is shared with the detail page.
 */
import type { ConnectionSummary } from '../../../sdk/contracts/system/network-shape';
import type { DeviceRow as Device } from '../../../sdk/data/devices/devices';
import { ageText } from '../../base/age-text';
import { QuietBadge } from '../../components/badge';
import { Icon } from '../../components/icon';
import { IDENTITY_DEVICES_PATH, IDENTITY_PAIR_PATH } from '../../navigation/routes/identity-routes';
import { PendingWorkLink } from '../invites/pending-work-link';

export interface DeviceEntry {
  device: Device;
  /**
   * Set while there is a link to the device. Its mere presence makes the device count as online.
   */
  connection?: ConnectionSummary;
  isThisDevice: boolean;
}

/**
 * The hint about a single device needs that device to be this one; a lone entry for another device
 * gets no hint.
 */
export function DeviceList({ entries }: { entries: readonly DeviceEntry[] }) {
  // `toSorted` copies, so the caller's array keeps its order. This device comes first: as `b` it
  // gives 1 - 0 = 1, which moves it ahead of `a`. Other pairs give 0 and go by name, where a
  // missing name counts as empty and so comes before the rest.
  const sorted = entries.toSorted(
    (a, b) =>
      Number(b.isThisDevice) - Number(a.isThisDevice) ||
      (a.device.name ?? '').localeCompare(b.device.name ?? ''),
  );
  return (
    <>
      <h2 className="h4 mb-0">My devices</h2>
      <p className="small text-body-secondary">
        Installations signed in to this account. Connection diagnostics stay in{' '}
        <a href="#network-viewer">Network Viewer</a>.
      </p>
      <PendingWorkLink type="device" />
      <div className="list-group">
        {sorted.map((entry) => (
          <DeviceRow key={entry.device.deviceId} {...entry} />
        ))}
      </div>
      {entries.length === 0 && (
        <div className="border rounded-3 p-4 text-center">
          <h3 className="h6 mb-3">No devices are registered yet</h3>
          <a className="btn btn-primary" href={`#${IDENTITY_PAIR_PATH}`}>
            Add a device
          </a>
        </div>
      )}
      {entries.length === 1 && entries[0]?.isThisDevice && (
        <p className="small text-body-secondary mt-3">
          This is your only device. Use <a href={`#${IDENTITY_PAIR_PATH}`}>Add device</a> to sign in
          somewhere else.
        </p>
      )}
    </>
  );
}

export function DeviceRow(entry: DeviceEntry) {
  const { device, connection, isThisDevice } = entry;
  // The badge and the time below the name rest on the same test, so a device shown as online also
  // reads as just seen.
  const isOnline = isHere(entry);
  // Undefined for a device that is not here and has no stored time, which the row words as "Never
  // seen".
  const lastSeen = lastSeenOf(entry);
  return (
    <a
      className="list-group-item list-group-item-action d-flex align-items-center gap-3"
      href={`#${IDENTITY_DEVICES_PATH}/${device.deviceId}`}
    >
      <Icon name={isThisDevice ? 'bi-laptop-fill' : 'bi-laptop'} className="fs-4" />
      <div className="flex-grow-1 overflow-hidden">
        <div className="d-flex flex-wrap align-items-center column-gap-2">
          <span className="fw-semibold text-body text-truncate">
            {device.name || device.reportedName || 'Unnamed device'}
          </span>
          {isThisDevice && <QuietBadge tone="primary">This device</QuietBadge>}
        </div>
        <div className="small text-body-secondary">
          {lastSeen ? `Seen ${ageText(lastSeen)}` : 'Never seen'}
        </div>
      </div>
      <div className="d-flex flex-column flex-sm-row align-items-end gap-1">
        <QuietBadge tone={isOnline ? 'success' : 'secondary'}>
          <Icon name={isOnline ? 'bi-wifi' : 'bi-wifi-off'} className="me-1" />
          {isOnline ? 'Online' : 'Offline'}
        </QuietBadge>
        {connection?.pathType && (
          <QuietBadge className="text-capitalize">{connection.pathType}</QuietBadge>
        )}
      </div>
    </a>
  );
}

/** Now, for this device and for connected ones: a row only has the time at which a link last opened or ended. */
export function lastSeenOf(entry: DeviceEntry): Date | undefined {
  // The clock is read on each call, so the time shown is that of the render and moves on only when
  // the component renders again.
  return isHere(entry) ? new Date() : entry.device.lastSeen;
}

/**
 * This device counts as here without any connection, as it has no link to itself. For others the
 * state within the connection is not looked at.
 */
function isHere({ connection, isThisDevice }: DeviceEntry): boolean {
  return isThisDevice || connection !== undefined;
}
