/*
 * Follows up a version announced from outside by checking the update feed until that version is
 * known. Hearing a newer version sets the target and a first check within a minute; each check
 * that doesn't find it schedules the next, until a day has passed. One target and one timer exist
 * at a time, and a newer announcement replaces both.
 */
import { isNewerVersion } from '../../sdk/data/packages/version-rules';
import { unrefTimer } from '../../sdk/util/timers';
import type { UpdateLogger } from './types';
import { newestVersion, RELEASE_VERSION } from './versions';

const MINUTE_MS = 60_000;
/** Devices that reconnect together after a deploy must not check together. */
const SERVICES_CHECK_JITTER_MS = MINUTE_MS;
/**
 * The waits after the first five checks, 115 to 135 minutes in all if unvaried is exceeded by none
 * but the later hourly ones.
 */
const SERVICES_RETRY_DELAYS_MS = [5, 10, 20, 40, 60].map((minutes) => minutes * MINUTE_MS);
const SERVICES_RETRY_INTERVAL_MS = 60 * MINUTE_MS;
const SERVICES_RETRY_WINDOW_MS = 24 * 60 * MINUTE_MS;

interface AnnouncementDeps {
  knownNewestVersion(): string;
  /**
   * Must not reject: nothing here catches it, and no further check would be scheduled.
   */
  check(): Promise<unknown>;
  logger: UpdateLogger;
  now(): number;
  random(): number;
}

interface Target {
  readonly version: string;
  readonly until: number;
  attempt: number;
}

/** Checks the feed, ever less often, until it offers the version that the cloud service announced. */
export class Announcements {
  readonly #deps: AnnouncementDeps;
  #target: Target | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: AnnouncementDeps) {
    this.#deps = deps;
  }

  hear(version: string): void {
    const { knownNewestVersion, logger, now, random } = this.#deps;
    // The target counts as known, so hearing 1.3.0 again neither restarts its window nor its
    // delays. It stays set after the window has ended.
    const known = newestVersion([knownNewestVersion(), this.#target?.version]);
    if (!RELEASE_VERSION.test(version) || !isNewerVersion(known, version)) return;
    logger.log('[updates] orvel-services reports a newer version', version);
    this.#target = { version, until: now() + SERVICES_RETRY_WINDOW_MS, attempt: 0 };
    this.#schedule(this.#target, Math.floor(random() * SERVICES_CHECK_JITTER_MS));
  }

  dispose(): void {
    clearTimeout(this.#timer);
    // A check still under way then finds another target than its own and schedules nothing.
    this.#target = undefined;
  }

  #schedule(target: Target, delayMs: number): void {
    clearTimeout(this.#timer);
    this.#timer = unrefTimer(setTimeout(() => void this.#check(target), delayMs));
  }

  async #check(target: Target): Promise<void> {
    const { knownNewestVersion, check, logger, now, random } = this.#deps;
    if (now() >= target.until) {
      logger.warn(
        '[updates] Update feed never offered the version orvel-services reported',
        target.version,
      );
      return;
    }
    await check();
    if (this.#target !== target || !isNewerVersion(knownNewestVersion(), target.version)) return;
    const baseMs = SERVICES_RETRY_DELAYS_MS[target.attempt++] ?? SERVICES_RETRY_INTERVAL_MS;
    // Varies the wait by a fifth either way: 5 minutes become 4 to 6.
    const delayMs = Math.round(baseMs * (0.8 + random() * 0.4));
    // The last wait is cut to the time left, so that the timer then meets the deadline and warns.
    this.#schedule(target, Math.max(0, Math.min(delayMs, target.until - now())));
  }
}
