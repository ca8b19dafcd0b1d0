export const TIMESTAMP_REANCHOR_THRESHOLD_MS = 1000;

/** The wall time at which the monotonic clock stood at zero. */
let originMs = Number.NaN;

/** The wall clock with a fraction from the monotonic one, so that two events of one millisecond keep their order. */
export function getTimestamp(): number {
  const wallMs = Date.now();
  if (typeof performance === 'undefined') return wallMs;
  const timestamp = originMs + performance.now();
  if (Math.abs(timestamp - wallMs) <= TIMESTAMP_REANCHOR_THRESHOLD_MS) return timestamp;
  originMs = readOrigin(); // the clocks part when the machine sleeps or its time is set
  return originMs + performance.now();
}

/** Compares the clocks several times, since a process that is held up between the two readings finds too early a time. */
function readOrigin(): number {
  return Math.max(...Array.from({ length: 10 }, () => Date.now() - performance.now()));
}
