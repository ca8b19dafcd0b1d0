/*
 * Checks what any connection rests on: a ready connection manager, name resolution, an HTTP answer
 * from the cloud service, and the addresses of this host. The checks do not depend on each other's
 * results. Timeouts and failed requests are turned into findings, and a host that may not be
 * contacted gives a skip before any request goes out.
 */
import { lookup } from 'node:dns/promises';
import { isLoopbackOnly, mayReachHost } from '../../orvel-device/net/loopback-only';
import { CLOUD_RELAY_HOSTNAME, ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { errorMessage } from '../../sdk/util/errors';
import { readResponseTextCapped } from '../../sdk/util/response-text';
import { withTimeout } from '../../sdk/util/timers';
import { getLocalIPAddress } from '../connections/local-addresses';
import { getPublicIPAddress } from '../connections/public-address';
import { type Finding, fail, LOOPBACK_ONLY, NO_SERVICE, pass, warn } from './findings';

const CONNECTIVITY_TIMEOUT_MS = 8000;
const MAX_BODY_BYTES = 65_536;

export function checkLocalDeviceInit(isAvailable: boolean): Finding {
  if (isAvailable) return pass('ConnectionManager is ready.');
  return fail(
    'ConnectionManager failed to initialize.',
    'Restart the application. If the problem persists, check the application logs for startup errors.',
  );
}

export async function checkDnsResolution(host = CLOUD_RELAY_HOSTNAME): Promise<Finding> {
  if (!host) return NO_SERVICE;
  if (!mayReachHost(host)) return LOOPBACK_ONLY;
  // An IPv6 host from a URL comes in brackets, which lookup does not accept: [::1] becomes ::1.
  // Both outcomes are handled in this one then, so a failed lookup does not reach the catch below,
  // which stands for the timeout.
  const finding = lookup(host.replace(/^\[|\]$/g, '')).then(
    ({ address }) => pass(`Resolved ${host} → ${address}`),
    (error) =>
      fail(
        `DNS lookup failed: ${errorMessage(error)}`,
        'Check your internet connection and DNS settings. If you are behind a corporate firewall or VPN, it may be blocking DNS resolution.',
      ),
  );
  return withTimeout(finding, CONNECTIVITY_TIMEOUT_MS, 'Timed out').catch(() =>
    fail(
      `DNS lookup for ${host} timed out.`,
      'Your DNS resolver may be unresponsive. Try another DNS server in your network settings, such as 1.1.1.1 or 9.9.9.9.',
    ),
  );
}

export async function checkInternetConnectivity(origin = ORVEL_SERVICES_URL): Promise<Finding> {
  if (!origin) return NO_SERVICE;
  // The limit covers the whole exchange, as the signal also aborts the reading of the body.
  const signal = AbortSignal.timeout(CONNECTIVITY_TIMEOUT_MS);
  // Drops one trailing slash, so an origin with or without it gives the same single slash before
  // ping.
  const CLOUD_RELAY_PING_URL = `${origin.replace(/\/$/, '')}/ping`;
  try {
    if (!mayReachHost(new URL(CLOUD_RELAY_PING_URL).hostname)) return LOOPBACK_ONLY;
    // A redirect is not followed. Its own status is below 400, so it counts as an answer.
    const response = await fetch(CLOUD_RELAY_PING_URL, { signal, redirect: 'manual' });
    // The status is already known, so a body that cannot be read does not fail the check. Only the
    // warning uses it, cut to 100 characters.
    const body = await readResponseTextCapped(response, MAX_BODY_BYTES).catch(() => undefined);
    const { status } = response;
    if (status < 400)
      return pass(`Cloud relay responded: HTTP ${status}. Internet connectivity confirmed.`);
    return warn(
      `Cloud relay returned HTTP ${status}. Response: ${body?.slice(0, 100) ?? ''}`,
      'The cloud relay server returned an unexpected status code. Peer relay connections may not work.',
    );
  } catch (error) {
    // The signal tells a timeout from other failures, whatever error was thrown.
    if (signal.aborted) {
      return fail(
        `HTTPS request to ${CLOUD_RELAY_PING_URL} timed out after ${CONNECTIVITY_TIMEOUT_MS / 1000}s.`,
        'Your internet connection may be down or the cloud relay server may be unreachable. Check your internet connection and firewall settings.',
      );
    }
    // Node's fetch reports network errors with a general message and keeps the actual reason in
    // cause.
    return fail(
      `HTTPS request failed: ${errorMessage((error as Error).cause ?? error)}`,
      'Check your internet connection. If you are using a VPN or proxy, it may be interfering with connections to the cloud relay. Try disabling it temporarily.',
    );
  }
}

export async function checkLocalIpDetection(): Promise<Finding> {
  if (isLoopbackOnly()) return LOOPBACK_ONLY;
  const localAddress = getLocalIPAddress();
  // The public address is an extra: failing to get it leaves it out of the text and does not
  // change the status.
  const publicAddress = await getPublicIPAddress().catch(() => undefined);
  if (localAddress)
    return pass(`Local IP: ${localAddress}${publicAddress ? `. Public IP: ${publicAddress}` : ''}`);
  return warn(
    'Could not detect local IP address. LAN discovery may not work.',
    'Check your network adapter configuration. Make sure you are connected to a network.',
  );
}
