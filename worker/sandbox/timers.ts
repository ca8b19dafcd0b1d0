type Callback = (...args: unknown[]) => unknown;

/** The platform takes a longer delay for none: a monthly task would run a thousand times a second. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** The package gets numbers: the platform's timer objects lead to every other timer of the worker. */
export function createSandboxTimers(reportError: (...args: unknown[]) => void) {
  const timersById = new Map<unknown, ReturnType<typeof setTimeout>>();
  let lastId = 0;
  let isDisposed = false;

  async function runGuarded(callback: Callback, args: unknown[]): Promise<void> {
    try {
      await callback(...args);
    } catch (error) {
      reportError('Uncaught', error);
    }
  }

  const scheduler =
    (isRepeating: boolean) =>
    (callback: Callback, delay?: unknown, ...args: unknown[]): number => {
      if (typeof callback !== 'function') throw new TypeError('Timer callback must be a function');
      if (isDisposed) return 0;
      const delayMs = Math.max(Number(delay) || 0, 0);
      const id = ++lastId;
      const wait = (leftMs: number): void => {
        const stepMs = Math.min(leftMs, LONGEST_TIMER_MS);
        const next = leftMs > stepMs ? () => wait(leftMs - stepMs) : fire;
        timersById.set(id, setTimeout(next, stepMs));
      };
      const fire = () => {
        if (!isRepeating) timersById.delete(id);
        void runGuarded(callback, args);
        if (timersById.has(id)) wait(delayMs); // unless the callback has ended it
      };
      wait(delayMs);
      return id;
    };

  const cancel = (id: unknown): void => {
    clearTimeout(timersById.get(id));
    timersById.delete(id);
  };

  return {
    setTimeout: scheduler(false),
    setInterval: scheduler(true),
    clearTimeout: cancel,
    clearInterval: cancel,
    queueMicrotask(callback: Callback): void {
      if (typeof callback !== 'function') {
        throw new TypeError('queueMicrotask callback must be a function');
      }
      queueMicrotask(() => void runGuarded(callback, []));
    },
    dispose(): void {
      isDisposed = true;
      for (const id of timersById.keys()) cancel(id);
    },
  };
}
