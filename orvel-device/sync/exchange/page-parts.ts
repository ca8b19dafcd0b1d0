import { groupBy } from '../../../sdk/util/group-by';
import type { Change } from '../../store/change';
import type { ChangeLog } from '../../store/change-log';
import { rankOf } from '../apply/apply-changes';

/** What can be read, judged and written in some 50 ms. */
const MAX_PART_BYTES = 1024 * 1024;

/**
 * The changes of a page in parts, each of which is applied in one go. All that is stored of a record
 * counts, since it is read and written again: a few kilobytes can name two hundred records of a
 * megabyte each. Records stay whole, and come in the order in which they need each other.
 */
export function pageToParts(
  log: ChangeLog,
  changes: readonly Change[],
  maxRecords = Number.POSITIVE_INFINITY,
): Change[][] {
  const records = recordsOf(log, changes);
  let [bytes, recordCount] = [0, 0];
  const parts: Change[][] = [[]];
  for (const record of records) {
    bytes += record.bytes;
    recordCount++;
    if (recordCount > 1 && (bytes > MAX_PART_BYTES || recordCount > maxRecords)) {
      [bytes, recordCount] = [record.bytes, 1];
      parts.push([]);
    }
    parts.at(-1)!.push(...record.changes);
  }
  return parts;
}

function recordsOf(log: ChangeLog, changes: readonly Change[]) {
  return [...groupBy(changes, ({ tableName }) => tableName)]
    .sort(([one], [other]) => rankOf(one) - rankOf(other))
    .flatMap(([tableName, ofTable]) => {
      const records = groupBy(ofTable, ({ recordId }) => recordId);
      const bytesById = new Map<string, number>();
      const addBytes = (id: string, bytes = 0) =>
        bytesById.set(id, (bytesById.get(id) ?? 0) + bytes);
      for (const { recordId, value } of ofTable) addBytes(recordId, value?.length);
      for (const { recordId, bytes } of log.liveBytesOf(tableName, [...records.keys()])) {
        addBytes(recordId, bytes);
      }
      return [...records].map(([id, changes]) => ({ changes, bytes: bytesById.get(id) ?? 0 }));
    });
}
