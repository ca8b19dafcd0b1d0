import type Database from 'better-sqlite3-multiple-ciphers';
import { isKeyPragma, isSettingPragma, type Pragma, parsePragma } from '../../sdk/orm/sql/pragmas';
import { IN_TIME } from '../../sdk/orm/sql/query';
import type { SqlParams, TransactionOptions } from '../../sdk/orm/types';
import { BoundedMap } from '../../sdk/util/bounded-map';
import type { SqliteConnection } from './encrypted-file';
import { noticingDamage } from './known-damage';

/** Filters put their values into the text, so there is no end to distinct statements. */
const KEPT_STATEMENTS = 500;
/** A longer text is a one-off, such as a list of ids, and its compiled form is large. */
const LONGEST_KEPT_SQL = 10_000;
/** Rows of a table with hundreds of columns take longer to compile for than to write. */
const LONGEST_KEPT_WRITE = 100_000;

const OUT_OF_TIME = new Error('The query takes too long');

/** An open file with the statements it has compiled: running a kept one takes a quarter of the time. */
export class Connection {
  readonly #sqlite: SqliteConnection;
  readonly #statementsBySql = new BoundedMap<string, Database.Statement>(KEPT_STATEMENTS);
  readonly #inTransaction: (work: () => unknown) => unknown;
  #endsAt = Number.POSITIVE_INFINITY;

  constructor(sqlite: SqliteConnection) {
    this.#sqlite = sqlite;
    sqlite.function(IN_TIME, () => {
      if (performance.now() > this.#endsAt) throw OUT_OF_TIME;
      return 1;
    });
    this.#inTransaction = sqlite.transaction((work: () => unknown) => work());
  }

  get isInTransaction(): boolean {
    return this.#sqlite.inTransaction;
  }

  get<Result>(sql: string, params: SqlParams): Result | undefined {
    return this.#access(() => this.#prepare(sql).get(paramsToBindings(params))) as
      | Result
      | undefined;
  }

  all<Result>(sql: string, params: SqlParams): Result[] {
    return this.#access(() => this.#prepare(sql).all(paramsToBindings(params))) as Result[];
  }

  /** The rows, or nothing when looking through them takes longer than the limit. The condition must call `IN_TIME`. */
  allWithin<Result>(timeoutMs: number, sql: string, params: SqlParams): Result[] | undefined {
    this.#endsAt = performance.now() + timeoutMs;
    try {
      return this.all(sql, params);
    } catch (error) {
      if (error === OUT_OF_TIME) return undefined;
      throw error;
    } finally {
      this.#endsAt = Number.POSITIVE_INFINITY;
    }
  }

  run(sql: string, params: SqlParams): { changes: number } {
    const { changes } = this.#access(() =>
      this.#prepare(sql, LONGEST_KEPT_WRITE).run(paramsToBindings(params)),
    );
    return { changes };
  }

  /** Runs a statement outside `runInTransaction`. A typed BEGIN is undone: it would keep every later write unsaved. */
  runAlone(sql: string, params: SqlParams): { changes: number } {
    const wasInTransaction = this.#sqlite.inTransaction;
    const result = this.run(sql, params);
    if (wasInTransaction || !this.#sqlite.inTransaction) return result;
    this.#sqlite.exec('ROLLBACK');
    throw new Error('A statement cannot leave a transaction open');
  }

  isReadOnlyQuery(sql: string): boolean {
    const pragma = allowedPragmaOf(sql);
    // Refused here: merely to ask SQLite about such a pragma would change how every later read behaves.
    if (pragma && isSettingPragma(pragma)) return false;
    const statement = this.#prepare(sql);
    return statement.readonly && statement.reader;
  }

  runInTransaction<Result>(
    work: () => Result,
    { isFlushedLater }: TransactionOptions = {},
  ): Result {
    if (!isFlushedLater || this.#sqlite.inTransaction) return this.#inTransaction(work) as Result;
    this.#sqlite.pragma('synchronous = NORMAL');
    try {
      return this.#inTransaction(work) as Result;
    } finally {
      this.#sqlite.pragma('synchronous = FULL');
    }
  }

  close(): void {
    this.#sqlite.close();
  }

  #access<Result>(access: () => Result): Result {
    return noticingDamage(this.#sqlite.name, access);
  }

  #prepare(sql: string, longestKept = LONGEST_KEPT_SQL): Database.Statement {
    const kept = this.#statementsBySql.get(sql);
    if (kept) return kept;
    const pragma = allowedPragmaOf(sql);
    const statement = this.#sqlite.prepare(sql);
    // Many pragmas do their work while they compile, so a kept one would answer from the past.
    if (!pragma && sql.length <= longestKept) this.#statementsBySql.set(sql, statement);
    return statement;
  }
}

export function allowedPragmaOf(sql: string): Pragma | undefined {
  const pragma = parsePragma(sql);
  if (pragma && isKeyPragma(pragma)) throw new Error(`PRAGMA ${pragma.name} is not allowed`);
  return pragma;
}

/** The driver binds "$name" from a member without the sign. Most lists are bound uncopied, to spare garbage. */
export function paramsToBindings(params: SqlParams): unknown {
  if (Array.isArray(params)) return params.every(isBinding) ? params : params.map(valueToBinding);
  return Object.fromEntries(
    Object.entries(params).map(([name, value]) => [
      name.replace(/^[$:@]/, ''),
      valueToBinding(value),
    ]),
  );
}

function valueToBinding(value: unknown): unknown {
  if (typeof value === 'boolean') return Number(value);
  return value instanceof Date ? value.toISOString() : (value ?? null);
}

function isBinding(value: unknown): boolean {
  return typeof value === 'string' || typeof value === 'number' || value === null;
}
