// The one answer to "is the link to the host back?" for everything that reads from the host.
import { type Deferred, deferred } from '../util/deferred';
import { Listeners } from '../util/listeners';
import { isRemoteClient } from './rpc';

const READ_FAILURE_TEXT = 'Reading again after an outage failed';
const returnListeners = new Listeners(READ_FAILURE_TEXT);
let outageCount = 0;
let currentOutage: Deferred<void> | undefined;

/** More tries would cut the link for ever where it is the answer itself that the link cannot carry. */
const TRIES_MAX = 3;

export function beginOutage(): void {
  outageCount++;
  currentOutage ??= deferred();
}

/** Ends an outage. Call it once the host forwards events again, or what changes during a read is missed. */
export function endOutage(): void {
  if (!currentOutage) return;
  currentOutage.resolve();
  currentOutage = undefined;
  returnListeners.notify();
}

/** Calls the listener each time the link is back after an outage. Answers the function that removes it. */
export function onReconnect(listener: () => unknown): () => void {
  if (!isRemoteClient()) return () => {};
  const readAgain = async () => listener();
  return returnListeners.add(() => {
    readAgain().catch((error) => console.error(READ_FAILURE_TEXT, error));
  });
}

/** Runs a task again that was lost in an outage. It may have run, so it must bear that, as a read does. */
export async function repeatAfterOutage<Value>(
  task: () => PromiseLike<Value> | Value,
): Promise<Value> {
  for (let tries = 1; ; tries++) {
    const outagesBefore = outageCount;
    try {
      return await task();
    } catch (error) {
      const isLost = currentOutage !== undefined || outageCount !== outagesBefore;
      if (!isLost || tries === TRIES_MAX) throw error;
      await currentOutage?.promise;
    }
  }
}
