import { BoundedMap } from '../../sdk/util/bounded-map';
import { failureToText } from '../../sdk/util/errors';

const LOG_FIRST = 5;
const REPEAT_LOG_EVERY = 100;

// Bounded: messages that carry an id or a time are all different.
const countsByError = new BoundedMap<string, number>(10_000);

/** Keeps the process alive through a failure that nobody caught. Call it before all else loads. */
export function installMainProcessErrorLogging(): void {
  process.on('uncaughtException', (error) => {
    logRepeatable('Uncaught exception in the main process', error);
  });
  process.on('unhandledRejection', (error) => {
    logRepeatable('Unhandled promise rejection in the main process', error);
  });
}

function logRepeatable(label: string, error: unknown): void {
  try {
    const key = failureToText(error);
    const count = (countsByError.get(key) ?? 0) + 1;
    countsByError.set(key, count);
    if (count > LOG_FIRST && count % REPEAT_LOG_EVERY !== 0) return;
    console.error(`[ProcessHealth] ${label}${count > 1 ? ` (${count} times)` : ''}:`, error);
  } catch {
    // A failure in here would end the process, which is what we are here to prevent.
  }
}
