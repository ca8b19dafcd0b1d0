import { getFullTableName } from '../../util/full-table-name';
import type { AnyTableConstructor, ITableMetaData } from '../types';
import { Table } from './table';

let signedTableClass: AnyTableConstructor | undefined;

export function defaultTableClass(metaData: ITableMetaData): AnyTableConstructor {
  if (!metaData.signedBy) return Table;
  // A plain table in its place would store unsigned rows, which every other device refuses.
  if (!signedTableClass) {
    throw new Error(
      `Table ${getFullTableName(metaData)} is signed, but signed tables aren't loaded`,
    );
  }
  return signedTableClass;
}

/** The class of owner-signed tables stands on the data layer, and gives itself here as it loads. */
export function setSignedTableClass(tableClass: AnyTableConstructor): void {
  signedTableClass = tableClass;
}
