const pendingWrites = new Set<Promise<unknown>>();

/** Notes a write until it ends. A failure is for whoever waits on the variable. */
export function trackVariableWrite(write: Promise<unknown>): void {
  const forget = () => pendingWrites.delete(write);
  pendingWrites.add(write);
  write.then(forget, forget);
}

/** Setting a variable answers at once, and its row is written later. This waits for all so far. */
export async function waitForVariableWrites(): Promise<void> {
  await Promise.allSettled(pendingWrites);
}
