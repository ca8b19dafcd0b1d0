import type { SqlDatabase, TransactionalDatabase } from '../types';

export function isTransactional(db: SqlDatabase): db is TransactionalDatabase {
  return db.runInTransaction !== undefined;
}

/** Wait for it before synchronous writes: only an asynchronous call opens a closed database. */
export function whenWritable(db: SqlDatabase): Promise<unknown> {
  return db.whenWritable?.() ?? db.get('SELECT 1');
}

/** Guards SQL that a person typed. */
export async function assertReadOnlyQuery(db: SqlDatabase, sql: string): Promise<void> {
  if (!db.isReadOnlyQuery) throw new Error("This database can't check that a query is read-only");
  if (await db.isReadOnlyQuery(sql)) return;
  throw new Error(
    'Only read-only queries are allowed: SELECT, WITH ... SELECT, or a PRAGMA that reads',
  );
}
