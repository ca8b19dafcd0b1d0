// A remote client, as the window is one: its tables reach the host over the loopback link.
import { setDefaultClientUserContext } from '../../sdk/context/client-user-context';
import { getUserContext } from '../../sdk/context/current';
import { userVar } from '../../sdk/data/settings/persistent-var';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { setupConsoleLogsProxy } from '../../sdk/logging/console-proxy';
import type { Row, SaveOptions } from '../../sdk/orm/types';
import { HostLink } from '../../shared/host-link';
import { serveCommands } from '../support/commands';
import { NOTES, type Note, notesMetaData } from '../support/notes-table';

/**
 * Filled by the two subscriptions that connect makes, in order of arrival, and not emptied between
 * commands, so a test compares the whole history.
 */
const heard: string[] = [];

/**
 * Passes the full metadata and not just the name, since this program registers no table definition
 * beforehand.
 */
async function notes(groupId?: string) {
  const { tableContainer } = (await getUserContext()).getDataContext(groupId);
  return tableContainer.getTable<Note>(notesMetaData());
}

export const commands = {
  async connect(port: number, token: string, userId: string) {
    // Settles on whichever comes first. A connection error rejects the promise, which is how a
    // wrong token gets back to the test as a failed `connect`.
    await new Promise((resolve, onConnectError) => {
      new HostLink({ port, getToken: () => token, onConnectError }).connected.subscribe(resolve);
    });
    setDefaultClientUserContext(userId);
    (await notes()).dataChanged.subscribe(({ source, op, dataObject }) =>
      heard.push(`${source} ${op} ${dataObject.title}`),
    );
    // The check of groupId leaves the user's own rows to the subscription above, or a change to
    // them could be noted twice.
    (await getUserContext()).subscribeToDataChangedAcrossAllGroups<Note>(NOTES, (change) => {
      if (change.dataContext.groupId) heard.push(`group ${change.data.dataObject.title}`);
    });
    await rpcServerCalls.flushDatabases(); // answered after the subscriptions have arrived
  },
  heard: () => heard,
  save: async (note: Note, options?: SaveOptions, groupId?: string) =>
    (await notes(groupId ?? undefined)).save(note, options),
  delete: async (noteId: string) => (await notes()).delete(noteId),
  list: async (): Promise<Row[]> => (await notes()).list({}, { sortBy: ['title'] }),
  async saveDated(count: number) {
    // Row 0 is dated at the epoch and each next one a second later, so the order is known and no
    // two dates are equal.
    const dated = Array.from({ length: count }, (_, index) => ({
      noteId: '',
      title: `$${index}`,
      createdAt: new Date(index * 1000),
    }));
    await (await notes()).bulkSave(dated);
  },
  // Reads the cursor to its end, so pageSize alters how the rows are fetched and not what is
  // returned.
  async secondsNewestFirst(pageSize: number) {
    const seconds: number[] = [];
    for await (const note of (await notes()).cursor({}, { sortBy: ['-createdAt'], pageSize })) {
      seconds.push(note.createdAt!.getTime() / 1000);
    }
    return seconds;
  },
  /** Anything at all, past the client's own checks. */
  callHost: (...call: unknown[]): Promise<unknown> =>
    Reflect.apply(rpcServerCalls.tableMethodCall, undefined, call),
  // The promise gives the variable itself, which returns its value when called without an
  // argument.
  setting: async (name: string) => (await userVar<string>(name).loadingPromise)(),
  async setSetting(name: string, value: string, isSecret = false) {
    const variable = await userVar<string>(name, { isSecret }).loadingPromise;
    variable(value);
    // Waits once more after the assignment, so that the command does not answer before the write
    // has settled.
    await variable.loadingPromise;
  },
  log(message: string) {
    // Has to come before the message, as only what is logged afterwards passes through the proxy.
    // The host shows such a line with the tag `[ui]`.
    setupConsoleLogsProxy('ui');
    console.log(message);
  },
};

serveCommands(commands);
