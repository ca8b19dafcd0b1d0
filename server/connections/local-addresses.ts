import { isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { isLoopbackOnly, LOOPBACK_ADDRESS } from '../../orvel-device/net/loopback-only';

export type NetworkInterfaces = Record<
  string,
  readonly { address: string; family: string | number; internal: boolean }[] | undefined
>;

const DEFAULT_PORT = 3333;
/** VPNs, tunnels, bridges, container networks and the system's own peer-to-peer links. */
const VIRTUAL_INTERFACE =
  /^(utun|tun|tap|ppp|ipsec|vmnet|vboxnet|docker|br-|veth|bridge|awdl|llw|virbr|zt|tailscale|wg)/i;

/** The usual port, where neighbours on the network look for each other. */
export function getServerPort(): number {
  return Number(process.env.SOCKET_SERVER_PORT || DEFAULT_PORT);
}

/** The first IPv4 address of any interface, a virtual one too. */
export function getLocalIPAddress(interfaces?: NetworkInterfaces): string | null {
  return externalIPv4Addresses(interfaces)[0]?.address ?? null;
}

export function getLanIPv4Addresses(interfaces?: NetworkInterfaces): string[] {
  const addresses = externalIPv4Addresses(interfaces)
    .filter(({ name, address }) => !VIRTUAL_INTERFACE.test(name) && isPrivateIPv4(address))
    .map(({ address }) => address);
  return [...new Set(addresses)].sort();
}

/** The hosts that other devices are told: those of the LAN. The public one has no port mapping. */
export function getAdvertisedHosts(interfaces?: NetworkInterfaces): string[] {
  return !interfaces && isLoopbackOnly() ? [LOOPBACK_ADDRESS] : getLanIPv4Addresses(interfaces);
}

export function getAdvertisedPeerAddresses(interfaces?: NetworkInterfaces): string[] {
  return getAdvertisedHosts(interfaces).map((host) => `http://${host}:${getServerPort()}`);
}

export function isPrivateIPv4(address: string): boolean {
  return isIPv4(address) && /^(10|172\.(1[6-9]|2\d|3[01])|192\.168)\./.test(address);
}

function externalIPv4Addresses(
  interfaces?: NetworkInterfaces,
): { name: string; address: string }[] {
  try {
    const all: NetworkInterfaces = interfaces ?? (isLoopbackOnly() ? {} : networkInterfaces());
    return Object.entries(all).flatMap(([name, entries = []]) =>
      entries
        .filter(({ family, internal }) => (family === 'IPv4' || family === 4) && !internal)
        .map(({ address }) => ({ name, address })),
    );
  } catch (error) {
    console.error('Could not read the network interfaces:', error);
    return [];
  }
}
