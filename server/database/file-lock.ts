import { truncateSync } from 'node:fs';
import Database from 'better-sqlite3-multiple-ciphers';

export interface FileLock {
  release(): void;
}

// A connection that was collected as garbage would give its lock up.
const heldConnections = new Set<Database.Database>();

/** Takes the lock; nothing while another holds it. An open SQLite transaction, so it ends with its holder. */
export function tryLockFile(path: string): FileLock | undefined {
  const connection = new Database(path, { timeout: 0 });
  try {
    // Two that start at once could both fail to get an exclusive lock. One of them gets this.
    connection.exec('BEGIN IMMEDIATE');
  } catch (error) {
    connection.close();
    const code = error instanceof Database.SqliteError ? error.code : undefined;
    if (code === 'SQLITE_BUSY') return undefined;
    if (code !== 'SQLITE_NOTADB') throw error;
    // A lock file is empty, but for what a failing disk has put there. Emptied in place, it stays locked for its holder.
    truncateSync(path);
    return tryLockFile(path);
  }
  heldConnections.add(connection);
  return {
    release() {
      if (heldConnections.delete(connection)) connection.close();
    },
  };
}
