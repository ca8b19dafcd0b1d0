/** Runs `work` once waiting input has had its turn. A timer would cost a millisecond in the host. */
export function onNextTurn(work: () => void): void {
  if (typeof setImmediate === 'function') setImmediate(work);
  else setTimeout(work, 0);
}

export function nextTurn(): Promise<void> {
  return new Promise(onNextTurn);
}
