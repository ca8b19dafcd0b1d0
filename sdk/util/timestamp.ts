export const TIMESTAMP_REANCHOR_THRESHOLD_MS = 1000;

let anchor: { wallMs: number; monotonicMs: number } | undefined;

/** The wall clock with a fraction, so that two events of one millisecond keep their order. */
export function getTimestamp(): number {
  const wallMs = Date.now();
  if (typeof performance === 'undefined') return wallMs;
  const monotonicMs = performance.now();
  if (anchor) {
    const anchoredMs = anchor.wallMs + (monotonicMs - anchor.monotonicMs);
    // The two clocks part when the machine sleeps or its time is set.
    if (Math.abs(anchoredMs - wallMs) <= TIMESTAMP_REANCHOR_THRESHOLD_MS) return anchoredMs;
  }
  anchor = readClocksAtOnce();
  return anchor.wallMs;
}

/** A process that is held up between the two readings would date all that it writes too early, for as long as it runs. */
function readClocksAtOnce() {
  for (let attempt = 1; ; attempt++) {
    const startedAtMs = performance.now();
    const wallMs = Date.now();
    const monotonicMs = performance.now();
    if (monotonicMs - startedAtMs < 1 || attempt === 10) return { wallMs, monotonicMs };
  }
}
