// A program that writes to a personal store and keeps it open.
import type { DBServer } from '../../../server/database/db-server';
import { serveCommands } from '../commands';
import { testDatabase } from '../database';

let store: DBServer | undefined;

export const commands = {
  exec(userId: string, sql: string) {
    store ??= testDatabase({ userId });
    return store.exec(sql);
  },
};

serveCommands(commands);
