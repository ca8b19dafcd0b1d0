import { fieldValue } from '../../sdk/orm/field-value';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import { columnValue, globalDefaultValues } from '../../sdk/orm/sql/values';
import type { Field } from '../../sdk/orm/types';
import { foldIfPossible, wholeRowOf } from './active-set';
import { type Change, fieldToPath, makeChange, valueToText } from './change';
import { tryRowWrite } from './row-failure';
import { DEFINITIONS_TABLE, isWrittenWhole } from './table-kinds';
import type { TrackedRows } from './tracked-rows';

const RECORDS_AT_ONCE = 1000;
/** Enough to count as after the change that left the gap, and less than any real write is. */
const JUST_AFTER_MS = 0.001;

/**
 * Newer devices may have written these fields while this one had no column for them. Runs inside
 * the transaction that adds the columns or makes them required, so they are never seen empty.
 */
export function fillNewColumns(rows: TrackedRows, names: readonly string[]): void {
  const { tableName, store } = rows;
  const fields = rows.metaData.fields.filter(({ name }) => names.includes(name));
  const needsValue = ({ name, optional }: Field) =>
    !optional && !rows.hasDefault(name) && !isOptionalInNewerVersion(rows, name);
  const fieldsToRecord = isWrittenWhole(rows) ? [] : fields.filter(needsValue);
  for (const recordIds of store.log.recordIdPages(tableName, RECORDS_AT_ONCE)) {
    for (const recordId of recordIds) {
      const { active } = store.log.liveChangesOf(tableName, recordId);
      const folded = foldIfPossible(active);
      if (!folded) continue;
      for (const field of fields) {
        const value = fieldValue(folded, field.name);
        // A value that the column cannot take must not keep the whole table from being built.
        if (value !== undefined) tryRowWrite(() => fillColumn(rows, recordId, field, value));
        else if (fieldsToRecord.includes(field)) recordFiller(rows, active, field);
      }
    }
  }
}

/** An older version's filler must not reach those who leave the field empty on purpose. */
function isOptionalInNewerVersion({ store, metaData }: TrackedRows, fieldName: string): boolean {
  if (!metaData.tableId || !store.hasTable(DEFINITIONS_TABLE)) return false;
  const sql = `SELECT 1 FROM ${DEFINITIONS_TABLE}, 
      json_each(iif(json_valid(metaData), metaData, '{}'), '$.fields') AS field
    WHERE tableId = ? AND versionNumber > ? AND field.type = 'object'
      AND field.value ->> 'name' = ? AND field.value ->> 'optional'`;
  const params = [metaData.tableId, metaData.versionNumber ?? 0, fieldName];
  return store.db.getSync(sql, params) !== undefined;
}

function fillColumn(rows: TrackedRows, recordId: string, field: Field, value: unknown): void {
  if (!rows.schema.shape[field.name]?.safeParse(value).success) return;
  rows.store.db.execSync(
    `UPDATE ${quoteIdentifier(rows.tableName)} SET ${quoteIdentifier(field.name)} = ?
    WHERE ${quoteIdentifier(rows.primaryKeyName)} = ?`,
    [columnValue(field, value), recordId],
  );
}

/** What the rebuild put into a required column becomes a change, or no other device could write the row. */
function recordFiller({ store }: TrackedRows, active: readonly Change[], field: Field): void {
  const path = fieldToPath(field.name);
  const clearing = active.find((change) => change.path === path);
  const gap = clearing ?? wholeRowOf(active);
  if (!gap) return;
  if (clearing) store.log.supersede(clearing, store.now());
  const value = valueToText(globalDefaultValues(field));
  const createdAt = gap.createdAt + JUST_AFTER_MS;
  store.log.append(makeChange({ ...gap, path, value, createdAt }, store.now(), null), 'active');
}
