/** Turns a burst of requests into one run and at most one more. Each request completes after a later run. */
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
