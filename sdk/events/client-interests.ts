import { z } from 'zod';
import { ReferenceCounts } from './reference-counts';
import { isClient, rpcServerCalls } from './rpc';

// Counted, since several clients may want one name. One that is gone for a moment does not register again.
const names = new ReferenceCounts();
const prefixes = new ReferenceCounts();

if (!isClient) {
  rpcServerCalls.subscribeEvents = forEachKey((name) => names.raise(name));
  rpcServerCalls.unsubscribeEvents = forEachKey((name) => names.lower(name));
  rpcServerCalls.subscribePrefixes = forEachKey((prefix) => prefixes.raise(prefix));
  rpcServerCalls.unsubscribePrefixes = forEachKey((prefix) => prefixes.lower(prefix));
}

/** Whether some client has asked the host for events of this name. */
export function isWantedByClients(eventName: string): boolean {
  if (names.has(eventName)) return true;
  for (const prefix of prefixes.keys()) if (eventName.startsWith(prefix)) return true;
  return false;
}

function forEachKey(apply: (key: string) => void): (keys: unknown) => Promise<void> {
  return async (keys) => {
    for (const key of z.array(z.string()).parse(keys)) apply(key);
  };
}
