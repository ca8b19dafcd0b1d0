/*
 * Polls the network's state and lays out the main view, or puts the sync recovery screen or the
 * troubleshooter in its place. The section comes from an observable outside the component, so
 * other code can open sync recovery too; which details are open is local state. User actions go
 * through reloadAfter, which fetches the state again only when the action succeeded. The details
 * dialogs hold ids and not rows, so a poll that brings new lists leaves them open.
 */
import { useState } from 'react';
import { useObservable } from '../../base/hooks/use-observable';
import { useTool } from '../../base/hooks/use-tool';
import {
  getNetworkViewerPlatformApi,
  networkDiagnosticsContract,
  networkViewerSection,
} from '../../clients/network';
import { ActionButton } from '../../components/action-button';
import { Card } from '../../components/card';
import { LoadingIndicator } from '../../components/loading-indicator';
import { LocalNetworkRow } from '../../components/local-network/local-network-cards';
import { SectionHeading } from '../../components/section-heading';
import { StatusAlert } from '../../components/status-alert';
import { TermList } from '../../components/term-list';
import { ActiveConnections } from './active-connections';
import { DeviceDetailsModal } from './details/device-details-modal';
import { GroupDetailsModal } from './details/group-details-modal';
import { DisconnectedDevices } from './disconnected-devices';
import { OverviewGraphs } from './graphs/overview-graphs';
import { GroupSync } from './group-sync';
import { connectToDevice, disconnectDevice, forgetDevice, refreshNetwork } from './network-actions';
import { Id } from './parts';
import { SyncRecoveryScreen } from './recovery/sync-recovery-screen';
import { ConnectionTroubleshooter } from './troubleshooter/connection-troubleshooter';
import { useIdSet } from './use-id-set';
import { POLL_MS, usePolled } from './use-polled';

/** This device's links to others: their health, what they synchronise, and the means to steer them. */
export function NetworkViewerList() {
  const [section, setSection] = useObservable(networkViewerSection);
  const {
    value: network,
    isLoading,
    reload,
  } = usePolled(loadNetwork, 'Error loading network data:', POLL_MS);
  // Local, unlike the section: the troubleshooter can be opened only from the button below.
  const [isTroubleshooting, setIsTroubleshooting] = useState(false);
  // An id opens the device's dialog, and undefined closes it.
  const [selectedDeviceId, setSelectedDeviceId] = useState<string>();
  const [selectedGroupId, setSelectedGroupId] = useState<string>();
  // A set and not one id, as several devices can be connecting at the same time, each with its own
  // busy mark.
  const connecting = useIdSet();

  // Takes an action that has already started. The actions answer false when the user declines, the
  // host refuses or the call fails, and the lists are then left as they are. A failure has been
  // logged or told to the user by the action itself.
  async function reloadAfter(action: Promise<boolean>): Promise<void> {
    if (await action) await reload();
  }

  // The run covers the reload as well as the refresh, so the button stays busy until the new data
  // is in.
  const refreshing = useTool(() => reloadAfter(refreshNetwork()));

  // The mark comes off only after the reload. Taken off earlier, the button would be free again
  // while the old list still shows the device as disconnected.
  async function connect(deviceId: string): Promise<void> {
    connecting.toggle(deviceId, true);
    await reloadAfter(connectToDevice(deviceId));
    connecting.toggle(deviceId, false);
  }

  // Tested before the loading and error cases, so the recovery screen can be used even when the
  // network's state can't be loaded. It has to stay below the hooks, which React needs in the same
  // order at each render.
  if (section === 'sync-recovery') {
    // Leaves the troubleshooter for good, so that going back from recovery lands on the main view.
    // Setting state while rendering is allowed for a component's own state, but it makes React
    // render again at once; without the condition that would never end.
    if (isTroubleshooting) setIsTroubleshooting(false);
    return <SyncRecoveryScreen onBack={() => setSection('main')} />;
  }
  // From here on the order matters: the troubleshooter too is shown only once the network's state
  // has been loaded.
  if (isLoading) return <LoadingIndicator />;
  if (!network)
    return <StatusAlert tone="warning">Unable to load network information.</StatusAlert>;
  if (isTroubleshooting)
    return <ConnectionTroubleshooter onBack={() => setIsTroubleshooting(false)} />;

  const { overview, connections, groups, devices } = network;
  return (
    <>
      <SectionHeading title="Network Viewer">
        <div className="d-flex flex-wrap gap-2">
          {getNetworkViewerPlatformApi()?.runDiagnostics && (
            <ActionButton
              label="Troubleshoot"
              icon="bi-activity"
              title="Run connection diagnostics"
              onClick={() => setIsTroubleshooting(true)}
            />
          )}
          <ActionButton
            label="Sync recovery"
            icon="bi-wrench"
            title="Records that could not be materialized"
            onClick={() => setSection('sync-recovery')}
          />
          <ActionButton
            label={refreshing.pending ? 'Refreshing...' : 'Refresh'}
            icon="bi-arrow-clockwise"
            isBusy={refreshing.pending}
            onClick={() => refreshing.run()}
          />
        </div>
      </SectionHeading>
      <Card title="Local Device" bodyClassName="pb-0">
        <TermList
          valuesByTerm={{
            'Device ID:': <Id id={overview.localDeviceId} />,
            'User ID:': <Id id={overview.localUserId} />,
          }}
        />
        <LocalNetworkRow />
      </Card>
      <OverviewGraphs maxConnections={overview.maxConnections} />
      <ActiveConnections
        connections={connections}
        onSelect={setSelectedDeviceId}
        onDisconnect={(deviceId) => reloadAfter(disconnectDevice(deviceId))}
      />
      <GroupSync groups={groups} onSelect={setSelectedGroupId} />
      <DisconnectedDevices
        devices={devices}
        isConnecting={connecting.has}
        onConnect={connect}
        onForget={(deviceId) => reloadAfter(forgetDevice(deviceId))}
      />
      {selectedDeviceId && (
        <DeviceDetailsModal
          deviceId={selectedDeviceId}
          onClose={() => setSelectedDeviceId(undefined)}
          onDisconnect={reload}
        />
      )}
      {selectedGroupId && (
        <GroupDetailsModal
          groupId={selectedGroupId}
          onClose={() => setSelectedGroupId(undefined)}
        />
      )}
    </>
  );
}

/**
 * The four calls run side by side. If one of them fails the whole load fails, so the view never
 * mixes new lists with missing ones.
 */
async function loadNetwork() {
  const { tools } = networkDiagnosticsContract;
  const [{ overview }, { connections }, { groups }, { devices }] = await Promise.all([
    tools.getOverview(),
    tools.getConnections(),
    tools.getGroupSyncStatus(),
    tools.getDisconnectedDevices(),
  ]);
  return { overview, connections, groups, devices };
}
