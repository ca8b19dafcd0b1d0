// A host with real encrypted stores behind the real loopback server.

import { getTableContainer } from '../../sdk/context/current';
import { userVar } from '../../sdk/data/settings/persistent-var';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { setupConsoleLogsProxy } from '../../sdk/logging/console-proxy';
import type { Field } from '../../sdk/orm/types';
import { storeFilePath } from '../../server/database/paths';
import { getClientToken } from '../../server/loopback/client-token';
import { setupFrontendServer } from '../../server/loopback/frontend-server';
import { serveCommands } from '../support/commands';
import { NOTES, type Note, notesMetaData } from '../support/notes-table';
import { testUserContext } from '../support/user-context';

export interface HostSetup {
  userId: string;
  groupId?: string;
  /**
   * Without it a default is used that is the same at each start, so a later host can open the
   * store of an earlier one.
   */
  dbSecret?: string;
  moreFields?: Field[];
  /** The host lacks the package, and has only what its store says about the table. */
  lacksDefinition?: boolean;
}

export const commands = {
  // Comes before the other commands, which need the user context and the tables that it sets up.
  async start({ userId, groupId, dbSecret, moreFields = [], lacksDefinition }: HostSetup) {
    const userContext = await testUserContext({ userId, dbSecret, isSingleton: true });
    // The version follows the number of added fields: 0 with none and 1 with one, so a host with a
    // new field counts as newer than the store it opens.
    const metaData = notesMetaData({ versionNumber: moreFields.length }, moreFields);
    // The set drops the repeated id when there is no group, so that each context is prepared once.
    for (const id of new Set([userId, groupId ?? userId])) {
      const dataContext = userContext.getDataContext(id);
      // Opens only the table of stored definitions. What is known about the notes then has to come
      // from an earlier host.
      if (lacksDefinition) TableDefinitions(dataContext);
      else dataContext.tableContainer.registerTableDefinition({ metaData });
    }
    // Marks the text in a way that a test can recognise: `plain` becomes `<plain>`.
    rpcServerCalls.encryptData = async (text) => `<${text}>`;
    // Comes after the tables and `encryptData`, so that no client gets in before they are ready.
    await setupFrontendServer();
    return { token: getClientToken(), storePath: storeFilePath(userId) };
  },
  save: (note: Note) => getTableContainer().getTable(NOTES).save(note),
  // Passes over the table's own save and writes to its source, which a client hears as a `remote`
  // change where `save` gives a `local` one.
  saveBelowTable: (note: Note) => getTableContainer().getTable(NOTES).dataSource.save(note),
  count: () => getTableContainer().getTable(NOTES).count(),
  async setSetting(name: string, value: string) {
    const variable = await userVar<string>(name).loadingPromise;
    variable(value);
    await variable.loadingPromise;
  },
  // Stores the row under an id that the caller picks, not under the one derived from the setting's
  // name.
  saveLegacySetting: (persistentVarId: string, name: string, value: string) =>
    PersistentVars().save({ persistentVarId, name, scope: 'user', value: { value } }),
  settingRows: () => PersistentVars().list({ scope: 'user' }, { sortBy: ['name'] }),
  keepConsole: () => setupConsoleLogsProxy('host'),
};

serveCommands(commands);
