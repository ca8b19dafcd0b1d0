import { chmodSync, closeSync, openSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';

export type ServiceDatabase = Database.Database;

const FILE_NAME = 'services.sqlite';

/** The service's one file. Each duty makes its own tables in it. */
export function openDatabase(folder: string): ServiceDatabase {
  const path = join(folder, FILE_NAME);
  closeSync(openSync(path, 'a'));
  // The database holds recovery addresses, and whoever made the folder may have let others read it. SQLite
  // gives each log the file's own mode; one that a crash has left keeps its earlier one.
  for (const name of readdirSync(folder)) {
    if (name.startsWith(FILE_NAME)) chmodSync(join(folder, name), 0o600);
  }
  const database = new Database(path);
  database.pragma('journal_mode = WAL');
  // A sender forgets a letter once we have said that we took it.
  database.pragma('synchronous = FULL');
  return database;
}
