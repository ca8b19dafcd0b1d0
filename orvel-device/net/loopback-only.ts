export const LOOPBACK_ADDRESS = '127.0.0.1';

/** Whether `ORVEL_LOOPBACK_ONLY=true` keeps the host on this machine: for tests, which must not touch the network. */
export function isLoopbackOnly(): boolean {
  return process.env.ORVEL_LOOPBACK_ONLY === 'true';
}

export function mayReachHost(hostname: string): boolean {
  return !isLoopbackOnly() || /^(localhost|\[::1\]|127(\.\d+){3})$/.test(hostname);
}
