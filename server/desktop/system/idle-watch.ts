import type { Session } from '../browser/devtools-pipe';
import type { StandingPage } from '../browser/hidden-page';
import type { IdleState } from '../types';

interface Reading {
  isIdle: boolean;
  isLocked: boolean;
}

interface Detector extends EventTarget {
  readonly userState: 'active' | 'idle' | null;
  readonly screenState: 'locked' | 'unlocked' | null;
  start(options: { threshold: number }): Promise<void>;
}

// The hidden page's own globals: the script below runs there.
declare const IdleDetector: new () => Detector;
declare const self: { detector?: Detector };

/** The shortest time without input that the browser tells of. */
const THRESHOLD_MS = 60_000;

/** Knows from the browser whether the screen is locked, and since when there has been no input. */
export class IdleWatch {
  readonly #page: StandingPage;
  readonly #onLockChanged: (isLocked: boolean) => void;
  /** Settles with the first reading, and is absent while nothing is watched. */
  #started: Promise<void> | undefined;
  #reading: Reading | undefined;
  #lastInputAt = 0;

  constructor(page: StandingPage, onLockChanged: (isLocked: boolean) => void) {
    this.#page = page;
    this.#onLockChanged = onLockChanged;
  }

  /** The first call begins the watch. */
  async state(thresholdSeconds: number): Promise<IdleState> {
    const session = await this.#page.session();
    if (session) this.#started ??= this.#start(session);
    await this.#started;
    if (!this.#reading) return 'unknown';
    if (this.#reading.isLocked) return 'locked';
    return this.#reading.isIdle && this.seconds() >= thresholdSeconds ? 'idle' : 'active';
  }

  /** The seconds without input; 0 for anything below a minute. */
  seconds(): number {
    return this.#reading?.isIdle ? Math.floor((Date.now() - this.#lastInputAt) / 1000) : 0;
  }

  async #start(session: Session): Promise<void> {
    const stop = () => {
      this.#started = undefined;
      this.#reading = undefined;
    };
    const read = async () =>
      this.#take(await session.run(readOnceChanged, THRESHOLD_MS, this.#reading));
    const follow = async () => {
      for (;;) await read();
    };
    await read().then(() => void follow().catch(stop), stop);
  }

  #take(reading: Reading): void {
    const before = this.#reading;
    this.#reading = reading;
    if (reading.isIdle && !before?.isIdle) this.#lastInputAt = Date.now() - THRESHOLD_MS;
    if (before && reading.isLocked !== before.isLocked) this.#onLockChanged(reading.isLocked);
  }
}

async function readOnceChanged(threshold: number, known?: Reading): Promise<Reading> {
  const detector = self.detector ?? new IdleDetector();
  if (!self.detector) await detector.start({ threshold });
  self.detector = detector;
  for (;;) {
    const isIdle = detector.userState === 'idle';
    const isLocked = detector.screenState === 'locked';
    const isNews = isIdle !== known?.isIdle || isLocked !== known.isLocked;
    if (detector.userState && isNews) return { isIdle, isLocked };
    await new Promise((resolve) => detector.addEventListener('change', resolve, { once: true }));
  }
}
