// The far end of the link's bench: the real server, and a bare one that gives the same answers.
import { rpcServerCalls } from '../../sdk/events/rpc';
import { serveCommands } from '../../test/support/commands';
import { serveLinks } from './link-servers';

export const commands = {
  async listen(barePort: number) {
    rpcServerCalls.tableMethodCall = async (_context, _table, _method, value) => value;
    return serveLinks(barePort, (_context, _table, _method, value, acknowledge) =>
      acknowledge(value),
    );
  },
};

serveCommands(commands);
