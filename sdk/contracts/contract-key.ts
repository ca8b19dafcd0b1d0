import type { ContractVersion } from './types';

/** The key of every map that is kept by contract version. */
export function contractKey(contractId: string, version: number): string {
  return `${contractId}@${version}`;
}

export function keyOfContract({ contractId, version }: ContractVersion): string {
  return contractKey(contractId, version);
}
