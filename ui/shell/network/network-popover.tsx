/*
 * Draws the dialog that opens from the network button: shortcuts to the identity screens, the app
 * update, the state of the network and the connected devices. The figures come in with `network`,
 * while the list of devices is fetched when it is mounted. Every action that leads to another
 * screen closes the popover first. Without a status, a notice takes the place of the figures and
 * the devices, but the shortcuts and the way to the network viewer remain.
 */
import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import type { ConnectionSummary, NetworkStatus } from '../../../sdk/contracts/system/network-shape';
import { countOf } from '../../../sdk/util/text';
import { classNames } from '../../base/class-names';
import { usePromise } from '../../base/hooks/use-promise';
import {
  type NetworkViewerSection,
  networkDiagnosticsContract,
  networkViewerSection,
} from '../../clients/network';
import type { NetworkStatusState } from '../../clients/network-status';
import { Icon } from '../../components/icon';
import { StatusAlert } from '../../components/status-alert';
import { TermList } from '../../components/term-list';
import { networkViewerApp } from '../../navigation/apps/system-apps';
import { goToTabPath } from '../../navigation/navigate';
import {
  IDENTITY_ACCEPT_PATH,
  IDENTITY_ACCOUNT_PATH,
} from '../../navigation/routes/identity-routes';
import { AppUpdatePopoverSection } from '../../screens/app-updates/app-update-popover-section';
import { StripSurface } from '../strip-menu';
import { connectionIdentityLabel, formatRelativeSyncTime } from './labels';
import { attentionTexts } from './presentation';

export function NetworkPopover({
  network,
  update,
  onClose,
}: {
  network: NetworkStatusState;
  update?: AppUpdateStatus;
  onClose(): void;
}) {
  const { status } = network;
  // This can hold a text even without a status, because the number of missing changes lies outside
  // it. The recovery action below therefore asks for both.
  const attention = attentionTexts(network);

  function open(path: string): void {
    onClose();
    goToTabPath(path);
  }

  function openViewer(section: NetworkViewerSection): void {
    // The section is set before the navigation, so that it is already chosen when the viewer's
    // path opens.
    networkViewerSection(section);
    open(networkViewerApp.navigationPath);
  }

  // The device list is keyed by the number of connections. When that number changes, a new list is
  // mounted and asks for the devices again; other changes of the status leave the loaded list
  // alone.
  return (
    <StripSurface
      className="orvel-network-popover"
      role="dialog"
      aria-label="Network status details"
    >
      <div className="d-flex gap-2">
        <Action icon="bi-qr-code" label="Use Invite" onClick={() => open(IDENTITY_ACCEPT_PATH)} />
        <Action
          icon="bi-person-badge"
          label="Identity"
          onClick={() => open(IDENTITY_ACCOUNT_PATH)}
        />
      </div>
      <AppUpdatePopoverSection status={update} />
      <h2>Network status</h2>
      {status ? (
        <>
          <Numbers {...status} />
          <FirstError errors={status.errors} />
          {attention.map((text) => (
            <StatusAlert key={text} tone="warning" className="mt-2 mb-0">
              {text}
            </StatusAlert>
          ))}
          <h2>Connected Devices</h2>
          <Connections key={status.connectionCount} />
        </>
      ) : (
        <p className="text-body-secondary mb-0">
          Network diagnostics are temporarily unavailable. The local host may still be starting or
          reconnecting.
        </p>
      )}
      <div className="d-grid gap-2 mt-3">
        <Action
          icon="bi-diagram-3"
          label="Open Network Viewer"
          onClick={() => openViewer('main')}
        />
        {status && attention.length > 0 && (
          <Action
            icon="bi-wrench"
            label="Sync recovery"
            onClick={() => openViewer('sync-recovery')}
          />
        )}
      </div>
    </StripSurface>
  );
}

function Action({ icon, label, onClick }: { icon: string; label: string; onClick(): void }) {
  return (
    <button type="button" className="btn btn-sm orvel-apps-ghost w-100" onClick={onClick}>
      <Icon name={icon} className="me-2" />
      {label}
    </button>
  );
}

/**
 * Takes the whole status as its properties, since the popover spreads it. Connections and
 * connected groups are passed on even when they are zero.
 */
function Numbers(status: NetworkStatus) {
  const { syncingContextCount, disconnectedContextCount, errorCount, lastSuccessfulSyncAt } =
    status;
  // The other counts become `false` at zero instead of a number. The time of the last sync is
  // compared with `undefined`, so a timestamp of 0 would still count as a time. Its tooltip gives
  // the full local time behind the relative one.
  return (
    <TermList
      valuesByTerm={{
        Connections: status.connectionCount,
        'Groups connected': status.connectedContextCount,
        'Syncing contexts': syncingContextCount > 0 && syncingContextCount,
        'Groups offline': disconnectedContextCount > 0 && (
          <span className="text-warning-emphasis">{disconnectedContextCount}</span>
        ),
        'Sync errors': errorCount > 0 && errorCount,
        'Last sync': lastSuccessfulSyncAt !== undefined && (
          <span title={new Date(lastSuccessfulSyncAt).toLocaleString()}>
            {formatRelativeSyncTime(lastSuccessfulSyncAt)}
          </span>
        ),
      }}
    />
  );
}

/**
 * Shows one message and counts the rest: three errors give the first message followed by "(+2
 * more)".
 */
function FirstError({ errors: [first, ...others] }: Pick<NetworkStatus, 'errors'>) {
  // An empty list leaves `first` undefined, and nothing is drawn.
  if (!first) return null;
  return (
    <StatusAlert tone="danger" className="mt-2 mb-0">
      {first.message}
      {others.length > 0 && ` (+${others.length} more)`}
    </StatusAlert>
  );
}

function Connections() {
  const connections = usePromise(listConnections, 'Loading…');
  // A string is a text to show instead of the list, whether it says that the list is loading,
  // empty or could not be loaded.
  if (typeof connections === 'string')
    return <p className="text-body-secondary mb-0">{connections}</p>;
  // The rows are keyed by device, because one user may be connected with several. The number of
  // shared groups is left out when there are none.
  return (
    <ul className="list-unstyled overflow-y-auto mb-0" style={{ maxHeight: 180 }}>
      {connections.map(({ userId, userName, deviceId, deviceName, sharedGroups }) => (
        <li key={deviceId} className="d-flex align-items-baseline gap-1">
          <NameOrId name={userName} id={userId} />
          <span className="text-body-secondary">·</span>
          <NameOrId name={deviceName} id={deviceId} />
          {sharedGroups.length > 0 && (
            <span
              className="ms-auto text-body-secondary"
              title={countOf(sharedGroups.length, 'group')}
            >
              {sharedGroups.length}g
            </span>
          )}
        </li>
      ))}
    </ul>
  );
}

/** The connections, or the text that stands in their place. */
async function listConnections(): Promise<ConnectionSummary[] | string> {
  // A failure is turned into a text here, so the promise does not reject and the component needs
  // no branch for errors.
  try {
    const { connections } = await networkDiagnosticsContract.tools.getConnections();
    return connections.length > 0 ? connections : 'No connected devices';
  } catch {
    return "Couldn't load devices";
  }
}

/**
 * An id is set smaller and paler than a name. The tooltip holds the full id, as the text may show
 * only its two ends.
 */
function NameOrId({ name, id }: { name?: string; id: string }) {
  const { text, isId, tooltip } = connectionIdentityLabel(name, id);
  return (
    <span
      className={classNames('text-truncate', isId && 'small text-body-secondary')}
      title={tooltip}
    >
      {text}
    </span>
  );
}
