/*
 * Describes a votes table whose rows are signed by the user in `voter`, and fetches it from a data
 * context's container. The package id comes from a fixed key and also goes into the table id, so
 * separate stores that use this definition agree on both ids.
 */
import assert from 'node:assert/strict';
import type { DataContext } from '../../sdk/context/data-context';
import { SignedPackageTable } from '../../sdk/data/signing/signed-package-table';
import { packageScopedTableId, withSignedTableFields } from '../../sdk/orm/schema/definition-rules';
import type { ITableMetaData } from '../../sdk/orm/types';
import { idFromKey } from '../../sdk/util/ids';

const packageId = idFromKey('votes package');

/** An owner-signed table with a field of every kind whose stored form differs from the given one. */
export function votesDefinition(signedKey?: string[]): ITableMetaData {
  return {
    name: 'Votes',
    packageId,
    tableId: packageScopedTableId(packageId, 'Votes'),
    primaryKeyName: 'voteId',
    signedBy: 'voter',
    signedKey,
    fields: withSignedTableFields([
      { name: 'voteId', type: 'id' },
      { name: 'voter', type: 'id' },
      { name: 'poll', type: 'string' },
      { name: 'weight', type: 'number', defaultValue: 1 },
      { name: 'note', type: 'any', optional: true },
      { name: 'at', type: 'Date', optional: true },
      { name: 'details', type: 'object', optional: true },
      { name: 'tags', type: 'any', isArray: true, optional: true },
    ]),
  };
}

/**
 * The container picks the class from the definition. The assertion stops a test at once if that is
 * not the signed one, and narrows the type for the return.
 */
export function votesTable(dataContext: DataContext, signedKey?: string[]): SignedPackageTable {
  const table = dataContext.tableContainer.getTable(votesDefinition(signedKey));
  assert.ok(table instanceof SignedPackageTable);
  return table;
}
