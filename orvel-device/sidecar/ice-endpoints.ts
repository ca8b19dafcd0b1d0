import type { IceEndpoint } from '../../sdk/device-links/sidecar/sidecar-wire';
import type { IceServer } from '../../sdk/services/calls';
import { mayReachHost } from '../net/loopback-only';

// The sidecar speaks to these servers over UDP only.
const UDP_ICE_URL = /^(stun|turn):(\[[\da-f:.]+\]|[\w.-]+)(?::(\d{1,5}))?(?:\?transport=udp)?$/i;
const DEFAULT_PORT = 3478;

/** The servers that the sidecar can use. One that it cannot must not spoil the others. */
export function toIceEndpoints(servers: readonly IceServer[]): IceEndpoint[] {
  return servers.flatMap(({ urls, username, credential }) =>
    [urls].flat().flatMap((url) => {
      const [, scheme, host, port = DEFAULT_PORT] = UDP_ICE_URL.exec(url) ?? [];
      if (!scheme || !host || !mayReachHost(host)) return [];
      const endpoint = { hostname: host.replace(/^\[|\]$/g, ''), port: Number(port) };
      if (scheme.toLowerCase() === 'stun') return endpoint;
      return username && credential ? { ...endpoint, username, password: credential } : [];
    }),
  );
}
