import { dataContextOfTable } from '../../context/current';
import type { Table } from '../../orm/table/table';
import type { Row, SaveOptions } from '../../orm/types';
import { checkLocalSave, getTableWriteCheck } from '../write-check';
import { signingStamp } from './signing-stamp';

/** Gives the row back with the signature of `userId`, the signed-in user of the row's store. */
export type RowSigner<T> = (row: T, userId: string) => T;

export type SignedRow = Row & { signature: string; signedAt?: number };

/** A row on its way to be signed: whatever signature it has will be replaced. */
export type Unsigned<T extends SignedRow> = Omit<T, 'signature'> & { signature?: string };

/** Stamps the row, has it signed, and saves it as written at the time it was signed. */
export async function stampSignAndSave<T extends SignedRow>(
  table: Table<T>,
  signer: RowSigner<T>,
  row: T,
  options?: SaveOptions,
  stored?: T,
): Promise<T> {
  const signed = await stampAndSign(table, signer, row, options, stored);
  return table.save(signed, { ...options, saveAsSnapshot: true, writtenAt: signed.signedAt });
}

export async function stampAndSign<T extends SignedRow>(
  table: Table<T>,
  signer: RowSigner<T>,
  row: T,
  { writtenAt }: SaveOptions = {},
  stored?: T,
): Promise<T> {
  const stamp = await signingStamp(table, row, stored, writtenAt);
  const stamped = { ...row, ...stamp };
  // An approval copied from a group into the personal store must not go on naming that group.
  if (!stamp.signedContextId) delete stamped.signedContextId;
  return signAsStored(table, signer, stamped);
}

/** Signs the row without the members that have no column: the signature would cover what the store then drops. */
export async function signAsStored<T extends Row>(
  table: Table<T>,
  signer: RowSigner<T>,
  row: T,
): Promise<T> {
  const storable = { ...row };
  for (const name of Object.keys(row)) {
    if (!Object.hasOwn(table.schema.shape, name)) delete storable[name];
  }
  return signer.call(table.constructor, storable, await signedInUserId(table));
}

/** Runs the table's write check on our own row. The registry has it: checks stand above their tables. */
export async function checkOwnSave<T extends Row>(table: Table<T>, row: T): Promise<void> {
  const check = getTableWriteCheck<T>(table.tableName);
  if (check) await checkLocalSave(table, row, check);
}

export async function signedInUserId(
  table: Pick<Table, 'dataContext' | 'groupId'>,
): Promise<string> {
  return (await dataContextOfTable(table)).userContext.userId;
}
