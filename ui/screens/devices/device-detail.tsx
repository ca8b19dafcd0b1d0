/*
 * Shows the page of one device: its trust, connection and last sight, and what can be done with
 * it. This device can be renamed, which saves its row; another one can be forgotten through the
 * network tool or have its app updated remotely. Renaming and forgetting both run through
 * `useTool`, whose error is then shown on the page.
 */
import { useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import type { ConnectionSummary } from '../../../sdk/contracts/system/network-shape';
import { type DeviceRow as Device, Devices } from '../../../sdk/data/devices/devices';
import { DISPLAY_NAME_MAX_LENGTH } from '../../../sdk/data/users/users';
import { TrustLevel } from '../../../sdk/system/levels';
import { errorMessage } from '../../../sdk/util/errors';
import { useTool } from '../../base/hooks/use-tool';
import { ask } from '../../base/message-boxes';
import { networkControlContract } from '../../clients/network';
import { BusyForm } from '../../components/busy-form';
import { ErrorAlert } from '../../components/error-alert';
import { TermList } from '../../components/term-list';
import { mainContentPath } from '../../navigation/main-content-path';
import { IDENTITY_DEVICES_PATH } from '../../navigation/routes/identity-routes';
import { RemoteAppUpdatePanel } from '../app-updates/remote-app-update-panel';
import { type DeviceEntry, lastSeenOf } from './device-list';

export function DeviceDetail(entry: DeviceEntry) {
  // The entry is kept whole as well as taken apart, because `lastSeenOf` needs the connection and
  // the device together.
  const { device, connection, isThisDevice } = entry;
  const { deviceId, name } = device;
  // Only prepared here. The button starts it after the user has confirmed.
  const forgetting = useTool(() => forget(deviceId));
  return (
    <>
      <h2 className="h4 mb-3 text-break">{name || 'Unnamed device'}</h2>
      {isThisDevice && <ThisDeviceCard device={device} />}
      <TermList
        valuesByTerm={{
          Trust: trustLabel(device),
          Connection: isThisDevice ? 'Online' : connectionText(connection),
          'Last seen': lastSeenOf(entry)?.toLocaleString() ?? 'Unknown',
          'Device ID': <code className="text-body user-select-all">{deviceId}</code>,
        }}
      />
      <div className="d-flex flex-wrap gap-2 mb-3">
        <a className="btn orvel-apps-ghost" href="#network-viewer">
          Open Network Viewer
        </a>
        {!isThisDevice && (
          <button
            type="button"
            className="btn btn-outline-danger"
            onClick={async () => (await ask(`Forget ${name || deviceId}?`)) && forgetting.run()}
          >
            Forget
          </button>
        )}
      </div>
      <ErrorAlert text={forgetting.error?.message ?? ''} />
      {!isThisDevice && (
        <>
          <p className="small text-body-secondary">
            Forgetting a device does not end its access. Logging out on it does, and so does
            rotating your signing key under Identity → Account.
          </p>
          <RemoteAppUpdatePanel deviceId={deviceId} deviceName={name} />
        </>
      )}
    </>
  );
}

/** Forgets a device and leaves its page, whose component the row's deletion may have taken away by now. */
async function forget(deviceId: string): Promise<void> {
  const { success, message } = await networkControlContract.tools.deleteDevice({ deviceId });
  // The tool reports a refusal in its answer. Throwing turns it into the error that the page
  // shows, and keeps the user on the page.
  if (!success) throw new Error(message);
  mainContentPath(IDENTITY_DEVICES_PATH);
}

function ThisDeviceCard({ device }: { device: Device }) {
  // A missing name becomes an empty string, so the input always has a value and the comparisons
  // below work on text.
  const storedName = device.name ?? '';
  // An edit counts only for the stored name that it began from.
  const [edit, setEdit] = useState({ from: storedName, text: storedName });
  // Setting state while rendering makes React render again at once with the new value, and the
  // condition then no longer holds, so it does not loop. If the user is typing "Lap" over "Laptop"
  // and the stored name turns into "Desk", the draft is dropped and the field shows "Desk". The
  // same reset follows a save that changes the stored name.
  if (edit.from !== storedName) setEdit({ from: storedName, text: storedName });
  const saving = useTool(async () => {
    const { userDataContext } = await getUserContext();
    // The row is spread first, so its other fields are passed on as this render knows them. "
    // Desk " is saved as "Desk", and a name of nothing but spaces as undefined.
    await Devices(userDataContext).save({ ...device, name: edit.text.trim() || undefined });
  });
  return (
    <section className="card card-body mb-3">
      <h3 className="h6">This device</h3>
      <BusyForm isBusy={saving.pending} onSubmit={() => void saving.run()}>
        <ErrorAlert
          text={saving.error ? `Could not save this device: ${errorMessage(saving.error)}` : ''}
        />
        <div className="d-flex align-items-end gap-2">
          <label className="flex-grow-1 small fw-semibold">
            Name
            <input
              className="form-control mt-1"
              placeholder="e.g. My laptop"
              maxLength={DISPLAY_NAME_MAX_LENGTH}
              value={edit.text}
              onChange={(event) => setEdit({ from: storedName, text: event.target.value })}
            />
          </label>
          <button
            type="submit"
            className="btn btn-primary"
            disabled={saving.pending || edit.text === storedName}
          >
            Save
          </button>
        </div>
      </BusyForm>
      <div className="form-text">
        {trustLabel(device)} · {device.deviceId}
      </div>
    </section>
  );
}

/**
 * Looks the level up by value and shows its key in `TrustLevel`. A level that has no key there is
 * shown as its raw value, so the page still says something.
 */
function trustLabel({ trustLevel }: Device): string {
  return (
    Object.entries(TrustLevel).find(([, level]) => level === trustLevel)?.[0] ?? `${trustLevel}`
  );
}

function connectionText(connection: ConnectionSummary | undefined): string {
  // No connection at all means offline, the same rule by which the device list judges other
  // devices.
  if (!connection) return 'Offline';
  const { connectionState, pathType } = connection;
  // Only these two path types are shown by name; whatever else comes in reads "unknown path".
  const path = ['direct', 'indirect'].includes(pathType) ? pathType : 'unknown path';
  // The state is shown just as it comes: "connected" with the path "direct" would read "connected
  // · direct".
  return `${connectionState} · ${path}`;
}
