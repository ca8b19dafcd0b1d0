import { type Command, InvalidArgumentError } from 'commander';
import type { ConsoleLog } from '../../sdk/logging/console-logs-table';
import type { DataFilter, QueryOptions } from '../../sdk/orm/types';
import { logsContractId } from '../../sdk/system/ids';
import { sleep } from '../../sdk/util/timers';
import { addCommand, withSession } from '../command';
import { printRecord, toJsonText } from '../output';
import type { Session } from '../session';

interface LogsOptions {
  follow?: boolean;
  errors?: boolean;
  lines: number;
}

const TABLE_NAME = 'ConsoleLogs';
const POLL_INTERVAL_MS = 1000;
const POLL_PAGE_SIZE = 500;
/** How far back each poll looks: the window's rows are stored a moment after the time that they bear. */
const LATE_ROW_MS = 5000;

export function addLogsCommand(program: Command): void {
  addCommand(program, 'logs', "print the newest rows of the application's log", 'orvel logs -f -e')
    .option('-f, --follow', 'go on printing new rows')
    .option('-e, --errors', 'only errors')
    .option('-n, --lines <count>', 'how many rows to begin with', parseCount, 50)
    // A device has one log, in its personal store.
    .action(withSession((session, options: LogsOptions) => logs(session.inPersonalStore, options)));
}

function parseCount(text: string): number {
  if (!/^[1-9]\d{0,5}$/.test(text)) throw new InvalidArgumentError('Give 1 to 999999.');
  return Number(text);
}

async function logs(session: Session, { follow, errors, lines }: LogsOptions): Promise<void> {
  const filter = errors ? { level: 'error' } : {};
  const rows = await listRows(session, filter, { sortBy: ['-timestamp'], pageSize: lines });
  for (const row of rows.reverse()) printRow(session, row);
  if (follow) await poll(session, filter, rows);
}

/** Prints new lines by asking for them again and again, since another device sends no events through our host. */
async function poll(session: Session, filter: DataFilter, printed: ConsoleLog[]): Promise<never> {
  const firstTimestamp = printed[0]?.timestamp ?? 0;
  let recent = printed;
  for (;;) {
    await Promise.race([sleep(POLL_INTERVAL_MS), session.host.lost]);
    const newest = recent.at(-1)?.timestamp ?? 0;
    const rows = await rowsSince(session, filter, Math.max(firstTimestamp, newest - LATE_ROW_MS));
    const printedIds = new Set(recent.map(({ logId }) => logId));
    for (const row of rows) if (!printedIds.has(row.logId)) printRow(session, row);
    if (rows.length > 0) recent = rows;
  }
}

async function rowsSince(session: Session, filter: DataFilter, timestamp: number) {
  const rows: ConsoleLog[] = [];
  const options = { sortBy: ['timestamp'], pageSize: POLL_PAGE_SIZE };
  for (let bound: DataFilter = { $gte: timestamp }; ; ) {
    const page = await listRows(session, { ...filter, timestamp: bound }, options);
    rows.push(...page);
    if (page.length < POLL_PAGE_SIZE) return rows;
    bound = { $gt: page.at(-1)?.timestamp };
  }
}

async function listRows(session: Session, filter: DataFilter, options: QueryOptions) {
  const { host, deviceId } = session;
  const rows = deviceId
    ? await host.call('remoteQueryLogs', deviceId, { filter, ...options })
    : await session.contract(logsContractId).callTable(TABLE_NAME, 'list', [filter, options]);
  return rows as ConsoleLog[];
}

function printRow(session: Session, row: ConsoleLog): void {
  const { timestamp, level, process, message, context, stackTrace } = row;
  const head = `${localTime(timestamp)} ${level.padEnd(5)} [${process}] ${message}`;
  // An error's own stack says more than the place where it was logged.
  const [detail, trace] =
    context instanceof Error ? [context.stack] : [context && toJsonText(context), stackTrace];
  const line = detail ? `${head} ${detail}` : head;
  printRecord(session, row, trace ? `${line}\n${trace}` : line);
}

/** Writes a time such as "2026-03-09 14:05:07.123". */
function localTime(timestamp: number): string {
  const offsetMs = new Date(timestamp).getTimezoneOffset() * 60_000;
  // `toJSON` answers null for a time that does not exist, where `toISOString` would fail.
  const text: string | null = new Date(timestamp - offsetMs).toJSON();
  return text?.slice(0, -1).replace('T', ' ') ?? String(timestamp);
}
