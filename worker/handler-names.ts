// The names under which the guest registers handlers, and by which the host invokes them.

export interface ConsumedEventAddress {
  member: string;
  contractId: string;
  version: number;
  name: string;
  /** The name of a table's event. Other members have none. */
  event?: string;
}

export function toolHandlerName(contractId: string, version: number, toolName: string): string {
  return `tool:${contractId}@${version}:${toolName}`;
}

export function subscriptionKey(address: ConsumedEventAddress): string {
  const { member, contractId, version, name, event = null } = address;
  return JSON.stringify([member, contractId, version, name, event]);
}

export function notifyHandlerName(address: ConsumedEventAddress): string {
  return `notify:${subscriptionKey(address)}`;
}

export function variableWatchHandlerName(scope: string, name: string): string {
  return `pvar:${JSON.stringify([scope, name])}`;
}

export function tableWatchHandlerName(tableName: string): string {
  return `table:${JSON.stringify([tableName])}`;
}
