/**
 * Builds a console whose methods turn their arguments into one string and pass that to the target.
 * Formatting catches what a value throws while it is read, so logging an odd object doesn't fail
 * the caller. Counters and timers are kept per console, in maps keyed by the label's text. The
 * limit covers the cut note too: 15,987 characters are kept and the note adds 13.
 */
export const SANDBOX_CONSOLE_MAX_CHARS = 16_000;
const CUT_NOTE = '… (truncated)';

type Level = 'log' | 'info' | 'warn' | 'error' | 'debug';
type Write = (text: string) => void;

/** Hands the worker's console nothing but text, so none of the package's objects is inspected there. */
export function createSandboxConsole(target: { log: Write } & Partial<Record<Level, Write>>) {
  const countsByLabel = new Map<string, number>();
  const startTimesByLabel = new Map<string, number>();
  // The target's method is looked up at each call, with `log` in place of a missing one. A target
  // overwritten with these functions would therefore call itself without end, so such a caller has
  // to pass a copy.
  const writer =
    (level: Level) =>
    (...args: unknown[]): void =>
      (target[level] ?? target.log)(formatArguments(args));
  const log = writer('log');
  const debug = writer('debug');
  const error = writer('error');

  function timeLog(label: unknown = 'default', ...args: unknown[]): void {
    // A label that was never started, or has ended, logs nothing.
    const startTime = startTimesByLabel.get(String(label));
    if (startTime !== undefined) log(`${String(label)}: ${Date.now() - startTime}ms`, ...args);
  }

  return {
    log,
    info: writer('info'),
    warn: writer('warn'),
    error,
    debug,
    trace: (...args: unknown[]) => debug('Trace:', ...args),
    dir: (value: unknown) => log(value),
    table: (value: unknown) => log(value),
    group: log,
    groupCollapsed: log,
    groupEnd() {},
    assert(condition: unknown, ...args: unknown[]) {
      if (!condition) error('Assertion failed:', ...args);
    },
    count(label: unknown = 'default') {
      const count = (countsByLabel.get(String(label)) ?? 0) + 1;
      countsByLabel.set(String(label), count);
      log(`${String(label)}: ${count}`);
    },
    countReset: (label: unknown = 'default') => void countsByLabel.delete(String(label)),
    time: (label: unknown = 'default') => void startTimesByLabel.set(String(label), Date.now()),
    timeLog,
    timeEnd(label: unknown = 'default') {
      // The time must be logged before the label is deleted, or there would be no start to measure
      // from.
      timeLog(label);
      startTimesByLabel.delete(String(label));
    },
  };
}

function formatArguments(args: unknown[]): string {
  let text = '';
  for (const value of args) {
    text += (text && ' ') + formatValue(value);
    // Checked after each value, so the arguments behind an overlong one are never formatted.
    if (text.length > SANDBOX_CONSOLE_MAX_CHARS) {
      return text.slice(0, SANDBOX_CONSOLE_MAX_CHARS - CUT_NOTE.length) + CUT_NOTE;
    }
  }
  return text;
}

function formatValue(value: unknown): string {
  try {
    if (value instanceof Error) {
      const { stack } = value;
      return typeof stack === 'string' && stack ? stack : `${value.name}: ${value.message}`;
    }
    if (typeof value === 'function') return `[Function ${value.name || 'anonymous'}]`;
    if (typeof value !== 'object' || value === null) return String(value);
    // Cycles and BigInts make JSON fail, and a `toJSON` can yield undefined; such values show as
    // their tag, such as `[object Object]`.
    return jsonOf(value) ?? Object.prototype.toString.call(value);
  } catch {
    return '[unprintable]';
  }
}

function jsonOf(value: object): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}
