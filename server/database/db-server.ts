import { dirname } from 'node:path';
import { assertRoomIn } from '../../orvel-device/files/host-chunk-storage';
import type {
  Row,
  SqlParams,
  TransactionalDatabase,
  TransactionOptions,
} from '../../sdk/orm/types';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { readApart, writeApart } from './apart-statement';
import { allowedPragmaOf, Connection, paramsToBindings } from './connection';
import { flushLog, openForReading, openForWriting } from './encrypted-file';
import { removeDatabaseFile, trackOpenFile, untrackOpenFile } from './open-files';
import { storeFilePath } from './paths';
import { vacuumInThread } from './vacuum';

export type DbSecretProvider = () => string | Promise<string>;

interface Connections {
  path: string;
  writer: Connection;
  reader: Connection;
}

const NOT_OPEN = 'Database not open';
/** How long a package's query may hold up the host. To read the longest list that is allowed takes less. */
const LONGEST_READ_MS = 1000;
/** The limit for the next queries after one that took longer: a package can send a hundred of them at once. */
const NEXT_READ_MS = 50;
const NEXT_READS_FOR_MS = 10_000;
/** Statements that can only read, and change nothing about their connection. */
const SELECT = /^\s*SELECT\b/i;

/** One store: an encrypted file, opened on first use. Reads see the last committed state, even in a transaction. */
export class DBServer implements TransactionalDatabase {
  readonly userId: string;
  /** Absent for the personal store. */
  readonly groupId: string | undefined;
  readonly #getDbSecret: DbSecretProvider;
  #opening: Promise<void> | undefined;
  #connections: Connections | undefined;
  /** Another thread or process, which holds the write lock until this settles. */
  #otherWriter: Promise<unknown> | undefined;
  /** Reads that take too long for the host. They run one at a time, as each has a process. */
  readonly #longReads = new KeyedQueue();
  #latestLongReadAt = Number.NEGATIVE_INFINITY;
  #writeCount = 0;
  #owesFlush = false;

  constructor(getDbSecret: DbSecretProvider, userId: string, groupId?: string) {
    this.#getDbSecret = getDbSecret;
    this.userId = userId;
    this.groupId = groupId;
  }

  get writeCount(): number {
    return this.#writeCount;
  }

  openDb(): Promise<void> {
    if (this.#opening !== undefined) return this.#opening;
    const isCurrent = () => this.#opening === opening;
    const opening: Promise<void> = this.#open(isCurrent).catch((error) => {
      if (isCurrent()) this.close();
      throw error;
    });
    this.#opening = opening;
    return opening;
  }

  async get<Result = Row>(sql: string, params: SqlParams = []): Promise<Result | undefined> {
    await this.openDb();
    return this.#forReading(sql, NOT_OPEN).get(sql, params);
  }

  async all<Result = Row>(sql: string, params: SqlParams = []): Promise<Result[]> {
    await this.openDb();
    return this.#forReading(sql, NOT_OPEN).all(sql, params);
  }

  async allInTime<Result = Row>(sql: string, params: SqlParams = []): Promise<Result[]> {
    await this.openDb();
    const isNext = performance.now() - this.#latestLongReadAt < NEXT_READS_FOR_MS;
    const timeoutMs = isNext ? NEXT_READ_MS : LONGEST_READ_MS;
    const rows = this.#forReading(sql, NOT_OPEN).allWithin<Result>(timeoutMs, sql, params);
    if (rows) return rows;
    this.#latestLongReadAt = performance.now();
    return this.#longReads.run('', () => this.#allApart<Result>(sql, params));
  }

  /** Reads in a process apart, which is stopped when the statement takes too long. */
  async readWhile(
    sql: string,
    take: (values: unknown[]) => boolean,
    timeoutMs?: number,
  ): Promise<string[]> {
    await this.openDb();
    allowedPragmaOf(sql);
    const path = storeFilePath(this.userId, this.groupId);
    return readApart({ path, key: await this.#getDbSecret(), sql, timeoutMs }, take);
  }

  async exec(
    sql: string,
    params: SqlParams = [],
    options: TransactionOptions = {},
  ): Promise<{ changes: number }> {
    await this.whenWritable();
    if (options.isFlushedLater) {
      return this.runInTransaction(() => this.execSync(sql, params), options);
    }
    this.#writeCount++;
    return this.#opened(NOT_OPEN).writer.runAlone(sql, params);
  }

  /** Writes in a process apart, with a time limit too. Reads go on meanwhile, and other writes wait. */
  async execBounded(sql: string, timeoutMs?: number): Promise<{ changes: number }> {
    // Most pragmas change only the connection that runs them.
    if (allowedPragmaOf(sql)) return this.exec(sql);
    try {
      return await this.#writeElsewhere((path, key) => writeApart({ path, key, sql, timeoutMs }));
    } finally {
      this.#writeCount++;
    }
  }

  getSync<Result = Row>(sql: string, params: SqlParams = []): Result | undefined {
    const failureText = 'Database not open. Call openDb() first or use async get().';
    return this.#forReading(sql, failureText).get(sql, params);
  }

  allSync<Result = Row>(sql: string, params: SqlParams = []): Result[] {
    const failureText = 'Database not open. Call openDb() first or use async all().';
    return this.#forReading(sql, failureText).all(sql, params);
  }

  execSync(sql: string, params: SqlParams = []): { changes: number } {
    const { writer } = this.#opened('Database not open. Call openDb() first or use async exec().');
    this.#writeCount++;
    return writer.run(sql, params);
  }

  /** Commits when `work` returns and rolls back when it throws. Transactions may be nested. */
  runInTransaction<Result>(work: () => Result, options?: TransactionOptions): Result {
    const { writer } = this.#opened('Database not open. Call openDb() first.');
    if (options?.isFlushedLater) this.#owesFlush = true;
    return writer.runInTransaction(work, options);
  }

  flush(): void {
    if (!this.#owesFlush) return;
    flushLog(this.#opened(NOT_OPEN).path);
    this.#owesFlush = false; // only now: after a failure it is still owed
  }

  async whenWritable(): Promise<void> {
    await this.openDb();
    while (this.#otherWriter !== undefined) await this.#otherWriter;
  }

  assertRoom(): Promise<void> {
    return assertRoomIn(dirname(storeFilePath(this.userId, this.groupId)));
  }

  vacuum(): Promise<void> {
    return this.#writeElsewhere(vacuumInThread);
  }

  /** Whether a text is one statement that returns rows and changes nothing, as SQLite judges it. */
  async isReadOnlyQuery(sql: string): Promise<boolean> {
    await this.openDb();
    return this.#opened(NOT_OPEN).reader.isReadOnlyQuery(sql);
  }

  /** Calls that still wait for the open fail; later ones open the file again. */
  close(): void {
    const connections = this.#connections;
    this.#writeCount++; // the next file under this name may be another
    this.#owesFlush = false;
    this.#connections = undefined;
    this.#opening = undefined;
    untrackOpenFile(this);
    // The last connection to close folds the log into the file, and only the writer can.
    connections?.reader.close();
    connections?.writer.close();
  }

  delete(): void {
    removeDatabaseFile(storeFilePath(this.userId, this.groupId));
  }

  async rekeyDb(_newKey: string): Promise<never> {
    throw new Error('rekeyDb not implemented');
  }

  async #allApart<Result>(sql: string, params: SqlParams): Promise<Result[]> {
    const path = storeFilePath(this.userId, this.groupId);
    const key = await this.#getDbSecret();
    const rows: unknown[][] = [];
    const order = { path, key, sql, params: paramsToBindings(params), isWhole: true };
    const columns = await readApart(order, (values) => rows.push(values) > 0);
    return rows.map(
      (values) => Object.fromEntries(columns.map((name, at) => [name, values[at]])) as Result,
    );
  }

  /** Lets another thread or process write. `whenWritable` holds our own writes, which would block the process. */
  async #writeElsewhere<Result>(
    write: (path: string, key: string) => Promise<Result>,
  ): Promise<Result> {
    await this.openDb();
    const key = await this.#getDbSecret();
    while (this.#otherWriter !== undefined) await this.whenWritable();
    const writing = write(this.#opened(NOT_OPEN).path, key);
    const release = () => {
      this.#otherWriter = undefined;
    };
    this.#otherWriter = writing.then(release, release);
    return writing;
  }

  async #open(isCurrent: () => boolean): Promise<void> {
    const path = storeFilePath(this.userId, this.groupId);
    trackOpenFile(this, path);
    const key = await this.#getDbSecret();
    // Closed meanwhile. Going on would bring back a file that has just been deleted.
    if (!isCurrent()) throw new Error(NOT_OPEN);
    const writer = new Connection(openForWriting(path, key));
    try {
      const reader = new Connection(openForReading(path, key));
      this.#connections = { path, writer, reader };
    } catch (error) {
      writer.close();
      throw error;
    }
  }

  /** The connection for a read: mostly the writer, whose cache outlives a commit. */
  #forReading(sql: string, failureText: string): Connection {
    const { writer, reader } = this.#opened(failureText);
    return SELECT.test(sql) && !writer.isInTransaction ? writer : reader;
  }

  #opened(failureText: string): Connections {
    if (!this.#connections) throw new Error(failureText);
    return this.#connections;
  }
}
