// biome-ignore-all lint/plugin: these rows never leave the device
import { z } from 'zod';
import type { DataContext } from '../../sdk/context/data-context';
import { defineSystemTable } from '../../sdk/data/system-table';
import { zodAnyObject, zodFileId, zodPeerId } from '../../sdk/orm/schema/field-schemas';
import type { Table } from '../../sdk/orm/table/table';
import type { Row } from '../../sdk/orm/types';
import { referencedFileIds, referenceFields } from '../files/reference-fields';

/**
 * What has gone from a group, maybe with the Admin on whose word it stood. The group's log does not tell such
 * a row from what that person has signed since, which nobody has approved.
 */
const GoneRows = defineSystemTable({
  name: 'GoneRows',
  description: 'what this device had of apps that have gone from the group',
  primaryKeyName: 'goneRowId',
  localOnly: true,
  schema: z.object({
    goneRowId: zodPeerId,
    tableName: z.string(),
    row: zodAnyObject,
    fileIds: z.array(zodFileId).optional().describe('Its bundles, which are kept for it'),
  }),
});

type TableOf<T extends Row> = (dataContext: DataContext) => Table<T>;

export async function keepGoneRow<T extends Row>(
  dataContext: DataContext,
  tableOf: TableOf<T>,
  row: T,
): Promise<void> {
  if (!dataContext.groupId) return;
  const table = tableOf(dataContext);
  const { tableName, metaData } = table;
  const fileIds = referencedFileIds(referenceFields(tableName, metaData.fields), row);
  await GoneRows(dataContext).save({ goneRowId: table.getRecordId(row), tableName, row, fileIds });
}

/** By id, and only those that name the file when one is given. One that has come back since is among them. */
export async function goneRowsOf<T extends Row>(
  dataContext: DataContext,
  tableOf: TableOf<T>,
  fileId?: string,
): Promise<Map<string, T>> {
  const { tableName } = tableOf(dataContext);
  const naming = fileId && { fileIds: { $matchWords: fileId } };
  const kept = await GoneRows(dataContext).list({ tableName, ...naming });
  return new Map(kept.map(({ goneRowId, row }) => [goneRowId, row as T]));
}
