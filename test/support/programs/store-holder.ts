// A program that writes to a personal store and keeps it open.
import { serveCommands } from '../commands';
import { testDatabase } from '../database';

export const commands = {
  exec: (userId: string, sql: string) => testDatabase({ userId }).exec(sql),
};

serveCommands(commands);
