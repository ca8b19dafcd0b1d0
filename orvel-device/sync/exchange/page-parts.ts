import { groupBy } from '../../../sdk/util/group-by';
import type { Change } from '../../store/change';
import type { ChangeLog } from '../../store/change-log';
import { rankOf } from '../apply/apply-changes';

/** The bytes of one part, which can be read, judged and written in some 50 ms. */
const MAX_PART_BYTES = 1024 * 1024;

interface ChangedRecord {
  readonly changes: Change[];
  bytes: number;
}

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
  const parts: Change[][] = [[]];
  let [recordCount, bytes] = [0, 0];
  for (const record of changedRecords(log, changes)) {
    const isFull = recordCount === maxRecords || bytes + record.bytes > MAX_PART_BYTES;
    if (recordCount > 0 && isFull) {
      parts.push([]);
      [recordCount, bytes] = [0, 0];
    }
    parts.at(-1)!.push(...record.changes);
    recordCount++;
    bytes += record.bytes;
  }
  return parts;
}

function changedRecords(log: ChangeLog, changes: readonly Change[]): ChangedRecord[] {
  return [...groupBy(changes, ({ tableName }) => tableName)]
    .sort(([one], [other]) => rankOf(one) - rankOf(other))
    .flatMap(([tableName, ofTable]) => {
      const recordsById = new Map<string, ChangedRecord>();
      for (const change of ofTable) {
        const record = recordsById.get(change.recordId) ?? { changes: [], bytes: 0 };
        recordsById.set(change.recordId, record);
        record.changes.push(change);
        record.bytes += change.value?.length ?? 0;
      }
      for (const { recordId, bytes } of log.liveSizesOf(tableName, [...recordsById.keys()])) {
        recordsById.get(recordId)!.bytes += bytes;
      }
      return [...recordsById.values()];
    });
}
