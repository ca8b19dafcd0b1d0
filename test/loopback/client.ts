// A remote client, as the window is one.
import { isDeepStrictEqual } from 'node:util';
import type { IContractTransport } from '../../sdk/contracts/types';
import { subscribe, subscribePrefix } from '../../sdk/events/events';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { HostLink } from '../../shared/host-link';
import { serveCommands } from '../support/commands';
import { behave, behaviours } from './behaviours';

const transports = new Set<IContractTransport>();
const connectErrors: string[] = [];
const endsByName = new Map<string, (() => unknown)[]>();
let token: string;
let link: HostLink;

/**
 * The link calls this for a transport it brings up, and the returned function when it goes.
 * Requests from the host are answered by behave as long as it is registered.
 */
function registerTransport(transport: IContractTransport) {
  transports.add(transport);
  const stopAnswering = transport.on('contractCall', behave);
  return () => {
    stopAnswering();
    transports.delete(transport);
  };
}

/**
 * Two ways to the host for the same behaviour: as the method name of a table call, or as a
 * contract call over the first transport, which must be registered by then.
 */
const roads = {
  table: (behaviour: string, value?: unknown) =>
    rpcServerCalls.tableMethodCall('me', 'Notes', behaviour, value),
  contract: (behaviour: string, value?: unknown) =>
    [...transports][0]!.emit('contractCall', behaviour, value),
};

export const commands = {
  connect(port: number, firstToken: string) {
    token = firstToken;
    link = new HostLink({
      port,
      // Read through a function, so a token set later counts for the next attempt to connect.
      getToken: () => token,
      registerTransport,
      onConnectError: (error) => connectErrors.push(error.message),
    });
  },
  dispose: () => link.dispose(),
  setToken(next: string) {
    token = next;
  },
  state: () => ({ isConnected: link.connected(), transportCount: transports.size, connectErrors }),
  // Failures come back as data: an Error as its message, anything else as it was thrown.
  call: (road: keyof typeof roads, behaviour: string, value?: unknown) =>
    roads[road](behaviour, value).catch((failure) =>
      failure instanceof Error ? { error: failure.message } : { text: failure },
    ),
  // Sends each value to the host and back and returns the indexes of those that differ, so an
  // empty list means that all survived. Among them are a cycle, large binaries, an object shaped
  // like Socket.IO's own binary placeholder, and plain data with an error field.
  async valuesChangedOnTheWay(road: keyof typeof roads) {
    const loop: Record<string, unknown> = { at: new Date(5), $in: [undefined] };
    loop.itself = loop;
    const values = [
      undefined,
      null,
      Number.NaN,
      Infinity,
      new Uint8Array(2e6),
      Array.from({ length: 12 }, (_, index) => new Uint8Array(5000).fill(index)),
      [new Uint8Array(5000), { _placeholder: true, num: 7 }],
      loop,
      { error: 'only data' },
    ];
    const echoes = await Promise.all(values.map((value) => roads[road]('echo', value)));
    return values.flatMap((value, index) => (isDeepStrictEqual(value, echoes[index]) ? [] : index));
  },
  subscribe(name: string) {
    const { unsubscribe } = subscribe(name, ({ data }) => behave(data));
    endsByName.set(name, [...(endsByName.get(name) ?? []), unsubscribe]);
  },
  // Ends the newest subscription of that name first, and does nothing when none is left.
  unsubscribe: (name: string) => endsByName.get(name)?.pop()?.(),
  subscribePrefix(prefix: string) {
    subscribePrefix(prefix);
    subscribe(
      ({ name }) => name.startsWith(prefix),
      ({ data }) => behave(data),
    );
  },
  /** The host has seen everything that was sent before. */
  settle: () => rpcServerCalls.flushDatabases(),
  behaviours: () => behaviours,
};

serveCommands(commands);
