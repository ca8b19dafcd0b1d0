import { sleep } from '../../sdk/util/timers';
import { installMainProcessErrorLogging } from './process-errors';

/** The time for reading why a start failed: many desktops take a notification away with the process that sent it. */
const LAST_WORDS_MS = 15_000;

// A module of its own, so that it has run before the others load and may fail.
installMainProcessErrorLogging();

let showLastWords: (error: unknown) => Promise<void> = async () => {};

/** Has a start that fails told on the screen, which nobody can before the desktop's modules have loaded. */
export function showFailedStartBy(show: typeof showLastWords): void {
  showLastWords = show;
}

/** Ends a host that fails to load, once that is told: it would live on with its lock and an empty window. */
export async function exitAsFailed(error: unknown): Promise<void> {
  await Promise.race([showLastWords(error).catch(() => {}), sleep(LAST_WORDS_MS)]);
  process.exit(1);
}
process.once('uncaughtException', exitAsFailed);
setImmediate(() => process.off('uncaughtException', exitAsFailed));

// Ends as failed when nothing is left to wait for, as after a start that failed: every proper end is an explicit exit.
process.once('beforeExit', () => {
  process.exitCode = 1;
});
