import { recordIdOf } from '../../sdk/orm/record-id';
import type {
  DataFilter,
  DataSource,
  DeleteOptions,
  ITableMetaData,
  QueryOptions,
  Row,
  SaveOptions,
} from '../../sdk/orm/types';
import { UNASKED } from '../../sdk/orm/unasked';
import type { HybridLogicalClock } from '../../sdk/util/hybrid-logical-clock';
import { newid } from '../../sdk/util/ids';
import { foldIfPossible } from './active-set';
import { textToValue } from './change';
import { HELD } from './change-log';
import type { Commit } from './commit';
import { deleteRecord, nextWriteTime, recordWholeRow, saveRecord } from './local-writes';
import { isForWritersOnly } from './table-kinds';
import type { RecordState, TrackedRows } from './tracked-rows';

/** The most past versions that are read. A Writer can add them without end, and active ones come first. */
const MAX_VERSIONS = 100;

const PAST = `SELECT value FROM ChangeTrackingV2
  WHERE tableName = ? AND recordId = ? AND op = 'set' AND path = '/'
    AND coalesce(supersededAt, 0) <> ${HELD} AND value IS NOT NULL
  ORDER BY supersededAt IS NULL DESC, createdAt DESC LIMIT ${MAX_VERSIONS}`;

/** The top of a synchronised table's chain: each write commits together with its change records. */
export class TrackedDataSource implements DataSource {
  readonly tableName: string;
  readonly primaryKeyName: string;
  readonly metaData: ITableMetaData;
  readonly dataSource: DataSource;
  readonly rows: TrackedRows;

  constructor(rows: TrackedRows) {
    this.tableName = rows.tableName;
    this.primaryKeyName = rows.primaryKeyName;
    this.metaData = rows.metaData;
    this.dataSource = rows.reporter;
    this.rows = rows;
  }

  async getWriteClock(recordId: string): Promise<Pick<HybridLogicalClock, 'tick'>> {
    await this.rows.open();
    const { clock } = this.rows.store.log.table;
    return { tick: () => nextWriteTime(this.rows.readRecord(recordId), clock.tick()) };
  }

  /** The latest version of a row by each signer, where roles decide which of them stands. */
  async getVersions(recordId: string): Promise<Row[]> {
    await this.rows.open();
    const { active } = this.rows.readRecord(recordId);
    return active.map((change) => foldIfPossible([change])).filter((row) => row !== undefined);
  }

  /**
   * The versions of a row that this store has taken, also after a delete. First come the latest of each signer, and of
   * these as of the others the newest. The history of removed packages is kept for this.
   */
  async getPastVersions(recordId: string): Promise<Row[]> {
    await this.rows.open();
    const changes = await this.rows.store.db.all<{ value: string }>(PAST, [
      this.tableName,
      recordId,
    ]);
    return changes.map(({ value }) => textToValue(value) as Row);
  }

  async getLatestVersions(): Promise<Row[]> {
    await this.rows.open();
    const changes = await this.rows.store.log.liveChangesOfTable(this.tableName);
    return changes.flatMap((change) => {
      const row = foldIfPossible([change]);
      return row && row.signedAt === change.createdAt ? [row] : []; // any other is refused for good
    });
  }

  /** Records one signer's version, while another's stays the visible row. */
  addVersion(version: Row, standing: Row): Promise<void> {
    return this.#writeTo(version, (commit, record) => {
      recordWholeRow(commit, record, version, Number(version.signedAt), {});
      if (record.stored?.signature !== standing.signature) commit.writeFoldedRow(record, standing);
    });
  }

  get(id: string): Promise<Row | undefined> {
    return this.rows.get(id);
  }

  list(filter?: DataFilter, options?: QueryOptions): Promise<Row[]> {
    return this.rows.list(filter, options);
  }

  count(filter?: DataFilter): Promise<number> {
    return this.rows.count(filter);
  }

  save(row: Row, options?: SaveOptions): Promise<Row> {
    return this.#writeTo(row, (commit, record) => saveRecord(commit, record, row, options));
  }

  /** Writes a new row. A key that is taken fails, as in SQL. */
  insert(row: Row): Promise<Row> {
    return this.#writeTo(row, (commit, record) =>
      saveRecord(commit, { ...record, stored: undefined }, row),
    );
  }

  /** Writes a row that is there. An update of any other changes nothing, as in SQL. */
  update(row: Row): Promise<Row> {
    return this.#writeTo(row, (commit, record) =>
      record.stored ? saveRecord(commit, record, row) : this.rows.updateSync(row),
    );
  }

  delete(idOrRow: string | Row, options?: DeleteOptions): Promise<void> {
    const recordId = recordIdOf(idOrRow, this.primaryKeyName);
    return this.write((commit) => this.#delete(commit, recordId, options));
  }

  /** Saves the rows in one transaction. Where a record is given twice, the last counts. */
  async bulkSave(rows: Row[], options?: SaveOptions): Promise<Row[]> {
    if (rows.length === 0) return [];
    await this.#openToWrite();
    const rowsById = new Map(rows.map((row) => [this.#idOf(row), row]));
    const records = this.rows.readRecords([...rowsById.keys()]);
    return this.rows.store.commit((commit) => {
      for (const record of records) {
        const { recordId } = record;
        rowsById.set(recordId, saveRecord(commit, record, rowsById.get(recordId)!, options));
      }
      return rows.map((row) => rowsById.get(this.#idOf(row))!);
    });
  }

  replace(oldId: string, row: Row, options?: SaveOptions): Promise<Row> {
    return this.write((commit) => {
      // The old row's delete is marked as nobody's decision, so that an edit of it that is still on its way counts.
      if (oldId !== this.#idOf(row)) this.#delete(commit, oldId, UNASKED);
      return saveRecord(commit, this.#read(row), row, options);
    });
  }

  /** One transaction of this device's own writes to the table. */
  async write<Result>(work: (commit: Commit) => Result): Promise<Result> {
    await this.#openToWrite();
    return this.rows.store.commit(work);
  }

  /** Reads the record before the transaction: inside, a read goes by a connection whose cache each commit empties. */
  async #writeTo<Result>(
    row: Row,
    work: (commit: Commit, record: RecordState) => Result,
  ): Promise<Result> {
    await this.#openToWrite();
    const record = this.#read(row);
    return this.rows.store.commit((commit) => work(commit, record));
  }

  async #openToWrite(): Promise<void> {
    if (isForWritersOnly(this)) await this.rows.store.assertMayWrite(this.tableName);
    await this.rows.open();
  }

  #delete(commit: Commit, recordId: string, options?: DeleteOptions): void {
    const record = this.rows.readRecord(recordId);
    if (record.stored) deleteRecord(commit, record, options);
  }

  #read(row: Row): RecordState {
    return this.rows.readRecord(this.#idOf(row));
  }

  /** Gives a row without a key a new one. */
  #idOf(row: Row): string {
    row[this.primaryKeyName] ||= newid();
    return recordIdOf(row, this.primaryKeyName);
  }
}
