import { BoundedMap } from '../../sdk/util/bounded-map';
import { failureToText } from '../../sdk/util/errors';
import { explainMachineFault } from '../base/machine-faults';
import { keepTerminalPlain } from './plain-terminal';

const LOG_FIRST = 5;
const REPEAT_LOG_EVERY = 100;

// Bounded: messages that carry an id or a time are all different.
const countsByError = new BoundedMap<string, number>(10_000);

/** Keeps the process alive through a failure that nobody caught. Call it before all else loads. */
export function installMainProcessErrorLogging(): void {
  // A terminal or a pipe that has gone takes no more lines. Each would count as a failure of ours.
  for (const output of [process.stdout, process.stderr]) {
    output.on('error', () => {});
    if (output.isTTY) keepTerminalPlain(output);
  }
  process.on('uncaughtException', (error) => {
    logProcessError('Uncaught exception in the main process', error);
  });
  process.on('unhandledRejection', (error) => {
    logProcessError('Unhandled promise rejection in the main process', error);
  });
}

/** Thins out repeats. A fault of the machine is told in one sentence, without a stack. */
function logProcessError(label: string, error: unknown): void {
  try {
    const explanation = explainMachineFault(error);
    const key = explanation ?? failureToText(error);
    const count = (countsByError.get(key) ?? 0) + 1;
    countsByError.set(key, count);
    if (count > LOG_FIRST && count % REPEAT_LOG_EVERY !== 0) return;
    const repeats = count > 1 ? ` (${count} times)` : '';
    if (explanation) console.error(`${explanation}${repeats}`);
    else console.error(`[ProcessHealth] ${label}${repeats}:`, error);
  } catch {
    // A failure in here would end the process, which is what we are here to prevent.
  }
}
