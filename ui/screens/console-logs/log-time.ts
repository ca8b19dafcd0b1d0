/** "MM/DD HH:mm:ss.SSS", in local time. */
export function timestampToDayAndTime(timestamp: number): string {
  const date = new Date(timestamp);
  // getMonth counts from 0, so January needs the 1.
  return `${padded(date.getMonth() + 1)}/${padded(date.getDate())} ${timestampToTime(timestamp)}`;
}

/** "HH:mm:ss.SSS", in local time. */
export function timestampToTime(timestamp: number): string {
  const date = new Date(timestamp);
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => padded(part));
  return `${clock.join(':')}.${padded(date.getMilliseconds(), 3)}`;
}

/**
 * Pads but never cuts: 7 becomes "07", or "007" with three digits, which keeps times equally long.
 */
function padded(value: number, digitCount = 2): string {
  return String(value).padStart(digitCount, '0');
}
