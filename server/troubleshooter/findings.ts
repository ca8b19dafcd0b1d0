import type { NetworkCheckResult } from '../../shared/network-checks';

export type Finding = Pick<NetworkCheckResult, 'status' | 'detail' | 'suggestion'>;

export const pass = findingOf('pass');
export const warn = findingOf('warn');
export const fail = findingOf('fail');
export const skip = findingOf('skip');

/** Devices on one network need no service, so its absence must not read as a fault. */
export const NO_SERVICE = skip(
  'No cloud service is set (ORVEL_SERVICES_URL). Devices on one network need none.',
);

export const LOOPBACK_ONLY = skip('Skipped — ORVEL_LOOPBACK_ONLY keeps this host off the network.');

function findingOf(status: Finding['status']) {
  return (detail: string, suggestion?: string): Finding => ({
    status,
    detail,
    ...(suggestion && { suggestion }),
  });
}
