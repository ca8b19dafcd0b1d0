export const LOOPBACK_ADDRESS = '127.0.0.1';

/**
 * With `ORVEL_LOOPBACK_ONLY=true` a host listens on, advertises and dials this machine alone, and
 * scans nothing: for tests and trials, which must never touch the network around them.
 */
export function isLoopbackOnly(): boolean {
  return process.env.ORVEL_LOOPBACK_ONLY === 'true';
}

export function mayReachHost(hostname: string): boolean {
  return !isLoopbackOnly() || /^(localhost|\[::1\]|127(\.\d+){3})$/.test(hostname);
}
