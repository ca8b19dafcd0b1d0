import { TableDefinitions } from '../../../sdk/data/table-definitions';
import { hasSameSchema } from '../../../sdk/orm/table/definitions';
import type { Table } from '../../../sdk/orm/table/table';
import { nextTurn, pausingEvery } from '../../../sdk/util/timers';
import { foldIfPossible } from '../../store/active-set';
import { HELD } from '../../store/change-log';
import type { TrackedTable } from '../../store/tracked-tables';
import { type SyncContext, writeCheckOf } from '../context';
import { retryRecords } from './apply-changes';
import { CHECKS_IN_A_TURN } from './check-changes';

const RECORDS_AT_ONCE = 200;
const recheckedTables = new WeakSet<Table>();

/**
 * Any Writer can store a definition of a table whose rows their owners sign, without the signatures or
 * with other keys. Until its package came, this device then took whatever fitted that. What the check
 * refuses is held from now on, and what that had overruled counts again.
 */
export async function recheckUnsignedEra(
  context: SyncContext,
  tracked: TrackedTable,
): Promise<void> {
  const {
    table,
    source: { rows },
  } = tracked;
  const { signedBy, tableId } = table.metaData;
  const check = signedBy ? writeCheckOf(context, table) : undefined;
  if (!check || !tableId || recheckedTables.has(table)) return;
  const { dataContext, store } = context;
  const known = await TableDefinitions(dataContext).get(tableId);
  if (!known || hasSameSchema(known.metaData, table.metaData)) return;

  const pause = pausingEvery(CHECKS_IN_A_TURN);
  for (const recordIds of store.log.recordIdPages(rows.tableName, RECORDS_AT_ONCE)) {
    await context.exclusively(async () => {
      const refusedIds: string[] = [];
      for (const recordId of recordIds) {
        const { active } = rows.readRecord(recordId);
        if (active.length === 0) continue;
        await pause();
        const options = { dataContext, recordId, isVouchedFor: true };
        await check(undefined, foldIfPossible(active), options).catch(() =>
          refusedIds.push(recordId),
        );
      }
      await store.db.whenWritable?.(); // a vacuum may have begun meanwhile
      store.commit((commit) => {
        for (const recordId of refusedIds) {
          commit.deleteRow(rows.readRecord(recordId));
          store.db.execSync(
            `UPDATE ChangeTrackingV2 SET supersededAt = ${HELD} WHERE tableName = ? AND recordId = ?`,
            [rows.tableName, recordId],
          );
        }
      });
      await retryRecords(context, tracked, refusedIds);
    });
    await nextTurn();
  }
  recheckedTables.add(table);
}
