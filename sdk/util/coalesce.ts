/**
 * Turns any burst of requests into one run of `task` and at most one more after it. Each request completes after a run
 * that began later than the request.
 */
export function coalesce(task: () => Promise<void>): () => Promise<void> {
  let isWanted = false;
  let running: Promise<void> | undefined;

  async function runWhileWanted(): Promise<void> {
    try {
      await undefined; // so that a request made by the task itself finds `running` set
      while (isWanted) {
        isWanted = false;
        await task();
      }
    } finally {
      running = undefined;
    }
  }

  return () => {
    isWanted = true;
    running ??= runWhileWanted();
    return running;
  };
}
