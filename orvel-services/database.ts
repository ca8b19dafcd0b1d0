import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';

export type ServiceDatabase = Database.Database;

/** The service's one file. Each duty makes its own tables in it. */
export function openDatabase(folder: string): ServiceDatabase {
  const database = new Database(join(folder, 'services.sqlite'));
  database.pragma('journal_mode = WAL');
  // A sender forgets a letter once we have said that we took it.
  database.pragma('synchronous = FULL');
  return database;
}
