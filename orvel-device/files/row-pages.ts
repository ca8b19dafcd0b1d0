import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import { filesMetaData } from '../../sdk/data/files/files-table';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import type { Row, SqlDatabase } from '../../sdk/orm/types';
import { nextTurn } from '../../sdk/util/timers';

const PAGE_SIZE = 200;

export interface PagedQuery {
  select: string;
  from: string;
  where?: string;
  /** A unique, indexed column that `select` includes. */
  keyName: string;
}

/** Reads a table of any size, and lets everything else run between two pages. */
export async function* rowPages<T extends Row = Row>(
  db: Pick<SqlDatabase, 'all'>,
  { select, from, where = '1', keyName }: PagedQuery,
): AsyncGenerator<T[]> {
  const key = quoteIdentifier(keyName);
  for (let after: unknown; ; await nextTurn()) {
    const isFirst = after === undefined;
    const page = await db.all<T>(
      `SELECT ${select} FROM ${from} WHERE (${where}) ${isFirst ? '' : `AND ${key} > ?`}
        ORDER BY ${key} LIMIT ${PAGE_SIZE}`,
      isFirst ? [] : [after],
    );
    if (page.length === 0) return;
    after = page.at(-1)![keyName];
    yield page;
  }
}

/** A store's files in id order, read past the table so that a removed group's can be had too. */
export async function* filePages(db: SqlDatabase): AsyncGenerator<FileRow[]> {
  if ((await columnsOf(db, filesTableName)).length === 0) return;
  const source = new SQLDataSource<FileRow>(db, filesMetaData);
  const query = { select: '*', from: filesTableName, keyName: source.primaryKeyName };
  for await (const page of rowPages<FileRow>(db, query)) {
    yield page.map((row) => source.sqlRecordToJsRecord(row));
  }
}

/** The table's columns, none when the store lacks it. */
export function columnsOf(
  db: SqlDatabase,
  tableName: string,
): Promise<{ name: string; pk: number }[]> {
  return db.all('SELECT name, pk FROM pragma_table_info(?)', [tableName]);
}
