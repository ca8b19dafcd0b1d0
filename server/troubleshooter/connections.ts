/*
 * Turns the current links and a ping of the cloud server into troubleshooter findings. One
 * asynchronous function gathers everything into a flat list of live connections. The synchronous
 * checks then read that list, or facts the caller hands in such as registered protocols and free
 * slots, and answer with a status, a text and often a suggestion.
 */
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import { PING_TIMEOUT_MS } from '../../orvel-device/net/device-link';
import { isLoopbackOnly } from '../../orvel-device/net/loopback-only';
import type { ProtocolManager } from '../../orvel-device/net/protocol-manager';
import type { TransportType } from '../../sdk/device-links/transport';
import { countOf } from '../../sdk/util/text';
import { withTimeout } from '../../sdk/util/timers';
import { type Finding, fail, LOOPBACK_ONLY, pass, skip, warn } from './findings';

export interface LiveConnection {
  path: TransportType | 'relay';
  latencyMs: number;
  errorRate: number;
}

/**
 * A mean below 200 ms passes, 200 up to but not including 600 warns, and 600 or more fails.
 */
const GOOD_RELAY_LATENCY_MS = 200;
const BEARABLE_RELAY_LATENCY_MS = 600;
/**
 * Both limits are still healthy themselves: exactly 1000 ms or a rate of exactly 0.2 is not
 * counted as poor.
 */
const HEALTHY_LATENCY_MS = 1000;
const HEALTHY_ERROR_RATE = 0.2;

/** The links to other devices, and the one to the cloud service, which counts as a relay connection. */
export async function liveConnections(manager: ConnectionManager): Promise<LiveConnection[]> {
  // A link with an unknown path is listed as relay, so it also enters the relay count and the mean
  // relay latency.
  const links = manager.getLinks().map(
    ({ path, latencyMs, errorRate }): LiveConnection => ({
      path: path === 'unknown' ? 'relay' : path,
      latencyMs,
      errorRate,
    }),
  );
  const ping = manager.cloudServer.current?.connection.ping();
  // Without a cloud connection there is no ping to wait for. A ping that fails or takes longer
  // than the limit becomes undefined, so a dead cloud link only lacks an entry and the other links
  // are still reported.
  const latencyMs =
    ping && (await withTimeout(ping, PING_TIMEOUT_MS, 'No answer').catch(() => undefined));
  // The test is for undefined, not for a falsy value, so an answer within 0 ms still counts. One
  // ping yields no error rate, hence the 0.
  return latencyMs === undefined ? links : [...links, { path: 'relay', latencyMs, errorRate: 0 }];
}

/**
 * One relay entry is enough to pass, whatever the internet check said. Without one, that earlier
 * finding decides: a skip is handed on unchanged, a fail becomes a fail here, and a pass or warn
 * ends in the warning below.
 */
export function checkRelayConnection(
  connections: readonly LiveConnection[],
  internet: Finding,
): Finding {
  const { length } = onPath('relay', connections);
  if (length > 0) return pass(`Connected to cloud relay (${countOf(length, 'connection')}).`);
  if (internet.status === 'skip') return internet;
  if (internet.status === 'fail') {
    return fail(
      'Not connected to cloud relay. Internet connectivity check also failed.',
      'Restore internet access. The cloud relay is required for connecting to devices that are not on the same LAN.',
    );
  }
  return warn(
    'No active connection to the cloud relay server. Peer discovery via cloud relay is unavailable.',
    'The app may be starting up or the relay server may be temporarily unavailable. Try clicking Refresh in the Network Viewer to trigger reconnection.',
  );
}

export function checkRelayLatency(connections: readonly LiveConnection[]): Finding {
  const relayed = onPath('relay', connections);
  // Leaving here on an empty list also keeps the mean below from dividing by zero.
  if (relayed.length === 0) return skip('No cloud relay connection available to measure latency.');
  // Relay entries of 100 ms and 500 ms give a mean of 300 ms, which warns.
  const meanMs = relayed.reduce((sum, { latencyMs }) => sum + latencyMs, 0) / relayed.length;
  const detail = `Average relay latency: ${Math.round(meanMs)}ms.`;
  // The unrounded mean is compared, so 199.6 ms passes although the text shows 200ms.
  if (meanMs < GOOD_RELAY_LATENCY_MS) return pass(detail);
  return (meanMs < BEARABLE_RELAY_LATENCY_MS ? warn : fail)(
    detail,
    'High latency to the cloud relay may be caused by your network conditions or VPN. Check your network connection quality.',
  );
}

export function checkLocalServer(
  connections: readonly LiveConnection[],
  localAddress: string | null,
): Finding {
  const { length } = onPath('ws', connections);
  // Live LAN connections are looked at before the loopback setting, so they pass in either mode.
  // The local address only picks the wording of the warning.
  if (length > 0)
    return pass(`Local WS connections active: ${length}. The devices on the LAN are reachable.`);
  if (isLoopbackOnly()) return LOOPBACK_ONLY;
  return warn(
    localAddress
      ? 'No LAN WebSocket connections active. Either no other devices are on the same network, or the local server is not reachable.'
      : 'Local IP not detected — LAN server cannot bind.',
    'If your other devices are on the same network, make sure that no firewall blocks port 3333. The app must be running on them for LAN discovery to work.',
  );
}

export function checkLanDiscovery(localAddress: string | null): Finding {
  // Comes before the address test, so a host kept off the network on purpose gets a skip and not a
  // warning.
  if (isLoopbackOnly()) return LOOPBACK_ONLY;
  if (localAddress) return pass(`LAN scanning is available (local IP: ${localAddress}).`);
  return warn(
    'LAN peer discovery not available — could not detect a local IP address.',
    'Connect to a local network to enable LAN-based peer discovery.',
  );
}

type Protocol = Pick<ProtocolManager, 'protocolName' | 'isAvailable'>;

export function checkWebRtcSidecar(
  protocols: readonly Protocol[],
  connections: readonly LiveConnection[],
): Finding {
  const webRtc = protocols.find(({ protocolName }) => protocolName === 'wrtc');
  if (!webRtc) {
    return warn(
      'WebRTC protocol not registered. The sidecar may have failed to start.',
      'Check the application logs for WebRTC sidecar startup errors. WebRTC is the most reliable protocol for NAT traversal.',
    );
  }
  // Only a strict false counts as not ready; any other value moves on to the pass.
  if (webRtc.isAvailable === false) {
    return warn(
      'WebRTC protocol is registered but the sidecar process is not ready (starting, restarting, or gave up).',
      'Check the application logs for [Sidecar] lines. Connections fall back to WebSocket until the sidecar is ready.',
    );
  }
  const isInUse = onPath('wrtc', connections).length > 0;
  return pass(
    isInUse
      ? 'WebRTC protocol active with live connections.'
      : 'WebRTC protocol registered and available.',
  );
}

export function checkProtocols(protocols: readonly Protocol[]): Finding {
  const names = protocols.map(({ protocolName }) => protocolName);
  if (names.length > 0) return pass(`Registered protocols: ${names.join(', ')}.`);
  return fail(
    'No connection protocols are registered. Connections cannot be established.',
    'Restart the application. If the problem persists, reinstall the application.',
  );
}

/**
 * The entry for the cloud service is in this list too, so a device with that link alone passes
 * with a count of one.
 */
export function checkConnectionCount({ length }: readonly LiveConnection[]): Finding {
  if (length > 0) return pass(`${countOf(length, 'active connection')}.`);
  return warn(
    'No active peer connections.',
    'The app is not connected to any other device. Check that other devices are online and running the app. The cloud relay connection should appear here once established.',
  );
}

export function checkConnectionHealth(connections: readonly LiveConnection[]): Finding {
  // Without this, an empty list would have no poor connections and would pass as healthy.
  if (connections.length === 0) return skip('No connections to check health for.');
  // Either limit is enough, and a connection over both is counted once. One with 1200 ms and no
  // errors is poor.
  const { length } = connections.filter(
    ({ errorRate, latencyMs }) => errorRate > HEALTHY_ERROR_RATE || latencyMs > HEALTHY_LATENCY_MS,
  );
  if (length === 0) {
    return pass(
      `All ${countOf(connections.length, 'connection is', 'connections are')} healthy (low error rate, acceptable latency).`,
    );
  }
  return warn(
    `${countOf(length, 'connection has', 'connections have')} high error rate or latency.`,
    'High error rates or latency may be caused by poor network conditions. The app will automatically drop and retry poor connections.',
  );
}

export function checkConnectionSlots(free: number, limit: number): Finding {
  if (free > 0) return pass(`${free} of ${limit} connection slots available.`);
  return warn(
    `Connection limit reached (${limit} max). New connections will replace the least-preferred existing ones.`,
    'This is usually not a problem — the app will manage connections automatically.',
  );
}

/**
 * Matches the path exactly. For 'relay' that takes in the cloud entry and the links whose path was
 * unknown.
 */
function onPath(
  wanted: LiveConnection['path'],
  connections: readonly LiveConnection[],
): LiveConnection[] {
  return connections.filter(({ path }) => path === wanted);
}
