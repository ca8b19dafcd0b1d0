import type { IncomingMessage } from 'node:http';
import { isIP, isIPv6 } from 'node:net';

/** The address that limits count by. Behind a proxy, the one it saw: a caller may make up others. */
export function callerAddress(request: IncomingMessage, isBehindProxy: boolean): string {
  const forwarded = String(request.headers['x-forwarded-for']).split(',').at(-1)!.trim();
  return toNetwork(isBehindProxy && isIP(forwarded) ? forwarded : request.socket.remoteAddress);
}

/** The network that limits count by: one subscriber has a whole /64 of IPv6 addresses to choose from. */
export function toNetwork(address = ''): string {
  if (!isIPv6(address)) return address;
  if (address.includes('.')) return address.slice(address.lastIndexOf(':') + 1);
  const [head = [], tail = []] = address.split('::').map((half) => (half ? half.split(':') : []));
  const groups = [...head, ...Array(8 - head.length - tail.length).fill('0'), ...tail];
  const prefix = groups.slice(0, 4).map((group) => Number.parseInt(group, 16).toString(16));
  return `${prefix.join(':')}::/64`;
}
