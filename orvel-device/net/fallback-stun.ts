import type { IceServer } from '../../sdk/services/calls';
import { environmentSetting } from '../../sdk/util/environment';

/** A STUN server, as "host" or "host:port", for when the cloud service names none. Unset, none is asked. */
const FALLBACK_STUN_HOST = environmentSetting('ORVEL_STUN_HOST');

export function orFallbackStun(servers: IceServer[]): IceServer[] {
  return servers.length === 0 && FALLBACK_STUN_HOST
    ? [{ urls: `stun:${FALLBACK_STUN_HOST}` }]
    : servers;
}
