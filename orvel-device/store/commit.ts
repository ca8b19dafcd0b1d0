import { hasOtherVersions } from '../../sdk/orm/sql/statements';
import type { DataOperation, Row } from '../../sdk/orm/types';
import { newid } from '../../sdk/util/ids';
import { activeOf, isDominated } from './active-set';
import type { Change } from './change';
import { tryRowWrite } from './row-failure';
import { DEFINITIONS_TABLE, MEMBERS_TABLE, USERS_TABLE } from './table-kinds';
import type { RecordState, TrackedRows } from './tracked-rows';
import type { TrackedStore } from './tracked-store';

export interface CommitSummary {
  /** The records whose row or changes were written. */
  readonly recordIdsByTableName: ReadonlyMap<string, ReadonlySet<string>>;
  /** Whether other devices have something new to fetch. */
  readonly hasNewChanges: boolean;
  /** Whether this device made some of the new changes. */
  readonly isLocal: boolean;
  /** The device that all of the new changes came from, if it was one. */
  readonly sourceDeviceId: string | undefined;
  /** Whether an entry of the recovery queue was written or cleared. */
  readonly hasRecoveryNews: boolean;
}

interface RecordKey {
  readonly tableName: string;
  readonly recordId: string;
}

/** The writes of one transaction. Each record is read before, and written at most once. */
export class Commit implements CommitSummary {
  readonly recordIdsByTableName = new Map<string, Set<string>>();
  hasNewChanges = false;
  sourceDeviceId: string | undefined;
  hasRecoveryNews = false;
  readonly #store: TrackedStore;
  readonly #rowEvents: [rows: TrackedRows, op: DataOperation, row: Row][] = [];
  #writeTime: number | undefined;
  #transactionId: string | undefined;

  constructor(store: TrackedStore, sourceDeviceId?: string) {
    this.#store = store;
    this.sourceDeviceId = sourceDeviceId;
  }

  /** The author time of the whole transaction. A tick for each row of a bulk would drive the clock far ahead. */
  get writeTime(): number {
    this.#writeTime ??= this.#store.log.table.clock.tick();
    return this.#writeTime;
  }

  get transactionId(): string {
    this.#transactionId ??= newid();
    return this.#transactionId;
  }

  get isLocal(): boolean {
    return this.#transactionId !== undefined;
  }

  /** Writes the row, and answers it with the fields that were filled in. */
  writeRow(record: RecordState, row: Row): Row {
    const { rows, stored } = record;
    const written = stored ? rows.updateSync(row) : rows.insertSync(row);
    this.reportRow(record, written);
    return written;
  }

  /** Makes the stored row what changes from anywhere have made it, as far as it has columns here. */
  writeFoldedRow(record: RecordState, folded: Row | undefined): void {
    if (!folded) {
      this.deleteRow(record);
      return;
    }
    const { rows } = record;
    const failure = tryRowWrite(() => this.#writeWhole(record, rows.declaredPartOf(folded)));
    if (!failure) return;
    if (failure.kind !== 'schema' || !hasOtherVersions(rows.metaData)) throw failure.error;
    this.#writeWhole(record, rows.adaptedRow(folded));
  }

  #writeWhole(record: RecordState, row: Row): void {
    const { rows, stored } = record;
    // An update would keep the old value of a required column, where a new device gets the default.
    const hasGap = rows.metaData.fields.some(({ name, optional }) => !optional && !(name in row));
    if (stored && hasGap) rows.applySchemaDefaults(row);
    this.writeRow(record, row);
  }

  deleteRow(record: RecordState): void {
    if (!record.stored) return;
    record.rows.deleteSync(record.recordId);
    this.reportRow(record, undefined);
  }

  /** Notes that the record's row is now `row`, or gone. */
  reportRow(record: RecordState, row: Row | undefined): void {
    const { rows, stored } = record;
    this.touch(record);
    if (row) this.#rowEvents.push([rows, stored ? 'update' : 'insert', row]);
    else if (stored) this.#rowEvents.push([rows, 'delete', stored]);
    const grantedKey = rows.tableName === MEMBERS_TABLE && row?.publicKey;
    if (grantedKey && grantedKey !== stored?.publicKey && this.#store.groupId) {
      // The grant names the user's key, which tells the true one of the profiles under their id.
      this.#store.log.holdFormer(USERS_TABLE, String(row.userId), String(grantedKey));
    }
    if (rows.tableName === DEFINITIONS_TABLE && stored?.deleted && !row?.deleted) {
      // The table is back. While it was deleted, we and our readers went past its changes.
      this.#store.checkpoints.clear();
      this.#store.log.offerAgain(String(stored.name));
      this.sourceDeviceId = undefined;
      this.hasNewChanges = true;
    }
  }

  /** Adds changes to a record's active ones and supersedes what they overrule. Answers the new set. */
  activate(record: RecordState, added: readonly Change[]): readonly Change[] {
    if (added.length === 0) return record.active;
    const { log, now } = this.#store;
    const { areProfiles, isDatedBySigner, isRanked } = record.rows;
    const active = areProfiles
      ? added.slice(-1) // the one that the check has passed, whatever the dates
      : activeOf([...record.active, ...added], isRanked);
    for (const change of record.active) {
      if (!active.includes(change)) log.supersede(change, now());
    }
    for (const held of record.held) {
      // A held change that is accepted is stored anew: readers have gone past its old place in the log.
      const isAccepted = active.some(({ changeId }) => changeId === held.changeId);
      if (isAccepted) {
        log.table.deleteChangesSync([held.changeId]);
        this.sourceDeviceId = undefined; // the held change may have come from another device
      } else if (isDominated(held, active, isDatedBySigner)) log.supersede(held, now());
    }
    for (const change of added) {
      if (active.includes(change)) log.append(change, 'active');
    }
    this.touch(record);
    this.hasNewChanges = true;
    return active;
  }

  hold(change: Change): void {
    this.#store.log.append(change, 'held');
    this.touch(change);
  }

  /** Gives up a held change. Its id stays known, so it is not fetched again. */
  discard(change: Change): void {
    this.#store.log.supersede(change, this.#store.now());
    this.touch(change);
  }

  clearRecoveryEntry({ tableName, recordId }: RecordKey): void {
    this.#store.recoveryQueue.clearRecordSync(tableName, recordId);
    this.hasRecoveryNews = true;
  }

  emitRowEvents(): void {
    for (const [rows, op, dataObject] of this.#rowEvents) {
      // The table on top tells its own writes from the others, which it reports as remote.
      void rows.reporter.dataChangedEmitter.emit({ dataObject, op, source: 'local' });
    }
  }

  touch({ tableName, recordId }: RecordKey): void {
    const recordIds = this.recordIdsByTableName.get(tableName) ?? new Set();
    this.recordIdsByTableName.set(tableName, recordIds.add(recordId));
  }
}
