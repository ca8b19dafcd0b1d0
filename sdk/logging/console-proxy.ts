/*
 * Puts the methods of a `Logger` in place of the global console's, so that a line is both printed
 * and stored, and prints the rows that other processes add to the shared table. `installed` allows
 * one installation at a time, and `restoreConsole` ends it.
 */
import type { Subscription } from '../events/events';
import { newid } from '../util/ids';
import { savedConsole } from '../util/saved-console';
import { type ConsoleLog, ConsoleLogs, LOG_LEVELS } from './console-logs-table';
import { Logger } from './logger';
import { loggingProcess } from './process-identity';

const CYAN = '\u001b[36m';
const MAGENTA = '\u001b[35m';
const PLAIN = '\u001b[0m';

interface Installation {
  echo?: Subscription;
}

/**
 * Compared by identity as well as presence: after setup, restore and setup again, the first call's
 * late table finds another object here and does not subscribe twice.
 */
let installed: Installation | undefined;

/** Keeps this process's console as rows from now on, and shows the rows of the other processes. */
export function setupConsoleLogsProxy(processName: string): void {
  if (installed) {
    savedConsole.warn('Console logs proxy already setup, skipping...');
    return;
  }
  const proxy: Installation = {};
  installed = proxy;
  loggingProcess.name = processName;
  loggingProcess.instanceId = newid();
  const logger = new Logger(processName);
  // Bound, because the methods use `this` and would otherwise be called on `console`.
  for (const level of LOG_LEVELS) console[level] = logger[level].bind(logger);
  ConsoleLogs()
    .then((table) => {
      if (installed !== proxy) return; // restored while we waited
      proxy.echo = table.dataChanged.subscribe(({ dataObject }) => echoForeignRow(dataObject));
    })
    .catch((error) =>
      savedConsole.error('Failed to subscribe to console logs dataChanged:', error),
    );
  savedConsole.log(
    `Console proxy initialized for process: ${processName} (instance: ${loggingProcess.instanceId})`,
  );
}

export function restoreConsole(): void {
  if (!installed) return;
  // There is no echo yet if the table was still being awaited.
  installed.echo?.unsubscribe();
  installed = undefined;
  Object.assign(console, savedConsole);
  savedConsole.log('Console proxy removed, original console restored');
}

function echoForeignRow(row: ConsoleLog): void {
  // The logger has already printed this process's own lines. The id is compared, since two
  // processes may share a name.
  if (row.processInstanceId === loggingProcess.instanceId) return;
  const prefix = `${row.process === 'renderer' ? CYAN : MAGENTA}[${row.process}]${PLAIN}`;
  const line = [prefix, row.message, ...(row.context ? [row.context] : [])];
  if (LOG_LEVELS.includes(row.level)) savedConsole[row.level](...line);
  else savedConsole.log({ logLevel: row.level }, ...line);
  if (row.stackTrace) savedConsole.error(row.stackTrace);
}
