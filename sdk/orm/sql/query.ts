import { parseSortKey } from '../query/sort-order';
import type { DataFilter, ITableMetaData, QueryOptions, SortBy } from '../types';
import { ALWAYS_TRUE, boundedSql, containsCondition, filterCondition, group } from './filter';
import { quoteIdentifier } from './quoting';

export interface SqlQuery extends QueryOptions {
  table: { tableName: string; metaData: Pick<ITableMetaData, 'fields'> };
  filter?: DataFilter;
  /** Whether `allInTime` runs the query. */
  isInTime?: boolean;
}

/** The SQL function that breaks off a query which takes too long. It is called for each row. */
export const IN_TIME = 'is_in_time';

export const DEFAULT_PAGE_SIZE = 100;

/** Writes a query as SQL. With `params`, the filter's compared values go there, and the text has placeholders. */
export function dataQueryToSqliteQuery(query: SqlQuery, params?: unknown[]): string {
  return ['SELECT', '  *', ...clauses(query, params)].join('\n');
}

export function dataQueryToSqliteCount(query: SqlQuery, params?: unknown[]): string {
  return ['SELECT COUNT(*) as cnt', ...clauses(query, params)].join('\n');
}

/** The condition for the query's text search, or an empty text when there is nothing to search for. */
export function dataFilterToSqliteTextSearch(query: SqlQuery): string {
  const { table, textSearch, textSearchExact } = query;
  if (!textSearch?.trim()) return '';
  const columns = table.metaData.fields.map(({ name }) => quoteIdentifier(name));
  const inAnyColumn = (text: string) =>
    group(
      boundedSql(columns, (column) => containsCondition(column, text)),
      'OR',
    );
  if (textSearchExact) return inAnyColumn(textSearch);
  return group(boundedSql(textSearch.trim().split(/\s+/), inAnyColumn), 'AND');
}

function clauses(query: SqlQuery, params?: unknown[]): string[] {
  const where = condition(query, params);
  return [
    `FROM ${quoteIdentifier(query.table.tableName)}`,
    `WHERE ${query.isInTime ? `${IN_TIME}() AND (${where})` : where}`,
    `ORDER BY ${order(query.sortBy)}`,
    ...paging(query),
  ];
}

function condition(query: SqlQuery, params?: unknown[]): string {
  let filter = filterCondition(query.filter ?? {}, params);
  if (filter === '()') {
    console.warn("dataQueryToSqliteQuery: where clause is empty, using '1=1'");
    filter = ALWAYS_TRUE;
  }
  const search = dataFilterToSqliteTextSearch(query);
  if (!search) return filter;
  return filter === ALWAYS_TRUE ? search : `(${filter}) AND (${search})`;
}

function order(sortBy: SortBy | undefined): string {
  if (!sortBy?.length) return '1';
  return sortBy
    .map(parseSortKey)
    .map(({ name, isDescending }) => `${quoteIdentifier(name)} ${isDescending ? 'DESC' : 'ASC'}`)
    .join(', ');
}

function paging({ page, pageSize }: QueryOptions): string[] {
  if ((page ?? pageSize ?? null) === null) return [];
  const limit = Math.round(pageSize ?? 0) || DEFAULT_PAGE_SIZE;
  const pageNumber = Math.round(page ?? 0) || 1;
  return [`LIMIT ${limit}`, `OFFSET ${limit * (pageNumber - 1)}`];
}
