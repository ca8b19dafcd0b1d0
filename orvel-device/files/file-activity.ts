/*
 * Tells a listener when a file's row changes and when a row that names files is written or
 * deleted, in any store of one user. File rows come from a subscription of their own. For the
 * other tables the event's name is taken apart into table and store, the table's reference fields
 * are looked up, and the ids are read from the row in the event.
 */
import type { UserContext } from '../../sdk/context/user-context';
import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import { type Subscription, subscribe } from '../../sdk/events/events';
import type { DataChangedEvent, Field, ITableMetaData } from '../../sdk/orm/types';
import { referencedFileIds, referenceFields } from './reference-fields';

export interface FileActivityListener {
  /** A row that references the files was written or deleted, here or by another device. */
  onReferenced(storeId: string, fileIds: string[]): unknown;
  onFileWritten(storeId: string, event: DataChangedEvent<FileRow>): unknown;
}

const DATA_CHANGED = '_DataChanged_';

/** Hears, in all of a user's stores, what the daily look at the rows would miss. */
export function watchFileActivity(
  userContext: UserContext,
  listener: FileActivityListener,
): Subscription {
  const files = userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
    filesTableName,
    ({ dataContextId, data }) => listener.onFileWritten(dataContextId, data),
  );
  // By filter, as tables come and go with their packages.
  const references = subscribe<DataChangedEvent>(
    ({ name }) => name.startsWith(userContext.eventNamePrefix),
    ({ name, data }) => {
      const source = referenceSourceOf(userContext, name);
      const fileIds = referencedFileIds(source?.fields ?? [], data.dataObject);
      return source && fileIds.length > 0 ? listener.onReferenced(source.storeId, fileIds) : true;
    },
  );
  // Both calls stand in an array so that both are made; joined by `||`, the second would be left
  // out once the first answers true.
  return { unsubscribe: () => [files.unsubscribe(), references.unsubscribe()].includes(true) };
}

function referenceSourceOf(
  userContext: UserContext,
  eventName: string,
): { storeId: string; fields: Field[] } | undefined {
  const { eventNamePrefix, userId, userDataContext, groupDataContexts } = userContext;
  // After the prefix, `Notes_DataChanged_42` gives table `Notes` and store `42`. The last mark
  // counts, as a table's name might contain it too.
  const end = eventName.lastIndexOf(DATA_CHANGED);
  if (end < 0) return undefined;
  const tableName = eventName.slice(eventNamePrefix.length, end);
  const storeId = eventName.slice(end + DATA_CHANGED.length);
  const tables = (storeId === userId ? userDataContext : groupDataContexts.get(storeId))
    ?.tableContainer;
  const table = tables?.tableInstances.get(tableName) ?? tables?.fallbackInstances.get(tableName);
  const fields = table ? referenceFieldsOf(tableName, table.metaData) : [];
  return fields.length > 0 ? { storeId, fields } : undefined;
}

// Asked at every write of every table.
const referenceFieldsByMetaData = new WeakMap<ITableMetaData, Field[]>();

function referenceFieldsOf(tableName: string, metaData: ITableMetaData): Field[] {
  // Kept by the metadata object, so a table with new metadata is worked out anew. An empty list is
  // kept as well, which spares tables without references the search.
  let fields = referenceFieldsByMetaData.get(metaData);
  if (!fields) {
    fields = referenceFields(tableName, metaData.fields);
    referenceFieldsByMetaData.set(metaData, fields);
  }
  return fields;
}
