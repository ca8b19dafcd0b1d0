/*
 * Copies the values of newly added columns from the change log into the rows of a table.
 * `fillColumns` goes through the record ids page by page and folds each record's changes into one
 * row, of which `fillRow` writes just the new columns. Each page has its own transaction, so other
 * work can run in between, and a stop leaves the remaining pages unfilled.
 */
import { fieldValue } from '../../sdk/orm/field-value';
import { whenWritable } from '../../sdk/orm/sql/database';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import { columnValue } from '../../sdk/orm/sql/values';
import type { Field, Row } from '../../sdk/orm/types';
import { nextTurn } from '../../sdk/util/timers';
import { foldIfPossible } from './active-set';
import { tryRowWrite } from './row-failure';
import type { TrackedRows } from './tracked-rows';

/** The records that are filled in one go: some 4 ms of work, after which the host turns to others. */
const RECORDS_AT_ONCE = 200;

/** Fills new columns of a rebuilt table from the changes, which are all that devices that come later read. */
export async function fillColumns(rows: TrackedRows, names: readonly string[]): Promise<void> {
  const { tableName, store, primaryKeyName } = rows;
  // The primary key is left out because the UPDATE finds its row by it.
  const fields = rows.columns.filter(({ name }) => names.includes(name) && name !== primaryKeyName);
  for (const recordIds of store.log.recordIdPages(tableName, RECORDS_AT_ONCE)) {
    await whenWritable(store.db);
    store.db.runInTransaction(
      () => {
        for (const recordId of recordIds) {
          // Where roles decide which version stands, the log's live changes alone do not settle
          // it.
          const { active } = rows.isRanked
            ? rows.readRecord(recordId)
            : store.log.liveChangesOf(tableName, recordId);
          const folded = foldIfPossible(rows.withoutMisfits(active));
          // The answer is ignored, so a row that refuses its values does not stop the others. A
          // failure of the store is thrown and ends the fill.
          if (folded) tryRowWrite(() => fillRow(rows, recordId, fields, folded));
        }
      },
      { isFlushedLater: true },
    );
    await nextTurn();
  }
}

function fillRow(rows: TrackedRows, recordId: string, fields: readonly Field[], folded: Row): void {
  // A required field without a value is skipped and keeps what its column holds; an optional one
  // is written even when absent.
  const values = fields
    .map((field) => ({ field, value: rows.adapted(field, fieldValue(folded, field.name)) }))
    .filter(({ field, value }) => field.optional || value !== undefined);
  if (values.length === 0) return;
  const assignments = values.map(({ field }) => `${quoteIdentifier(field.name)} = ?`);
  rows.store.db.execSync(
    `UPDATE ${quoteIdentifier(rows.tableName)} SET ${assignments.join()}
    WHERE ${quoteIdentifier(rows.primaryKeyName)} = ?`,
    [...values.map(({ field, value }) => columnValue(field, value)), recordId],
  );
}
