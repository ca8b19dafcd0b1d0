import { connect } from 'node:net';
import { mayReachHost } from './loopback-only';

const TRIES_AT_ONCE = 32;
const TRY_TIMEOUT_MS = 300;

/** Every other address of the /24 networks that the given IPv4 addresses lie in. */
export function neighbourAddresses(ownAddresses: readonly string[]): string[] {
  const networks = new Set(ownAddresses.map((address) => address.replace(/\d+$/, '')));
  return [...networks]
    .flatMap((network) => Array.from({ length: 254 }, (_, index) => `${network}${index + 1}`))
    .filter((address) => !ownAddresses.includes(address));
}

/** Reports each host as soon as the port answers there, and finishes when all have been tried. */
export async function scanHosts(
  hosts: readonly string[],
  port: number,
  signal: AbortSignal,
  onAnswer: (host: string) => void,
): Promise<void> {
  const remaining = hosts.filter(mayReachHost).values();
  const work = async () => {
    for (const host of remaining) {
      if (signal.aborted) return;
      if ((await isPortOpen(host, port)) && !signal.aborted) onAnswer(host);
    }
  };
  await Promise.all(Array.from({ length: TRIES_AT_ONCE }, work));
}

function isPortOpen(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port, timeout: TRY_TIMEOUT_MS });
    const finish = (isOpen: boolean) => {
      socket.destroy();
      resolve(isOpen);
    };
    socket.once('connect', () => finish(true));
    socket.once('error', () => finish(false));
    // Timers run before input: after a busy moment of ours, the answer may be waiting already.
    socket.once('timeout', () => setImmediate(finish, false));
  });
}
