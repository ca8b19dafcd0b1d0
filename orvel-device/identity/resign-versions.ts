import type { DataContext } from '../../sdk/context/data-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { addSignatureToObject, signedByKey } from '../../sdk/crypto/signatures';
import { nextTurn } from '../../sdk/util/timers';
import { foldIfPossible } from '../store/active-set';
import type { Commit } from '../store/commit';
import { recordWholeRow } from '../store/local-writes';
import { isRanked, SIGNED_TABLES } from '../store/table-kinds';
import type { TrackedDataSource } from '../store/tracked-data-source';
import type { RecordState } from '../store/tracked-rows';
import { openTrackedTable } from '../store/tracked-tables';
import type { KeyChange } from './rewrap';

/** The tables in which a version that was overruled can come to count again. */
const TABLE_NAMES = [...SIGNED_TABLES].filter((name) => isRanked(name, true));
const RECORDS_AT_ONCE = 100;

interface Resigning {
  readonly oldKey: string;
  readonly newSecretKey: string;
  /** The signatures of versions that stay as they are. */
  readonly except: ReadonlySet<string>;
}

/**
 * Signs again what the old key has signed and the group's rows do not show, or its owner has no role for any
 * more. Other versions may stand on it: without, an app would go because whoever signed over it has left,
 * and somebody who has left would be back. And whoever hears of a deleted row only now could not judge its delete
 * by a version of the old key, and would not pass it on.
 */
export async function resignVersions(
  group: DataContext,
  { oldSecretKey, newSecretKey }: KeyChange,
  except: ReadonlySet<string>,
): Promise<void> {
  const oldKey = hydrateKeys(oldSecretKey).publicKey;
  for (const tableName of TABLE_NAMES) {
    const tracked = await openTrackedTable(group, tableName);
    if (!tracked) continue;
    const { source } = tracked;
    const recordIds = recordIdsOf(source);
    while (recordIds.length > 0) {
      const page = recordIds.splice(0, RECORDS_AT_ONCE);
      await source.write((commit) => {
        for (const record of source.rows.readRecords(page)) {
          resignRecord(commit, record, { oldKey, newSecretKey, except });
        }
      });
      await nextTurn();
    }
  }
}

function recordIdsOf({ rows, tableName }: TrackedDataSource): string[] {
  const found = rows.store.db.allSync<{ recordId: string }>(
    'SELECT DISTINCT recordId FROM ChangeTrackingV2 WHERE tableName = ? AND supersededAt IS NULL',
    [tableName],
  );
  return found.map(({ recordId }) => recordId);
}

function resignRecord(
  commit: Commit,
  record: RecordState,
  { oldKey, newSecretKey, except }: Resigning,
): void {
  const versions = record.active
    .map((version) => foldIfPossible([version]))
    .filter((version) => version !== undefined);
  for (const version of versions) {
    const { signedAt } = version;
    if (typeof signedAt !== 'number' || signedByKey(version) !== oldKey) continue;
    if (except.has(String(version.signature))) continue;
    const renewedAt = record.stored ? signedAt + 1 : signedAt; // still before the delete
    const signed = addSignatureToObject({ ...version, signedAt: renewedAt }, newSecretKey);
    if (versions.some(({ signature }) => signature === signed.signature)) continue;
    try {
      recordWholeRow(commit, record, signed, renewedAt, {});
    } catch (error) {
      // A version that is too large by now must not keep the rest of the group under the old key.
      console.warn(`A version of a row of ${record.tableName} was not signed again:`, error);
    }
  }
}
