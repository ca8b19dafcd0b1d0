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
  anchor = { wallMs, monotonicMs };
  return wallMs;
}
