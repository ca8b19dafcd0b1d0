/*
 * Lists a store's tables by joining two sources: the schema in the file and the tables the
 * container has registered. Row counts and sizes are then looked up by table name, and a name
 * without an entry shows 0. Sizes are measured where SQLite can do so, and otherwise derived from
 * the row counts, which is why the counts must be there first. Both kinds of numbers come through
 * the same bounded reader.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { databaseOfStore } from '../../sdk/data/store-database';
import { quoteIdentifier, quoteText } from '../../sdk/orm/sql/quoting';
import type { SqlDatabase } from '../../sdk/orm/types';
import type { ExplorerTable } from '../../shared/data-explorer';
import { readBoundedQuery } from '../database/bounded-query';

type NumbersByName = Map<string, number>;

/** The store's tables with their sizes, the registered ones first. What can't be read counts as 0. */
export async function listTables(dataContext: DataContext): Promise<ExplorerTable[]> {
  const database = databaseOfStore(dataContext);
  const stored = await readSchema(database);
  const registered = await registeredNames(dataContext, stored);
  // Neither of these needs the other, so they run side by side. Only the estimate below has to
  // wait for the counts.
  const [rowCounts, measured] = await Promise.all([
    countRows(
      database,
      stored.map(({ name }) => name),
    ),
    measure(database),
  ]);
  // Only undefined leads to the estimate; an empty map would pass for a measurement.
  const sizes = measured ?? (await estimateSizes(database, rowCounts));
  const describe = (tableName: string) => ({
    tableName,
    type: 'table' as const,
    rowCount: rowCounts.get(tableName) ?? 0,
    bytes: sizes.get(tableName) ?? 0,
  });
  // A name in both sources appears once, as registered. Only the others carry their SQL.
  return [
    ...registered.map((name) => ({ ...describe(name), isRegistered: true })),
    ...stored
      .filter(({ name }) => !registered.includes(name))
      .map(({ name, sql }) => ({ ...describe(name), isRegistered: false, sql })),
  ];
}

async function readSchema(database: SqlDatabase): Promise<{ name: string; sql: string }[]> {
  try {
    return await database.all(
      "SELECT name, sql FROM sqlite_master WHERE type = 'table' ORDER BY name",
    );
  } catch (error) {
    // With an empty schema the registered tables are still listed, though with no rows counted.
    console.error('[Data Explorer] Error getting raw tables:', error);
    return [];
  }
}

/** The registered tables' names, without the deleted ones that the container knows until the next start. */
async function registeredNames(
  { tableContainer }: DataContext,
  stored: { name: string }[],
): Promise<string[]> {
  const goneNames = new Set(
    (await tableContainer.getDeletedTableDefinitions()).map(({ name }) => name),
  );
  // A deleted name that the file still has a table for isn't gone. If "notes" and "tasks" are
  // deleted but "notes" is stored, only "tasks" is left out.
  for (const { name } of stored) goneNames.delete(name);
  return tableContainer
    .getAllTables()
    .map(({ tableName }) => tableName)
    .filter((name) => !goneNames.has(name));
}

/** Counts the rows of all tables at once. When that fails, in halves, until the table at fault is alone. */
async function countRows(database: SqlDatabase, names: string[]): Promise<NumbersByName> {
  // VALUES with nothing after it is a syntax error, so no names means no query.
  if (names.length === 0) return new Map();
  const counts = names.map(
    (name) => `(${quoteText(name)}, (SELECT count(*) FROM ${quoteIdentifier(name)}))`,
  );
  try {
    return await readNumbers(database, `VALUES ${counts.join(', ')}`);
  } catch {
    // The table at fault gets no entry, and the caller shows it with 0 rows.
    if (names.length === 1) return new Map();
    // Slicing drops the fraction: of five names, 2.5 becomes 2, so two go first and three after.
    // No name is lost or counted twice, and each half is shorter, so the recursion ends.
    const others = names.slice(names.length / 2);
    const firsts = names.slice(0, names.length / 2);
    return new Map([
      ...(await countRows(database, firsts)),
      ...(await countRows(database, others)),
    ]);
  }
}

async function measure(database: SqlDatabase): Promise<NumbersByName | undefined> {
  try {
    // Aggregated, dbstat gives one row with the total bytes for each table or index instead of one
    // for each page.
    return await readNumbers(database, 'SELECT name, pgsize FROM dbstat WHERE aggregate = TRUE');
  } catch {
    console.log('[Data Explorer] dbstat not available, using PRAGMA-based estimation');
    return undefined;
  }
}

/** Shares the file's size out by the number of rows. */
async function estimateSizes(
  database: SqlDatabase,
  rowCounts: NumbersByName,
): Promise<NumbersByName> {
  const totalRows = [...rowCounts.values()].reduce((sum, count) => sum + count, 0);
  // Prevents a division by zero when all tables are empty or none could be counted.
  if (totalRows === 0) return new Map();
  const { page_size: pageSize = 4096, page_count: pageCount = 0 } =
    (await database.get<Record<string, number>>(
      'SELECT * FROM pragma_page_size, pragma_page_count',
    )) ?? {};
  const fileSize = pageSize * pageCount;
  console.log(`[Data Explorer] Total DB size: ${fileSize} bytes (${pageSize} * ${pageCount})`);
  // With 100 pages of 4096 bytes, the file has 409,600 bytes; a table with 30 of 120 rows gets a
  // quarter, 102,400. Rounding may leave the sum a little off the file's size.
  return new Map(
    [...rowCounts].map(([name, count]) => [name, Math.round((count / totalRows) * fileSize)]),
  );
}

/** Reads numbers by name, apart from the host, since both counting and measuring visit every page. */
async function readNumbers(database: SqlDatabase, sql: string): Promise<NumbersByName> {
  // A result over the limit throws instead of coming back cut short, so the map never holds just
  // part of an answer.
  const { rows } = await readBoundedQuery(database, sql);
  return new Map(rows.map(([name, number]) => [String(name), Number(number)]));
}
