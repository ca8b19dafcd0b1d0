/*
 * SQL that a person or an agent typed may run for hours, and nothing can interrupt a statement of
 * our driver, not even in a worker thread. So it is run by a process of its own, which can be
 * killed, while the host goes on serving. A write that is killed has committed nothing.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { deserialize, serialize } from 'node:v8';
import { IN_TIME } from '../../sdk/orm/sql/query';
import { findDriver, unlockingPragmas } from './encrypted-file';

export interface ApartStatement {
  path: string;
  key: string;
  sql: string;
  /** The values of a read, as the driver binds them. */
  params?: unknown;
  /** Sends all rows at once, which is faster. */
  isWhole?: boolean;
  timeoutMs?: number;
}

/** The order to the other process. It goes by its standard input: a command line would show the key. */
interface Order extends ApartStatement {
  isWrite: boolean;
  driverPath: string;
  pragmas: string[];
  inTime: string;
  lifetimeMs: number;
  maxRowSize: number;
}

interface Outcome {
  columns: string[];
  changes: number;
}

type Report =
  { columns: string[] } | { rows: unknown[][] } | { error: string } | { changes: number };

const TIMEOUT_MS = 30_000;
const ORPHAN_GRACE_MS = 5000;
/** The largest row, in characters and bytes. The host takes a row in whole before anybody can turn it down. */
const MAX_ROW_SIZE = 64 * 1024 * 1024;

/** Hands over the values of one row after another until `take` says no, and returns the columns. */
export async function readApart(
  statement: ApartStatement,
  take: (values: unknown[]) => boolean,
): Promise<string[]> {
  return (await runApart(statement, false, take)).columns;
}

/** Holds the file's write lock while it runs, so the caller must keep its own writes back. */
export async function writeApart(statement: ApartStatement): Promise<{ changes: number }> {
  const { changes } = await runApart(statement, true, () => true);
  return { changes };
}

async function runApart(
  statement: ApartStatement,
  isWrite: boolean,
  take: (values: unknown[]) => boolean,
): Promise<Outcome> {
  const { key, timeoutMs = TIMEOUT_MS } = statement;
  const order: Order = {
    ...statement,
    isWrite,
    driverPath: findDriver(),
    pragmas: [...unlockingPragmas(key), 'synchronous = FULL'],
    inTime: IN_TIME,
    lifetimeMs: timeoutMs + ORPHAN_GRACE_MS,
    maxRowSize: MAX_ROW_SIZE,
  };
  const child = spawn(process.execPath, ['-e', `(${runOrder})(require)`], {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  let failure = 'The process that ran the query stopped';
  const timer = setTimeout(() => {
    failure = `The query timed out after ${timeoutMs / 1000} seconds, and was stopped`;
    child.kill('SIGKILL');
  }, timeoutMs);
  // These failures need no handling here: the output below then ends too early.
  child.on('error', () => {});
  child.stdin.on('error', () => {});
  child.stdin.end(serialize(order));
  try {
    let columns: string[] = [];
    for await (const line of createInterface(child.stdout)) {
      if (child.killed) break; // its last line may be cut short
      const report: Report = deserialize(Buffer.from(line, 'base64'));
      if ('error' in report) throw new Error(report.error);
      if ('changes' in report) return { columns, changes: report.changes };
      if ('columns' in report) columns = report.columns;
      else if (!report.rows.every(take)) return { columns, changes: 0 };
    }
    throw new Error(failure);
  } finally {
    clearTimeout(timer);
    child.kill('SIGKILL');
    child.stdout.destroy();
  }
}

/** The whole of the other process. It travels as text, so it can use nothing but its argument. */
function runOrder(load: NodeJS.Require): void {
  const { readFileSync, writeFileSync } = load('node:fs');
  const { deserialize, serialize } = load('node:v8');
  const { Worker } = load('node:worker_threads');
  const report = (what: Report) => writeFileSync(1, `${serialize(what).toString('base64')}\n`);
  const order: Order = deserialize(readFileSync(0));
  const { path, isWrite, params = [] } = order;
  // Should the host die, nobody else would end a statement that never does.
  const watchdog = `setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${order.lifetimeMs})`;
  // The watchdog has an output of its own: sharing ours would make that non-blocking, and cut long reports short.
  new Worker(watchdog, { eval: true, stdout: true, stderr: true }).unref();
  try {
    const connection = new (load(order.driverPath))(path, {
      readonly: !isWrite,
      fileMustExist: true,
    });
    for (const pragma of order.pragmas) connection.pragma(pragma);
    connection.function(order.inTime, () => 1);
    const statement = connection.prepare(order.sql);
    if (isWrite) {
      const { changes } = statement.run();
      if (connection.inTransaction) throw new Error('A statement cannot leave a transaction open');
      report({ changes });
      return;
    }
    report({ columns: statement.columns().map(({ name }: { name: string }) => name) });
    if (order.isWhole) report({ rows: statement.raw().all(params) });
    else
      for (const values of statement.raw().iterate(params)) {
        let size = 0;
        for (const value of values) size += value?.length ?? 0;
        if (size > order.maxRowSize)
          throw new Error('A row of the result is too large. Select less of it.');
        report({ rows: [values] });
      }
    report({ changes: 0 });
  } catch (error) {
    report({ error: error instanceof Error ? error.message : String(error) });
  }
}
