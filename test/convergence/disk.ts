import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import type { Row, TransactionalDatabase } from '../../sdk/orm/types';
import type { DBServer } from '../../server/database/db-server';
import { openTestDatabase } from '../support/database';
import { NOTES } from '../support/notes-table';

export type Image = { name: string; sql: string; rows: Row[]; indexes: Row[] }[];

const INDEXES = `SELECT replace(sql, 'INDEX', 'INDEX IF NOT EXISTS') AS sql FROM sqlite_master
  WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL`;

const FAULT = 'injected fault';
const spareDisks: DBServer[] = [];

/** An empty encrypted store. Files are used again, as making one costs more than a whole history. */
export async function takeDisk(): Promise<DBServer> {
  const spare = spareDisks.pop();
  if (spare) return spare;
  const disk = await openTestDatabase();
  // The power never fails here; a real kill has a test of its own.
  await disk.exec('PRAGMA synchronous = OFF');
  return disk;
}

export function returnDisk(disk: DBServer): void {
  writeImage(disk, []);
  spareDisks.push(disk);
}

export function readImage(disk: DBServer): Image {
  return tablesOf(disk).map((table) => ({
    ...table,
    rows: disk.allSync(`SELECT * FROM ${quoteIdentifier(table.name)}`),
    indexes: disk.allSync(INDEXES, [table.name]),
  }));
}

export function writeImage(disk: DBServer, image: Image): void {
  disk.runInTransaction(() => {
    for (const { name } of tablesOf(disk)) {
      // The one table whose columns differ from device to device.
      disk.execSync(`${name === NOTES ? 'DROP TABLE' : 'DELETE FROM'} ${quoteIdentifier(name)}`);
    }
    for (const { name, sql, rows, indexes } of image) {
      disk.execSync(sql.replace('CREATE TABLE', 'CREATE TABLE IF NOT EXISTS'));
      for (const values of rows.map(Object.values)) {
        const marks = values.map(() => '?').join();
        disk.execSync(`INSERT INTO ${quoteIdentifier(name)} VALUES (${marks})`, values);
      }
      for (const index of indexes) disk.execSync(String(index.sql));
    }
  });
}

/**
 * The disk as one run of a program has it. `fate` is asked at each statement of a transaction and
 * before its commit: the disk may fail just then, or the program be killed and do nothing more.
 */
export class FaultyDisk implements TransactionalDatabase {
  isDead = false;
  readonly #disk: DBServer;
  readonly #fate: (isCommit: boolean) => 'fail' | 'die' | undefined;
  #isInTransaction = false;

  constructor(disk: DBServer, fate: (isCommit: boolean) => 'fail' | 'die' | undefined) {
    this.#disk = disk;
    this.#fate = fate;
  }

  get: DBServer['get'] = async (sql, params) => this.#alive().getSync(sql, params);
  all: DBServer['all'] = async (sql, params) => this.#alive().allSync(sql, params);
  exec: DBServer['exec'] = async (sql, params) => this.execSync(sql, params);
  getSync: DBServer['getSync'] = (sql, params) => this.#alive().getSync(sql, params);
  allSync: DBServer['allSync'] = (sql, params) => this.#alive().allSync(sql, params);

  execSync: DBServer['execSync'] = (sql, params) => {
    if (this.#isInTransaction) this.#tempt(false);
    else if (/^\s*(INSERT|UPDATE|DELETE|REPLACE)/i.test(sql)) this.#tempt(true);
    return this.#alive().execSync(sql, params);
  };

  runInTransaction<Result>(work: () => Result): Result {
    return this.#alive().runInTransaction(() => {
      this.#isInTransaction = true;
      try {
        const result = work();
        this.#tempt(true);
        return result;
      } finally {
        this.#isInTransaction = false;
      }
    });
  }

  #tempt(isCommit: boolean): void {
    const fate = this.#fate(isCommit);
    this.isDead ||= fate === 'die';
    if (fate) throw fault();
  }

  #alive(): DBServer {
    if (this.isDead) throw fault();
    return this.#disk;
  }
}

export function fault(): Error {
  return Object.assign(new Error(FAULT), { code: 'SQLITE_IOERR' });
}

export function isFault(error: unknown): boolean {
  return error instanceof Error && error.message === FAULT;
}

function tablesOf(disk: DBServer): { name: string; sql: string }[] {
  return disk.allSync("SELECT name, sql FROM sqlite_master WHERE type = 'table' ORDER BY name");
}
