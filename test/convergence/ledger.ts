import assert from 'node:assert/strict';
import type { Change } from '../../orvel-device/store/change';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import type { Row } from '../../sdk/orm/types';
import { groupBy } from '../../sdk/util/group-by';
import type { DBServer } from '../../server/database/db-server';
import { LOCAL_MARK } from './tables';

type StoredChange = Change & { supersededAt: number | null };

/** Every change that was ever active anywhere, and what the rows must therefore be. */
export class Ledger {
  readonly #changesById = new Map<string, Change>();

  /** Looks at a record right after a commit. */
  observe(disk: DBServer, tableName: string, recordId: string, isLocal: boolean): void {
    const stored = disk.allSync<StoredChange>(
      'SELECT * FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = ?',
      [tableName, recordId],
    );
    const active = stored.filter(({ supersededAt }) => supersededAt === null);
    for (const change of active) {
      assert.doesNotMatch(change.value ?? '', /forged/, 'a forged change is active');
      assert.ok(isLocal || this.#changesById.has(change.changeId), 'a change came from nowhere');
      this.#changesById.set(change.changeId, change);
    }
    if (active.length === 0) return;
    const row = replay(active);
    assertRow(disk, tableName, recordId, row);
    for (const earlier of tableName === 'TableDefinitions' ? stored : []) {
      const wasHigher = Number(replay([earlier])?.versionNumber) > Number(row?.versionNumber);
      assert.ok(!wasHigher, 'a definition went back to a lower version');
    }
  }

  /** A restored backup may hold what was written again since, and so was forgotten. */
  takeBack(disk: DBServer): void {
    const sql = 'SELECT * FROM ChangeTrackingV2 WHERE supersededAt IS NULL';
    for (const change of disk.allSync<Change>(sql)) this.#changesById.set(change.changeId, change);
  }

  /**
   * Forgets what no disk has any more: it went with a restored backup, or was written again with a new date. Forgets
   * also what that had replaced, if it is gone too: beside the new date, it could seem to be the later one.
   */
  keepOnly(disks: readonly DBServer[], mayBeGone: (change: Change) => boolean): void {
    const sql = 'SELECT 1 FROM ChangeTrackingV2 WHERE changeId = ?';
    const begun = disks.filter((disk) =>
      disk.getSync("SELECT 1 FROM sqlite_master WHERE name = 'ChangeTrackingV2'"),
    );
    const changes = [...this.#changesById.values()];
    const isGone = ({ changeId }: Change) => !begun.some((disk) => disk.getSync(sql, [changeId]));
    for (const gone of changes.filter((change) => mayBeGone(change) && isGone(change))) {
      const wasReplaced = ({ tableName, recordId, path, createdAt }: Change) =>
        tableName === gone.tableName &&
        recordId === gone.recordId &&
        ['/', path].includes(gone.path) &&
        createdAt <= gone.createdAt;
      for (const change of changes.filter((one) => wasReplaced(one) && isGone(one))) {
        this.#changesById.delete(change.changeId);
      }
    }
  }

  assertNothingLost(disk: DBServer): void {
    const records = groupBy(this.#changesById.values(), (c) => `${c.tableName} ${c.recordId}`);
    for (const changes of records.values()) {
      assertRow(disk, changes[0]!.tableName, changes[0]!.recordId, replay(changes));
    }
  }
}

/** The meaning of a history, worked out in another way than the engine does: one change after another. */
function replay(changes: readonly Change[]): Row | undefined {
  const inOrder = changes.toSorted(
    (a, b) => a.createdAt - b.createdAt || (a.changeId < b.changeId ? -1 : 1),
  );
  let row: Row | undefined;
  for (const { path, value } of inOrder) {
    const parsed = value === null ? undefined : JSON.parse(value);
    if (path === '/') row = parsed;
    else if (row) row[path.slice(1)] = parsed;
  }
  return row;
}

function assertRow(disk: DBServer, tableName: string, recordId: string, expected?: Row): void {
  const row = rowOf(disk, tableName, recordId);
  if (JSON.stringify(row ?? '').includes(LOCAL_MARK)) return;
  const inColumns = (value: unknown) => (value instanceof Object ? JSON.stringify(value) : value);
  const wanted =
    expected &&
    Object.fromEntries(
      Object.keys(row ?? expected).map((name) => [name, inColumns(expected[name]) ?? null]),
    );
  assert.deepEqual({ tableName, recordId, row }, { tableName, recordId, row: wanted });
}

function rowOf(disk: DBServer, tableName: string, recordId: string): Row | undefined {
  const key = disk.getSync('SELECT name FROM pragma_table_info(?) WHERE pk', [tableName]);
  const table = quoteIdentifier(tableName);
  return key && disk.getSync(`SELECT * FROM ${table} WHERE ${key.name} = ?`, [recordId]);
}
