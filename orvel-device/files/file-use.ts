/*
 * Turns data-changed events into calls of one callback. One subscription follows the files table
 * and passes a saved row's chunk hashes along; the other takes events under the user's prefix,
 * works out store and table from the event's name, and reports the file IDs found in the row's
 * reference fields, without hashes. Both last until the returned subscription is ended.
 */
import type { UserContext } from '../../sdk/context/user-context';
import { type FileRow, filesTableName } from '../../sdk/data/files/file-row';
import { type Subscription, subscribe } from '../../sdk/events/events';
import type { DataChangedEvent, Field } from '../../sdk/orm/types';
import { localStoreIds, type StoreSources } from './local-stores';
import { referencedFileIds, referenceFields } from './reference-fields';

const DATA_CHANGED = '_DataChanged_';

/** Tells of each file that is saved, or named by a row that is written, in any of the user's stores. */
export function watchFileUse(
  sources: StoreSources,
  onUsed: (storeId: string, fileId: string, chunkHashes?: readonly string[]) => void,
): Subscription {
  const { userContext } = sources;
  const saves = userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
    filesTableName,
    ({ dataContextId, data: { op, dataObject } }) => {
      if (op !== 'delete') onUsed(dataContextId, dataObject.fileId, dataObject.chunkHashes);
    },
  );
  // Subscribes by a filter, as tables come and go with their packages.
  const references = subscribe<DataChangedEvent>(
    ({ name }) => name.startsWith(userContext.eventNamePrefix),
    ({ name, data }) => {
      const { storeId, fields } = referenceSourceOf(userContext, name);
      // The user's settings name files of groups too.
      const storeIds = storeId === userContext.userId ? localStoreIds(sources) : [storeId];
      for (const fileId of referencedFileIds(fields, data.dataObject)) {
        for (const id of storeIds) onUsed(id, fileId);
      }
    },
  );
  // Both calls run while the array is built, so the second subscription ends even if the first
  // answers true; `||` would skip it.
  return { unsubscribe: () => [saves.unsubscribe(), references.unsubscribe()].includes(true) };
}

function referenceSourceOf(
  { eventNamePrefix, userId, userDataContext, groupDataContexts }: UserContext,
  eventName: string,
): { storeId: string; fields: Field[] } {
  // After the prefix, `Notes_DataChanged_g1` splits into table `Notes` and store `g1`. Without the
  // marker, the store ID stays empty.
  const [tableName = '', storeId = ''] = eventName
    .slice(eventNamePrefix.length)
    .split(DATA_CHANGED);
  const tables = (storeId === userId ? userDataContext : groupDataContexts.get(storeId))
    ?.tableContainer;
  const table = tables?.tableInstances.get(tableName) ?? tables?.fallbackInstances.get(tableName);
  // A store or table that is not found gives an empty field list, not an error.
  return { storeId, fields: table ? referenceFields(tableName, table.metaData.fields) : [] };
}
