/*
 * Counts the uses of each file id in one store, from which the survey tells files that must stay
 * from those that may expire. The fields known from code and from recorded definitions are merged
 * first. Then ids are counted in the user's settings (for a group), in waiting changes and in the
 * tables, all through one callback that fills a shared map. A failure in one table becomes a
 * problem in the result, whereas one in the earlier steps rejects the whole read.
 */
import { z } from 'zod';
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { changeTrackingMetaData } from '../../sdk/data/changes/change-record';
import { syncRecoveryQueueMetaData } from '../../sdk/data/changes/recovery-entry';
import { DERIVED_ROW_ID_PREFIX } from '../../sdk/data/derived-row-id';
import { filesTableName } from '../../sdk/data/files/file-row';
// The one built-in table with references: unloaded, its bundles would look unused.
import '../../sdk/data/packages/versions';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { fieldSchema } from '../../sdk/orm/schema/fields';
import { quoteIdentifier, quoteText } from '../../sdk/orm/sql/quoting';
import { sqlValueToJsValue } from '../../sdk/orm/sql/values';
import { systemTableDefinitions } from '../../sdk/orm/table/system-tables';
import type { Field, SqlDatabase } from '../../sdk/orm/types';
import { errorMessage } from '../../sdk/util/errors';
import { type Change, isWholeRow, pathToField, textToValue } from '../store/change';
import { HELD } from '../store/change-log';
import {
  derivedIdsIn,
  isPackageTableName,
  referencedFileIds,
  referenceFields,
} from './reference-fields';
import { columnsOf, rowPages } from './row-pages';

export interface FileUse {
  /**
   * Grows by one for each id passed to noteUse. A table row passes an id once however often it
   * repeats it, so a file named twice in one row and once in another counts 2.
   */
  count: number;
  readonly tableNames: Set<string>;
}

export interface StoreReferences {
  readonly usesByFileId: ReadonlyMap<string, FileUse>;
  /** The tables that could not be read. With any, a file that seems unused may not be. */
  readonly problems: readonly string[];
}

type NoteUse = (tableName: string, fileIds: readonly string[]) => void;

/**
 * Matches an id only where it fills a whole JSON string, key or value. The lookarounds leave the
 * quotes out of the match.
 */
const ID_IN_JSON = /(?<=")[0-9a-z]{25}(?=")/gi;
const definitionSchema = z.object({ fields: z.array(fieldSchema) });

/** Finds the files that a store's rows refer to, in the rows each time: an index would cost every write. */
export async function readReferences(
  dataContext: DataContext,
  db: SqlDatabase,
): Promise<StoreReferences> {
  const usesByFileId = new Map<string, FileUse>();
  const problems: string[] = [];
  const noteUse: NoteUse = (tableName, fileIds) => {
    for (const fileId of fileIds) {
      const use = usesByFileId.get(fileId) ?? { count: 0, tableNames: new Set() };
      use.count++;
      use.tableNames.add(tableName);
      usesByFileId.set(fileId, use);
    }
  };
  const fieldsByTableName = await knownFields(dataContext);
  if (dataContext.groupId) {
    noteUse(PersistentVars.metaData.name, await fileIdsInSettings(dataContext.userContext));
  }
  // Waiting changes are read before the rows: one that is accepted meanwhile becomes a row.
  await readWaitingChanges(db, noteUse);
  const tables = await db.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table'",
  );
  for (const { name } of tables) {
    try {
      const fields = fieldsByTableName.get(name);
      // A table with known fields is read. An unknown package table passes only when it is empty,
      // and an unknown table of any other name is skipped.
      if (fields) await readTable(db, name, referenceFields(name, fields), noteUse);
      else if (isPackageTableName(name)) await assertEmpty(db, name);
      if (fields && isPackageTableName(name)) await readHiddenFields(db, name, fields, noteUse);
    } catch (error) {
      // A single entry here makes the survey keep every collectable file without a known use, as
      // unindexed, so the loop can go on to the other tables.
      problems.push(`${name}: ${errorMessage(error)}`);
    }
  }
  return { usesByFileId, problems };
}

/** The files that the user's own settings name, also for the apps of groups. */
async function fileIdsInSettings({ userDataContext }: UserContext): Promise<string[]> {
  const fileIds: string[] = [];
  for await (const row of PersistentVars(userDataContext).cursor()) {
    fileIds.push(...referencedFileIds(PersistentVars.metaData.fields, row));
  }
  return fileIds;
}

/** The fields of each table by the code and by its recorded definition alike: either may be the newer. */
async function knownFields(dataContext: DataContext): Promise<Map<string, Field[]>> {
  const { tableDefinitions, tableInstances } = dataContext.tableContainer;
  const recorded = await TableDefinitions(dataContext).list();
  const fieldsByTableName = new Map<string, Field[]>();
  // Appends rather than replaces, so a name may carry the same field twice, even with two types.
  // readTable then decodes the value under each and drops the repeated ids.
  const add = (name: string, fields: Field[]) =>
    fieldsByTableName.set(name, [...(fieldsByTableName.get(name) ?? []), ...fields]);
  for (const definitions of [systemTableDefinitions, tableDefinitions, tableInstances]) {
    for (const [name, { metaData }] of definitions) add(name, metaData.fields);
  }
  for (const { name, metaData } of recorded) {
    // A record that doesn't fit the schema yields undefined and is passed over. If nothing else
    // defines its table, assertEmpty decides whether that is a problem.
    const definition = definitionSchema.safeParse(metaData).data;
    if (definition && isPackageTableName(name)) add(name, definition.fields);
  }
  return fieldsByTableName;
}

/** Changes that cannot be written here are rows on other devices. Any id in them counts: the table may be unknown. */
async function readWaitingChanges(db: SqlDatabase, noteUse: NoteUse): Promise<void> {
  const changes = changeTrackingMetaData.name;
  const queue = syncRecoveryQueueMetaData.name;
  const held = {
    select: 'appliedAt, tableName, value',
    from: changes,
    where: `supersededAt = ${HELD}`,
    keyName: 'appliedAt',
  };
  // The values come from the record's changes that nothing has superseded, joined by commas, and
  // each string keeps its quotes for ID_IN_JSON. A record with no such change gives NULL, thus no
  // ids.
  const unwritten = {
    select: `syncRecoveryId, tableName, (SELECT group_concat(value) FROM ${changes} AS change
      WHERE change.tableName = entry.tableName AND change.recordId = entry.recordId
        AND supersededAt IS NULL) AS value`,
    from: `${queue} AS entry`,
    keyName: 'syncRecoveryId',
  };
  for (const query of [held, unwritten]) {
    for await (const page of rowPages<{ tableName: string; value: string | null }>(db, query)) {
      for (const { tableName, value } of page) {
        // A file's own row may carry its id, and counting that would make the file a use of
        // itself.
        if (tableName !== filesTableName) noteUse(tableName, value?.match(ID_IN_JSON) ?? []);
      }
    }
  }
}

async function readTable(
  db: SqlDatabase,
  tableName: string,
  declared: readonly Field[],
  noteUse: NoteUse,
): Promise<void> {
  if (declared.length === 0) return;
  const columns = await columnsOf(db, tableName);
  const fields = declared.filter((field) => columns.some(({ name }) => name === field.name));
  const keyName = columns.find(({ pk }) => pk === 1)?.name;
  if (keyName === undefined) throw new Error('it has no primary key');
  const names = new Set([keyName, ...fields.map(({ name }) => name)]);
  const select = [...names].map(quoteIdentifier).join(', ');
  for await (const page of rowPages(db, { select, from: quoteIdentifier(tableName), keyName })) {
    for (const row of page) {
      const fileIds = fields.flatMap((field) => {
        const value = sqlValueToJsValue(row[field.name], field.type, field.isArray);
        return referencedFileIds([field], { [field.name]: value });
      });
      noteUse(tableName, [...new Set(fileIds)]);
    }
  }
}

/** Reads the fields that only other releases have: the rows lack them, and only the changes hold their values. */
async function readHiddenFields(
  db: SqlDatabase,
  tableName: string,
  known: readonly Field[],
  noteUse: NoteUse,
): Promise<void> {
  const columns = new Set((await columnsOf(db, tableName)).map(({ name }) => name));
  // Only a known field with a column was within reach of readTable. With a and b known and columns
  // a and c, the changes to b and c are searched here.
  const shown = new Set(known.map(({ name }) => name).filter((name) => columns.has(name)));
  // Values without the prefix come back as NULL instead of being filtered out by the WHERE. Their
  // text isn't loaded, yet each page still covers a bounded run of changes.
  const query = {
    select: `changeId, path, iif(instr(value, '${DERIVED_ROW_ID_PREFIX}') > 0, value, NULL) AS value`,
    from: changeTrackingMetaData.name,
    where: `tableName = ${quoteText(tableName)} AND supersededAt IS NULL`,
    keyName: 'changeId',
  };
  for await (const page of rowPages<Pick<Change, 'path' | 'value'>>(db, query)) {
    for (const change of page) {
      if (change.value === null) continue;
      const value = textToValue(change.value);
      // A whole-row change holds its fields by name, any other the value of one field. Object
      // turns a null row into an empty object, which has no entries.
      const fields = isWholeRow(change) ? Object(value) : { [pathToField(change.path)]: value };
      const hidden = Object.entries(fields).filter(([name]) => !shown.has(name));
      noteUse(tableName, [...new Set(derivedIdsIn(hidden))]);
    }
  }
}

async function assertEmpty(db: SqlDatabase, tableName: string): Promise<void> {
  if (await db.get(`SELECT 1 FROM ${quoteIdentifier(tableName)} LIMIT 1`)) {
    throw new Error("its definition isn't known on this device");
  }
}
