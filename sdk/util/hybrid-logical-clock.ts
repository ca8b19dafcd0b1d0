import { PeerDeviceConsts } from './peer-device-consts';
import { getTimestamp } from './timestamp';

export interface HybridLogicalClockOptions {
  now?: () => number;
  /** How far ahead of our own time a remote stamp may lie. */
  maxSkewMs?: number;
}

/** Stamps that never go back, and that pass every remote stamp this device has accepted. */
export class HybridLogicalClock {
  readonly #now: () => number;
  readonly #maxSkewMs: number;
  #last = 0;

  constructor({
    now = getTimestamp,
    maxSkewMs = PeerDeviceConsts.CHANGE_TIMESTAMP_TOLERANCE_MS,
  }: HybridLogicalClockOptions = {}) {
    this.#now = now;
    this.#maxSkewMs = maxSkewMs;
  }

  /** The latest stamp issued or accepted. */
  get value(): number {
    return this.#last;
  }

  now(): number {
    return this.#now();
  }

  tick(): number {
    this.#last = Math.max(this.#now(), this.#last + 1);
    return this.#last;
  }

  /** Refuses a stamp too far ahead: one wrong clock would drag every device into the future. */
  observe(time: unknown): boolean {
    if (!isFiniteNumber(time) || time > this.#now() + this.#maxSkewMs) return false;
    this.seed(time);
    return true;
  }

  /** Takes in a stamp from our own store, which is under no limit. */
  seed(time: unknown): void {
    if (isFiniteNumber(time)) this.#last = Math.max(this.#last, time);
  }
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
