/*
 * Judges a list of ICE servers handed in by the caller, first by its contents and then by sending
 * real STUN and TURN requests to the servers in it. Addresses are picked by their scheme, split
 * into host and port by the probe helpers and probed over UDP. The outcomes become findings that
 * name the addresses concerned, and the list itself is never changed.
 */
import { orFallbackStun } from '../../orvel-device/net/fallback-stun';
import type { IceServer } from '../../sdk/services/calls';
import { CLOUD_RELAY_HOSTNAME } from '../../sdk/services/origin';
import { deepEqual } from '../../sdk/util/deep-equal';
import { countOf } from '../../sdk/util/text';
import { type Finding, fail, NO_SERVICE, pass, skip, warn } from './findings';
import { probeStun, probeTarget, probeTurn } from './probes';

export function checkIceServerConfig(
  servers: readonly IceServer[],
  host = CLOUD_RELAY_HOSTNAME,
): Finding {
  if (!host) return NO_SERVICE;
  // The comparison is by value, so a separately built copy of the fallback list is recognised as
  // well.
  if (servers.length === 0 || deepEqual(servers, orFallbackStun([]))) {
    return warn(
      `Using fallback Google STUN servers (${servers.length} STUN, 0 TURN). No verified server connection was available to fetch config.`,
      'Connect to the orvel-services cloud relay to receive dynamic ICE config including TURN credentials. TURN is required for connections behind symmetric NATs.',
    );
  }
  const stun = countOf(addressesOf(servers, /^stun:/).length, 'STUN server');
  // Addresses with the turns: scheme count here, while the relay probe further down takes only
  // turn: ones.
  const turn = addressesOf(servers, /^turns?:/);
  if (turn.length === 0) {
    return warn(
      `Fetched ICE config from server: ${stun}, 0 TURN servers. TURN is not configured.`,
      `Set TURN_URL and TURN_SECRET as App Service application settings on ${host} to enable TURN relay.`,
    );
  }
  // One server with both fields is enough for the first wording. Either way the check passes; only
  // the note differs.
  const note = servers.some(({ username, credential }) => username && credential)
    ? 'with time-limited HMAC credentials'
    : '(no credentials — check TURN_SECRET config)';
  return pass(
    `ICE config from server: ${stun}, ${countOf(turn.length, 'TURN URL')} ${note}. (${turn[0]})`,
  );
}

export async function checkStunReachability(servers: readonly IceServer[]): Promise<Finding> {
  const addresses = addressesOf(servers, /^stun:/);
  if (addresses.length === 0) return skip('No STUN servers in ICE config to probe.');
  // The probes run side by side, so the wait is that of the slowest one and not their sum. Results
  // keep the order of the addresses, which the index lookup below depends on.
  const timesMs = await Promise.all(addresses.map((address) => probeStun(...probeTarget(address))));
  const details = timesMs
    .map((ms, index) => `${addresses[index]} (${ms === undefined ? 'timeout' : `${ms}ms`})`)
    .join(', ');
  // A time may round to 0 ms, so the filter tests for undefined and not for a falsy value.
  const answered = timesMs.filter((ms) => ms !== undefined);
  const all = `All ${countOf(addresses.length, 'STUN server')}`;
  // Answers of 20 ms, none and 35 ms make two out of three, which warns. A full set passes and an
  // empty one fails.
  if (answered.length === addresses.length)
    return pass(`${all} reachable. Fastest: ${Math.min(...answered)}ms. ${details}`);
  if (answered.length > 0)
    return warn(`${answered.length} of ${addresses.length} STUN servers responded. ${details}`);
  return fail(
    `${all} timed out. UDP may be blocked. ${details}`,
    'Outbound UDP on port 3478 may be blocked by a firewall or corporate proxy. STUN is required for NAT traversal — without it, WebRTC connections will not work on most networks.',
  );
}

/** Asks the first TURN server with credentials for a relay. */
export async function checkTurnReachability(servers: readonly IceServer[]): Promise<Finding> {
  for (const server of servers) {
    const { username, credential } = server;
    const addresses = addressesOf([server], /^turn:/);
    // The probe speaks UDP, so an address that asks for TCP is taken only when the server lists no
    // other.
    const address =
      addresses.find((candidate) => !candidate.includes('transport=tcp')) ?? addresses[0];
    // The first server with an address and both credentials decides the finding; later ones are
    // not tried, even if it fails.
    if (address && username && credential) return probeRelay(address, username, credential);
  }
  // Reached only when no server had both a turn: address and credentials. An address found now
  // means that the credentials are what is lacking.
  const [address] = addressesOf(servers, /^turn:/);
  if (address) {
    return warn(
      `TURN URL found (${address}) but no credentials present. Cannot authenticate.`,
      'Ensure TURN_SECRET is set on the orvel-services App Service and that the TURN server is configured with use-auth-secret.',
    );
  }
  return skip(
    'No TURN servers configured. Skipping TURN relay test.',
    'Set TURN_URL and TURN_SECRET on the orvel-services App Service to enable TURN relay for connections behind symmetric NATs.',
  );
}

async function probeRelay(address: string, username: string, credential: string): Promise<Finding> {
  // There is no default, so a new probe outcome needs a case of its own here.
  switch (await probeTurn(...probeTarget(address), username, credential)) {
    case 'allocated':
      return pass(
        `TURN relay allocation succeeded at ${address}. Relay is operational for connections behind symmetric NATs.`,
      );
    case 'timeout':
      return fail(
        `TURN server at ${address} did not respond. UDP may be blocked or the server may be down.`,
        'Check that UDP port 3478 is reachable to the TURN server IP. Verify the coturn VM is running: ssh <user>@<IP> and check `systemctl status coturn`.',
      );
    case '401-unauthenticated':
      return warn(
        `TURN server responded at ${address} but returned an error without a realm/nonce challenge. The server may be misconfigured.`,
        'Check the coturn configuration — ensure use-auth-secret and static-auth-secret are set correctly in /etc/turnserver.conf.',
      );
    case '401-authenticated':
      return warn(
        `TURN server responded at ${address} but rejected the credentials (401). Possible clock skew or secret mismatch.`,
        'Verify that TURN_SECRET on orvel-services matches static-auth-secret in /etc/turnserver.conf on the coturn VM. Also check that system clocks are in sync (coturn credentials are time-limited).',
      );
  }
}

/**
 * The urls field may hold one address or several, and flatMap flattens both. The patterns passed
 * in have no global flag; with one, test() would remember its position between addresses and miss
 * some.
 */
function addressesOf(servers: readonly IceServer[], scheme: RegExp): string[] {
  return servers.flatMap(({ urls }) => urls).filter((address) => scheme.test(address));
}
