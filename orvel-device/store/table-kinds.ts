import { isDeviceScope } from '../../sdk/data/settings/names';
import type { ITableMetaData, Row } from '../../sdk/orm/types';
import type { CommitSummary } from './commit';

export interface NamedTable {
  readonly tableName: string;
  readonly metaData: ITableMetaData;
}

export const DEFINITIONS_TABLE = 'TableDefinitions';
export const DEVICES_TABLE = 'Devices';
export const MEMBERS_TABLE = 'GroupMembers';
export const USERS_TABLE = 'Users';
export const VARIABLES_TABLE = 'PersistentVars';

/** The tables whose rows decide who may read and write a group. */
const AUTHORITY_TABLES = [USERS_TABLE, 'Groups', MEMBERS_TABLE];

export const SIGNED_TABLES: ReadonlySet<string> = new Set([
  ...AUTHORITY_TABLES,
  'Packages',
  'PackageVersions',
]);

/** The tables whose rows several people sign, of whom only some may overrule each other. */
const RANKED_TABLES = new Set(['Groups', MEMBERS_TABLE, 'Packages', 'PackageVersions']);

/** The tables that a host reads whole at each start. Their rows are kept small, or it would not start any more. */
const TABLES_READ_AT_START = new Set([...SIGNED_TABLES, DEFINITIONS_TABLE, DEVICES_TABLE, 'Tools']);

/** The built-in tables that only people and packages write. Devices fill the others. */
const AUTHORED_TABLES = new Set([VARIABLES_TABLE, 'Files', 'PeerTypes', 'ToolTests']);

export function hasSignedRows({ tableName, metaData }: NamedTable): boolean {
  return SIGNED_TABLES.has(tableName) || metaData.signedBy !== undefined;
}

/** Whether roles, and not dates alone, decide which version of a row stands. */
export function isRanked(tableName: string, isInGroup: boolean): boolean {
  return isInGroup && RANKED_TABLES.has(tableName);
}

export function isReadAtStart(tableName: string): boolean {
  return TABLES_READ_AT_START.has(tableName);
}

/** Whether a write that no other device would take must be refused here too. */
export function isForWritersOnly({ tableName, metaData }: NamedTable): boolean {
  return metaData.tableId !== undefined || AUTHORED_TABLES.has(tableName);
}

/** Whether the row carries a signature. Whether that holds is for the write check to say. */
export function isSignedRow(table: NamedTable, row: Row): boolean {
  return hasSignedRows(table) && typeof row.signature === 'string' && row.signature !== '';
}

/** Fields of two versions merged into one row would break its signature, hash or version. */
export function isWrittenWhole(table: NamedTable): boolean {
  const { tableName } = table;
  return hasSignedRows(table) || tableName === 'Files' || tableName === DEFINITIONS_TABLE;
}

export function staysOnDevice(tableName: string, row: Row | undefined): boolean {
  return tableName === VARIABLES_TABLE && isDeviceScope(row?.scope);
}

/**
 * Whether a delete waits until its row is here. Without that a check has nothing to judge by, and a forged delete
 * could forestall a real row. Any Writer may delete any setting, so there the row would tell nothing.
 */
export function needsRowToJudgeDelete(tableName: string): boolean {
  return tableName !== VARIABLES_TABLE;
}

/**
 * The author time that a row bears itself: a definition's version number, or when a group's row was signed. Nobody can
 * pass an old version off as new by that. Signatures order nothing in the personal store.
 */
export function authorTimeFromRow(
  table: NamedTable,
  row: Row,
  isInGroup: boolean,
): number | undefined {
  if (table.tableName === DEFINITIONS_TABLE) return Number(row.versionNumber ?? 0);
  const { signedAt } = row;
  return isInGroup && isSignedRow(table, row) && typeof signedAt === 'number'
    ? signedAt
    : undefined;
}

export function changesAuthority({ recordIdsByTableName, hasNewChanges }: CommitSummary): boolean {
  return hasNewChanges && AUTHORITY_TABLES.some((name) => recordIdsByTableName.has(name));
}

export function changesDefinitions({
  recordIdsByTableName,
  hasNewChanges,
}: CommitSummary): boolean {
  return hasNewChanges && recordIdsByTableName.has(DEFINITIONS_TABLE);
}
