import { platform } from './platform';

/** Keeps a timer from holding the host process alive. A page's timers are numbers, and never do. */
export function unrefTimer<Timer extends number | { unref?(): unknown }>(timer: Timer): Timer {
  if (typeof timer !== 'number') timer.unref?.();
  return timer;
}

/** Fails with `message` unless `work` settles in time. The work itself goes on. */
export async function withTimeout<Result>(
  work: PromiseLike<Result>,
  timeoutMs: number,
  message: string,
): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), timeoutMs);
  });
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

/** Runs `work` once waiting input has had its turn. A timer would cost a millisecond in the host. */
export function onNextTurn(work: () => void): void {
  if (platform.setImmediate) platform.setImmediate(work);
  else setTimeout(work, 0);
}

export function nextTurn(): Promise<void> {
  return new Promise(onNextTurn);
}

const LONGEST_STEP_MS = 86_400_000;

/** A timer's delay on the way to `time`: at most a day, since one of 25 days would fire at once. */
export function stepTowards(time: number): number {
  return Math.min(Math.max(0, Math.ceil(time - Date.now())), LONGEST_STEP_MS);
}

/** Answers a pause to await before each step of long work. After every `steps` it lets others run. */
export function pausingEvery(steps: number, pause = nextTurn): () => Promise<void> | undefined {
  let stepCount = 0;
  return () => (++stepCount % steps === 0 ? pause() : undefined);
}
