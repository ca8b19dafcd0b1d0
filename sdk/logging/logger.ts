import { copyValue } from '../util/copy-value';
import { newid } from '../util/ids';
import { savedConsole } from '../util/saved-console';
import { isObject, toJSONString } from '../util/serial-json';
import { sleep } from '../util/timers';
import { getTimestamp } from '../util/timestamp';
import { type ConsoleLog, ConsoleLogs, type LogLevel } from './console-logs-table';
import { OutputTail } from './output-tail';
import { loggingProcess } from './process-identity';
import { isRepeatedTooOften } from './repeats';

export interface LoggerOptions {
  /** The process on whose behalf this one writes, such as "worker". */
  process?: string;
}

export interface LogCall {
  level: LogLevel;
  args: readonly unknown[];
  stackTrace?: string;
}

const MAX_PENDING_LOGS = 1000;
const FLUSH_PAUSE_MS = 10;

/** A console that also keeps each line as a row. No failure of it reaches the code that logged. */
export class Logger {
  readonly source: string;
  readonly process?: string;
  readonly #outputTail?: OutputTail;
  pendingLogs: LogCall[] = [];
  waitingForConsoleLogsTable = true;

  constructor(source?: string, options?: LoggerOptions) {
    this.source = source ?? fileNameOf(framesAbove(new Error())[0]) ?? 'unknown';
    this.process = options?.process;
    if (this.process) this.#outputTail = new OutputTail(reportFailure);
    ConsoleLogs().then(() => {
      this.waitingForConsoleLogsTable = false;
      return this.flushPendingLogs();
    }, reportFailure);
  }

  debug(...args: unknown[]): void {
    savedConsole.debug(...args);
    this.writeLog('debug', args);
  }

  info(...args: unknown[]): void {
    savedConsole.info(...args);
    this.writeLog('info', args);
  }

  log(...args: unknown[]): void {
    savedConsole.log(...args);
    this.writeLog('log', args);
  }

  warn(...args: unknown[]): void {
    savedConsole.warn(...args);
    this.writeLog('warn', args);
  }

  error(...args: unknown[]): void {
    savedConsole.error(...args);
    this.writeLog('error', args);
  }

  writeLog(level: LogLevel, args: readonly unknown[]): void {
    const call: LogCall = { level, args };
    if (level === 'error' && !this.process) {
      // Taken now, while the caller is on the stack; the first frame is the log method.
      call.stackTrace = framesAbove(new Error()).slice(1).join('\n');
    }
    if (!this.waitingForConsoleLogsTable) {
      void this.#writeRow(call);
    } else if (this.pendingLogs.length < MAX_PENDING_LOGS) {
      this.pendingLogs.push(call);
    } else {
      savedConsole.warn(
        '[console-logger] Pending log queue is full, dropping new logs until initialization',
      );
    }
  }

  /** Writes the waiting lines with pauses, so that a long queue does not hold up the start of the application. */
  async flushPendingLogs(): Promise<void> {
    for (const call of this.pendingLogs.splice(0)) {
      await sleep(FLUSH_PAUSE_MS);
      await this.#writeRow(call);
    }
  }

  async #writeRow({ level, args, stackTrace }: LogCall): Promise<void> {
    try {
      const timestamp = getTimestamp();
      const { head, rest } = splitHead(args);
      if (isRepeatedTooOften(level, head, this.source)) return;
      const row: ConsoleLog = {
        logId: newid(),
        timestamp,
        level,
        process: this.process ?? loggingProcess.name,
        processInstanceId: loggingProcess.instanceId,
        source: this.source,
        ...messageAndContext(head, rest),
        stackTrace,
      };
      if (this.#outputTail) this.#outputTail.add(row);
      else await (await ConsoleLogs()).insert(row);
    } catch (error) {
      reportFailure(error);
    }
  }
}

function splitHead(args: readonly unknown[]): { head: string; rest: readonly unknown[] } {
  const [first, ...others] = args;
  if (typeof first === 'string') return { head: first, rest: others };
  if (first === undefined) return { head: args.length > 0 ? 'undefined' : '', rest: others };
  return { head: toJSONString(first), rest: isContext(first) ? args : others };
}

function messageAndContext(
  head: string,
  rest: readonly unknown[],
): Pick<ConsoleLog, 'message' | 'context'> {
  const firstObject = rest.find(isContext);
  const wordCount = firstObject ? rest.indexOf(firstObject) : rest.length;
  const words = rest.slice(0, wordCount).map(toWord);
  const context = rest.length - wordCount > 1 ? rest.slice(wordCount) : firstObject;
  // A copy: the caller may go on to change what it logged, and may log kinds that no row holds.
  return { message: [head, ...words].join(' '), context: copyValue(context) };
}

function isContext(value: unknown): value is Record<string, unknown> | unknown[] {
  return Array.isArray(value) || isObject(value);
}

function toWord(value: unknown): string {
  return (value instanceof Date && value.toJSON()) || String(value);
}

/** The frames of an error's stack above the function that made it. */
function framesAbove({ stack = '' }: Error): string[] {
  return stack.split('\n').slice(2);
}

function fileNameOf(frame = ''): string | undefined {
  return /([^/\\(\s]+):\d+:\d+\)?$/.exec(frame)?.[1];
}

function reportFailure(error: unknown): void {
  savedConsole.error('[console-logger] Failed to write log to database:', error);
}
