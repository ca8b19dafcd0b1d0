import type { ContractProviderEndpoint } from '../types';

const NAME = 'RetiredContractProviderEndpointError';

/** Raised, before anything has run, by an endpoint whose provider was replaced since it was made. */
export class RetiredContractProviderEndpointError extends Error {
  override readonly name = NAME;
  readonly endpoint: ContractProviderEndpoint;

  constructor(endpoint: ContractProviderEndpoint) {
    super('Host contract endpoint has been retired');
    this.endpoint = endpoint;
  }
}

/** Whether the error retires this very endpoint. Any other comes out of a tool that had already begun. */
export function isRetirementOf(endpoint: ContractProviderEndpoint, error: unknown): boolean {
  return (
    error instanceof Error &&
    error.name === NAME &&
    'endpoint' in error &&
    error.endpoint === endpoint
  );
}
