// The names under which the host invokes the handlers that are no tools.

export function contractMemberHandlerName(contract: unknown, member: unknown): string {
  return `contract:${JSON.stringify([contract, member])}`;
}

export function contractDeliveryHandlerName(contract: unknown, delivery: unknown): string {
  return `deliver:${JSON.stringify([contract, delivery])}`;
}

/** The handler that takes a consumer's new value for an observable that no variable holds. */
export function observableWriterHandlerName(
  contractId: string,
  version: number,
  observableName: string,
): string {
  return contractMemberHandlerName(`${contractId}@${version}`, `observable:${observableName}`);
}
