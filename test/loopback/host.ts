// A host whose "table" methods and contract channel echo, fail or hang, as the caller asks.
import type { IContractTransport } from '../../sdk/contracts/types';
import { emit } from '../../sdk/events/events';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { errorMessage } from '../../sdk/util/errors';
import { getClientToken } from '../../server/loopback/client-token';
import { type FrontendServer, setupFrontendServer } from '../../server/loopback/frontend-server';
import { serveCommands } from '../support/commands';
import { behave, behaviours } from './behaviours';

/**
 * A transport stays in this set until its router is disposed, so routerCount shows whether
 * reconnections have left old routers behind.
 */
const transports = new Set<IContractTransport>();
let server: FrontendServer;

function createRouter(transport: IContractTransport) {
  transports.add(transport);
  transport.on('contractCall', behave);
  return { dispose: () => transports.delete(transport) };
}

export const commands = {
  async listen() {
    server = await setupFrontendServer({ createRouter });
    return getClientToken();
  },
  stopListening: () => server.dispose(),
  serveTables() {
    // The context and table name are ignored and the method name picks the behaviour: a call of
    // 'echo' on 'Notes' with 1 becomes behave('echo', 1).
    rpcServerCalls.tableMethodCall = async (_context, _table, method, ...args) =>
      behave(method, ...args);
  },
  emit: (name: string, data: unknown) => emit({ name, data }),
  // Takes the oldest transport in the set, so a client must be connected first. A rejection comes
  // back as its message, which a test can compare as plain text.
  callClient: (behaviour: string) =>
    [...transports][0]!.emit('contractCall', behaviour).catch(errorMessage),
  routerCount: () => transports.size,
  behaviours: () => behaviours,
};

serveCommands(commands);
