// Answers "why can this device not reach the others?" with twenty checks, from this machine outward.
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import { connectionManagerPromise, networkManagerPromise } from '../../orvel-device/net/managers';
import type { NetworkManager } from '../../orvel-device/net/network-manager';
import { withTimeout } from '../../sdk/util/timers';
import { BRIDGE_CHANNELS } from '../../shared/desktop-bridge';
import {
  NETWORK_CHECK_LAYERS,
  type NetworkCheckLayer,
  type NetworkCheckResult,
} from '../../shared/network-checks';
import { getServerIceServers } from '../connections/device-client';
import { getLocalIPAddress } from '../connections/local-addresses';
import { handleTrustedRequest } from '../window/registry';
import {
  checkConnectionCount,
  checkConnectionHealth,
  checkConnectionSlots,
  checkLanDiscovery,
  checkLocalServer,
  checkProtocols,
  checkRelayConnection,
  checkRelayLatency,
  checkWebRtcSidecar,
  liveConnections,
} from './connections';
import { type Finding, skip } from './findings';
import { checkIceServerConfig, checkStunReachability, checkTurnReachability } from './ice-servers';
import {
  checkDnsResolution,
  checkInternetConnectivity,
  checkLocalDeviceInit,
  checkLocalIpDetection,
} from './local-system';
import {
  checkAttemptHistory,
  checkGroupMembership,
  checkKnownDevices,
  checkTrustLevels,
  otherDevices,
} from './peer-state';

/**
 * The layer is absent here because it is the key under which the check is listed in `runChecks`.
 */
type Check = [id: string, label: string, finding: Finding];

/**
 * One constant finding stands in for every check that needs the missing manager, so the report
 * keeps its full length and only these entries change.
 */
const NO_CONNECTION_MANAGER = skip('Skipped — ConnectionManager not available.');
const NO_NETWORK_MANAGER = skip('Skipped — NetworkManager not available.');

/** A runtime that never boots, as when nobody is signed in, counts as not available. */
const RUNTIME_WAIT_MS = 10_000;

/**
 * Registers through `handleTrustedRequest`, so a request from a window that isn't the
 * application's own is refused before any check runs.
 */
export function initializeNetworkViewerHandlers(): void {
  handleTrustedRequest(BRIDGE_CHANNELS.runDiagnostics, handleRunDiagnostics);
}

/**
 * Waits for both managers, then runs the checks with them or, failing that, with neither.
 */
export async function handleRunDiagnostics(): Promise<NetworkCheckResult[]> {
  const managers = Promise.all([connectionManagerPromise, networkManagerPromise]);
  // The empty array leaves both names undefined. It covers a rejected promise as well as a
  // timeout, and since the two are awaited together, one manager that isn't ready makes both count
  // as missing.
  const [manager, network] = await withTimeout(managers, RUNTIME_WAIT_MS, 'Not booted').catch(
    () => [],
  );
  return runChecks(manager, network);
}

/**
 * Gathers all readings first, then files the findings under their layers. Both parameters are
 * optional: without them the checks of this machine and of the servers still run, and the rest are
 * reported as skipped.
 */
export async function runChecks(
  manager?: ConnectionManager,
  network?: NetworkManager,
): Promise<NetworkCheckResult[]> {
  const dns = await checkDnsResolution();
  // Kept for two uses: its own entry, and the relay check, which weighs it when judging the links.
  const internet = await checkInternetConnectivity();
  const localIp = await checkLocalIpDetection();
  // Read once, so that the config, STUN and TURN checks all judge the same list.
  const iceServers = getServerIceServers();
  const stun = await checkStunReachability(iceServers);
  const turn = await checkTurnReachability(iceServers);
  // Read last, since the probes take seconds: the report tells how things stand when it is shown.
  const links = manager ? await liveConnections(manager) : [];
  const devices = manager ? await otherDevices(manager) : [];
  const protocols = network?.protocolManagers ?? [];
  const localAddress = getLocalIPAddress();

  // The finding is computed before this function sees it, so the checks also run with the empty
  // lists used when there is no manager, and their result is then discarded. An undefined finding
  // is replaced too, which is what lets `history`, `groups` and `slots` stay undefined.
  const live = (finding: Finding | undefined) => (manager && finding) || NO_CONNECTION_MANAGER;
  // An absent network manager gives an empty protocol list. Without this replacement, that would
  // be judged as if the device supported no protocols.
  const listed = (finding: Finding) => (network ? finding : NO_NETWORK_MANAGER);
  const attempts = manager?.meshMetrics.snapshot();
  const history = attempts && checkAttemptHistory(attempts, network, links.length);
  const groups = manager && (await checkGroupMembership(manager.userContext));
  // The 0 never reaches the report for lack of a manager, as `slots` is undefined in that case.
  const freeSlots = manager?.getNetworkInfo().connectionSlotsAvailable ?? 0;
  const slots = manager && checkConnectionSlots(freeSlots, manager.MAX_CONNECTIONS);

  // The `Record` type demands an entry for every layer, so adding a layer without checks here
  // fails to compile. The ids must stay unique across layers.
  const checksByLayer: Record<NetworkCheckLayer, Check[]> = {
    'Local System': [
      ['local-device-init', 'Connection manager initialized', checkLocalDeviceInit(!!manager)],
      ['dns-resolution', 'DNS resolution', dns],
      ['internet-connectivity', 'Internet connectivity', internet],
      ['local-ip-detection', 'Local IP address detected', localIp],
    ],
    'Cloud Relay': [
      ['cloud-relay-ws', 'Cloud relay connection', live(checkRelayConnection(links, internet))],
      ['cloud-relay-latency', 'Cloud relay latency', live(checkRelayLatency(links))],
    ],
    'Local Network': [
      [
        'local-server-running',
        'Local WebSocket server',
        live(checkLocalServer(links, localAddress)),
      ],
      ['lan-discovery', 'LAN peer discovery', live(checkLanDiscovery(localAddress))],
    ],
    'Protocol Support': [
      ['webrtc-sidecar', 'WebRTC sidecar (Go/Pion)', listed(checkWebRtcSidecar(protocols, links))],
      ['protocol-availability', 'Available protocols', listed(checkProtocols(protocols))],
    ],
    'WebRTC / TURN': [
      ['ice-server-config', 'ICE server config', checkIceServerConfig(iceServers)],
      ['stun-reachability', 'STUN server reachability', stun],
      ['turn-reachability', 'TURN relay reachability', turn],
    ],
    'Peer State': [
      ['known-devices', 'Known devices', live(checkKnownDevices(devices))],
      ['tracked-device-statuses', 'Connection attempt history', live(history)],
      ['trust-levels', 'Trust level check', live(checkTrustLevels(devices))],
      ['group-membership', 'Group membership', live(groups)],
    ],
    'Active Connections': [
      ['connection-count', 'Active connections', live(checkConnectionCount(links))],
      ['connection-health', 'Connection health', live(checkConnectionHealth(links))],
      ['connection-slots', 'Connection slots available', live(slots)],
    ],
  };
  // The order of the report comes from `NETWORK_CHECK_LAYERS`, not from the object above. For
  // example, the DNS entry becomes a record with id `dns-resolution`, its label, the layer `Local
  // System` and the fields of its finding.
  return NETWORK_CHECK_LAYERS.flatMap((layer) =>
    checksByLayer[layer].map(([id, label, finding]) => ({ id, label, layer, ...finding })),
  );
}
