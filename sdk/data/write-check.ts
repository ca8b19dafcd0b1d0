import { dataContextOfTable } from '../context/current';
import type { Table } from '../orm/table/table';
import type { Row, TableWriteCheck } from '../orm/types';
import { errorMessage } from '../util/errors';

export const WRITE_NOT_AUTHORIZED = 'Write not authorized';

const checksByTableName = new Map<string, TableWriteCheck>();

/** One check for each full table name; a later one replaces the earlier. */
export function registerTableWriteCheck<T extends Row>(
  tableName: string,
  check: TableWriteCheck<T>,
): void;
export function registerTableWriteCheck(tableName: string, check: TableWriteCheck): void {
  checksByTableName.set(tableName, check);
}

export function getTableWriteCheck<T extends Row = Row>(
  tableName: string,
): TableWriteCheck<T> | undefined;
export function getTableWriteCheck(tableName: string): TableWriteCheck | undefined {
  return checksByTableName.get(tableName);
}

/** Judges our own save to a group store as every other device will judge it when it arrives. */
export async function checkLocalSave<T extends Row>(
  table: Table<T>,
  row: T,
  check: TableWriteCheck<T>,
): Promise<void> {
  if (!table.groupId) return;
  const recordId = table.getRecordId(row);
  const dataContext = await dataContextOfTable(table);
  await check(await table.get(recordId), row, { dataContext, recordId });
}

export function writeNotAuthorized(tableName: string, reason: string): Error {
  return new Error(`${WRITE_NOT_AUTHORIZED}: ${tableName}: ${reason}`);
}

/** Whether a check has refused the write. Any other error is a failure of the check itself. */
export function isWriteRefusal(error: unknown): boolean {
  return errorMessage(error).startsWith(WRITE_NOT_AUTHORIZED);
}

/** A refusal that no later change of authority can overturn, so the change need not be kept. */
export function writeRefusedForGood(
  tableName: string,
  reason: string,
): Error & { refusedForGood: boolean } {
  return Object.assign(writeNotAuthorized(tableName, reason), { refusedForGood: true });
}

export function isWriteRefusedForGood(error: unknown): boolean {
  return Object(error).refusedForGood === true;
}

/** A refusal that only a key yet to come can overturn. The change waits for it, and the user is not asked to act. */
export function writeNotProven(
  tableName: string,
  reason: string,
): Error & { awaitsProof: boolean } {
  return Object.assign(writeNotAuthorized(tableName, reason), { awaitsProof: true });
}

export function isWriteNotProven(error: unknown): boolean {
  return Object(error).awaitsProof === true;
}
