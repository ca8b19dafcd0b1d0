// A table call the whole way: client table, link, host table, encrypted store, and back.
import { io } from 'socket.io-client';
import { setDefaultClientUserContext } from '../sdk/context/client-user-context';
import { getTableContainer } from '../sdk/context/current';
import { HostLink } from '../shared/host-link';
import { freePort } from '../test/support/free-port';
import { NOTES, notesMetaData } from '../test/support/notes-table';
import { startProgram } from '../test/support/program';
import { race, report } from './measure';
import type { commands } from './programs/table-calls-host';

const CALLS = 500;
const ROUNDS = 31;

/**
 * The ports are chosen here because both processes need them: the host's goes in through its
 * environment, the bare one as an argument of start.
 */
const [port, barePort] = await Promise.all([freePort(), freePort()]);
const host = await startProgram<typeof commands>('bench/programs/table-calls-host.ts', {
  env: { FRONTEND_PORT: String(port) },
});
const { token, userId, noteId } = await host.call('start', barePort);
const link = new HostLink({ port, getToken: () => token });
// Calls are timed over a standing connection, so the link has to be up before the race.
await new Promise((resolve) => link.connected.subscribe(resolve));
const bareSocket = io(`ws://127.0.0.1:${barePort}`, { transports: ['websocket'] });
// The default user must be set before the table container is asked for, since that depends on the
// current context.
setDefaultClientUserContext(userId);
const notes = getTableContainer().getTable(notesMetaData());

const timing = await race(
  () => repeat(() => notes.get(noteId)),
  () => repeat(() => bareSocket.emitWithAck('tableMethodCall', userId, NOTES, 'get', noteId, {})),
  ROUNDS,
);
report({
  name: 'table: a stored row read by a second process',
  ...timing,
  aim: 1.3,
  per: [CALLS, 'calls'],
});

// Both clients close before the host they are connected to is stopped.
link.dispose();
bareSocket.close();
await host.stop();

/**
 * Each call waits for the one before, so 500 calls measure round trips and not how many fit in
 * parallel.
 */
async function repeat(call: () => Promise<unknown>): Promise<void> {
  for (let done = 0; done < CALLS; done++) await call();
}
