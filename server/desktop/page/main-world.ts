// Runs among the page's own scripts, before the first of them, and gives the page its two objects.
import { fromJSONString, toJSONString } from '../../../sdk/util/serial-json';
import {
  BRIDGE_CHANNELS,
  type HostChannel,
  type HostChannelCallback,
} from '../../../shared/desktop-bridge';
import { BRIDGE_EVENT, type BridgeDelivery, type BridgeRequest } from './messages';

declare const hostFacts: { platform: string; settings: Record<string, string | undefined> };

const callsById = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
const callbacksByChannel = new Map<string, HostChannelCallback[]>();
// A link that starts the application arrives long before the page has mounted its listener.
const unheardByChannel = new Map<string, unknown[][]>();
let lastId = 0;

/**
 * The event is dispatched synchronously, so the listener in the isolated world has taken its port
 * before the next line runs. That listener hears only one such event.
 */
const { port1: farWorld, port2 } = new MessageChannel();
dispatchEvent(new MessageEvent(BRIDGE_EVENT, { ports: [port2] }));
farWorld.onmessage = ({ data }) => receive(fromJSONString(data));

expose('desktopAPI', {
  ...hostFacts,
  ...requests('getPort', 'getClientToken'),
  networkViewer: requests('runDiagnostics'),
  dataExplorer: requests(
    'getCurrentContext',
    'getAllTables',
    'executeQuery',
    'compactDatabase',
    'resetChangeTracking',
    'deleteTable',
    'getDeletedTables',
  ),
});

expose('hostChannel', {
  on(channel, callback) {
    // A new array replaces the old one, so a callback that adds another listener does not disturb
    // the loop in `deliver` that is calling it.
    callbacksByChannel.set(channel, [...(callbacksByChannel.get(channel) ?? []), callback]);
    const unheard = unheardByChannel.get(channel) ?? [];
    // The callback is registered and the store emptied before the replay. Should the callback
    // remove the listeners midway, `deliver` stores the remaining messages afresh, and they are
    // kept.
    unheardByChannel.delete(channel);
    for (const args of unheard) deliver(channel, args);
  },
  send: (channel, ...args) => post({ channel, args }),
  removeAllListeners: (channel) => void callbacksByChannel.delete(channel),
} satisfies HostChannel);

function expose(name: string, value: object): void {
  // Without `writable` or `configurable`, later scripts can neither replace nor delete the
  // property. Freezing is shallow, which is why `requests` freezes its own result.
  Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true });
}

function requests(...names: (keyof typeof BRIDGE_CHANNELS)[]): object {
  const members = names.map((name) => [
    name,
    (...args: unknown[]) => ask(BRIDGE_CHANNELS[name], args),
  ]);
  return Object.freeze(Object.fromEntries(members));
}

function ask(channel: string, args: unknown[]): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const id = ++lastId;
    // An answer comes in a later task, so the call may be registered after posting. If
    // `toJSONString` throws, the promise rejects and no entry stays behind.
    post({ id, channel, args });
    callsById.set(id, { resolve, reject });
  });
}

function post(request: BridgeRequest): void {
  farWorld.postMessage(toJSONString(request));
}

function receive(delivery: BridgeDelivery): void {
  if ('channel' in delivery) {
    deliver(delivery.channel, delivery.args);
    return;
  }
  const call = callsById.get(delivery.id);
  callsById.delete(delivery.id);
  if ('error' in delivery) call?.reject(new Error(delivery.error));
  else call?.resolve(delivery.value);
}

function deliver(channel: string, args: unknown[]): void {
  const callbacks = callbacksByChannel.get(channel);
  // Two messages without a listener are stored as [first, second] and replayed in that order.
  // After `removeAllListeners`, storing starts again.
  if (!callbacks) unheardByChannel.set(channel, [...(unheardByChannel.get(channel) ?? []), args]);
  for (const callback of callbacks ?? []) {
    try {
      callback({ channel }, ...args);
    } catch (error) {
      // Reports the failure as an uncaught error would be, while the remaining callbacks still
      // run.
      reportError(error);
    }
  }
}
